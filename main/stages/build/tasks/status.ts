// Writes a task's status where people and the command pack read it: into the task's file, and into the README of its feature.

import { posix } from 'node:path'
import { readInside, writeInside } from '../../../git'
import type { TaskStatus } from '../../../session/records'
import { normalizeId } from './ids'
import type { TaskFile } from './records'
import { FRONT_MATTER } from './task-file'

/** The words by which the command pack knows each status. */
const VASK_STATUS: Record<TaskStatus, string> = {
  pending: 'para implementar',
  in_progress: 'em andamento',
  blocked: 'bloqueada',
  done: 'concluída',
  failed: 'bloqueada',
  canceled: 'cancelada',
}

/** Whether a status in a task file, also one that somebody wrote by hand, means that nothing is left to do. */
export const isClosedWord = (word: string | null): boolean => /conclu|cancel/i.test(word ?? '')

/** Answers the paths of the files that it has changed. Throws when they can't be written. */
export async function writeTaskStatus(
  checkout: string,
  { file, vaskId }: Pick<TaskFile, 'file' | 'vaskId'>,
  status: TaskStatus,
): Promise<string[]> {
  if (!file) return []
  const word = VASK_STATUS[status]
  const readme = posix.join(posix.dirname(file), 'README.md')
  const changedPaths = [
    await rewrite(checkout, file, text => withStatus(text, word)),
    await rewrite(checkout, readme, text => withStatusInTable(text, vaskId, word)),
  ]
  return changedPaths.filter(path => path !== null)
}

/** Answers the path when the file was changed. Null: there is nothing to change in it. */
async function rewrite(
  checkout: string,
  path: string,
  change: (text: string) => string,
): Promise<string | null> {
  const text = await readInside(checkout, path).catch(() => null)
  const changed = text && change(text)
  if (!changed || changed === text) return null
  await writeInside(checkout, path, changed)
  return path
}

/** Sets the status in a task file's front matter. One that has none gets it at the end. */
const withStatus = (text: string, word: string): string =>
  text.replace(FRONT_MATTER, (_, firstLine: string, fields: string) => {
    const statusLine = /^status:[^\r\n]*/m
    if (statusLine.test(fields)) return firstLine + fields.replace(statusLine, `status: ${word}`)
    const lineEnd = firstLine.slice('---'.length)
    return `${firstLine}${fields}status: ${word}${lineEnd}`
  })

/** Sets the status in the table "| ID | Título | Área | Prioridade | Estimativa | Status | Depende de |". */
const withStatusInTable = (text: string, id: string, word: string): string =>
  text
    .split('\n')
    .map(line => {
      // The line begins with "|", so the first cell is empty, and the id is the second.
      const cells = line.split(/(?<!\\)\|/)
      const isTask = cells.length >= 8 && normalizeId(cells[1]) === id
      return isTask ? cells.with(6, ` ${word} `).join('|') : line
    })
    .join('\n')
