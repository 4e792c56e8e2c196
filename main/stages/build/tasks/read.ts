// Finds the task files of a checkout. Others may have put links there: files and folders that lead out of the checkout count as
// missing.

import { readdir, realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { readInside } from '../../../git'
import { normalizeId, TASK_FILE } from './ids'
import type { TaskFile } from './records'
import { parseTask } from './task-file'

const TASKS_DIR = '.vask/tasks'

/** How the folder of a feature's tasks begins: ".vask/tasks/feature-login" */
const FEATURE_PREFIX = 'feature-'

/** Folders in which tasks may lie, now or in older layouts: "docs/tasks/login", ".vask/archive/raw/2024-05/tasks" */
const PLACES = [
  { parent: TASKS_DIR, below: '' },
  { parent: 'docs/tasks', below: '' },
  { parent: '.vask/archive/raw', below: '/tasks' },
]

/** Reads the tasks of these features, feature by feature. Files that can't be read as tasks are left out. */
export async function readFeatureTasks(checkout: string, features: readonly string[]): Promise<TaskFile[]> {
  const tasks: (TaskFile | null)[] = []
  for (const feature of new Set(features)) {
    const folder = `${TASKS_DIR}/${FEATURE_PREFIX}${feature}`
    for (const name of await namesIn(checkout, folder)) {
      const file = `${folder}/${name}`
      const text = TASK_FILE.test(name) ? await readInside(checkout, file).catch(() => null) : null
      if (text !== null) tasks.push(parseTask(text, file))
    }
  }
  return tasks.filter(task => task !== null)
}

/** Reads the tasks of all features whose number is `firstNumber` or higher. */
export async function readNewTasks(checkout: string, firstNumber: number): Promise<TaskFile[]> {
  const folders = await namesIn(checkout, TASKS_DIR)
  const features = folders
    .filter(name => name.startsWith(FEATURE_PREFIX))
    .map(name => name.slice(FEATURE_PREFIX.length))
  const tasks = await readFeatureTasks(checkout, features)
  return tasks.filter(({ vaskId }) => Number(vaskId) >= firstNumber)
}

/** The highest number that any task has ever had, archived ones included. 0 when there are no tasks. */
export async function maxTaskId(checkout: string): Promise<number> {
  let highest = 0
  for (const { parent, below } of PLACES) {
    for (const folder of await namesIn(checkout, parent)) {
      for (const name of await namesIn(checkout, `${parent}/${folder}${below}`)) {
        const id = normalizeId(TASK_FILE.exec(name)?.[1])
        highest = Math.max(highest, Number(id))
      }
    }
  }
  return highest
}

/** Empty when the folder is missing or leads out of the checkout. */
async function namesIn(checkout: string, folder: string): Promise<string[]> {
  try {
    const [root, path] = await Promise.all([realpath(checkout), realpath(join(checkout, folder))])
    return path.startsWith(root + sep) ? await readdir(path) : []
  } catch {
    return []
  }
}
