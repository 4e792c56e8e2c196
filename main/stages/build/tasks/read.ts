// Finds the task files of a checkout. It may hold what others have put there: files and folders that lead out of it are
// as good as missing.

import { readdir, realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { readInside } from '../../../git'
import { normalizeId, TASK_FILE } from './ids'
import type { TaskFile } from './records'
import { parseTask } from './task-file'

const TASKS_DIR = '.vask/tasks'
const FEATURE = 'feature-'

/** Folder by folder, in the order of the features. */
export async function readFeatureTasks(checkout: string, features: readonly string[]): Promise<TaskFile[]> {
  const tasks: (TaskFile | null)[] = []
  for (const feature of new Set(features)) {
    const folder = `${TASKS_DIR}/${FEATURE}${feature}`
    for (const name of await namesIn(checkout, folder)) {
      const file = `${folder}/${name}`
      const text = TASK_FILE.test(name) ? await readInside(checkout, file).catch(() => null) : null
      if (text !== null) tasks.push(parseTask(text, file))
    }
  }
  return tasks.filter(task => task !== null)
}

/** Reads the tasks of all features, from this number on. */
export async function readNewTasks(checkout: string, lowest: number): Promise<TaskFile[]> {
  const folders = (await namesIn(checkout, TASKS_DIR)).filter(name => name.startsWith(FEATURE))
  const tasks = await readFeatureTasks(
    checkout,
    folders.map(name => name.slice(FEATURE.length)),
  )
  return tasks.filter(({ vaskId }) => Number(vaskId) >= lowest)
}

/** The highest number that any task ever had, archived ones and those of older layouts included; 0 without any. */
export async function maxTaskId(checkout: string): Promise<number> {
  let highest = 0
  for (const [parent, below] of [
    [TASKS_DIR, ''],
    ['docs/tasks', ''],
    ['.vask/archive/raw', '/tasks'],
  ]) {
    for (const folder of await namesIn(checkout, `${parent}`)) {
      for (const name of await namesIn(checkout, `${parent}/${folder}${below}`)) {
        highest = Math.max(highest, Number(normalizeId(TASK_FILE.exec(name)?.[1])))
      }
    }
  }
  return highest
}

async function namesIn(checkout: string, folder: string): Promise<string[]> {
  try {
    const [root, real] = await Promise.all([realpath(checkout), realpath(join(checkout, folder))])
    return real.startsWith(root + sep) ? await readdir(real) : []
  } catch {
    return []
  }
}
