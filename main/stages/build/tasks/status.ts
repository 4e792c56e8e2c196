// Writes how a task stands where people and the command pack read it: into its file, and into its feature's list.

import { posix } from 'node:path'
import { readInside, writeInside } from '../../../git'
import type { TaskStatus } from '../../../session/records'
import { normalizeId } from './ids'
import type { TaskFile } from './records'
import { FRONT_MATTER } from './task-file'

/** The command pack's words. */
const VASK_STATUS: Record<TaskStatus, string> = {
  pending: 'para implementar',
  in_progress: 'em andamento',
  blocked: 'bloqueada',
  done: 'concluída',
  failed: 'bloqueada',
  canceled: 'cancelada',
}

export const isClosedWord = (word: string | null): boolean => /conclu|cancel/i.test(word ?? '')

/** Gives the paths of what it has changed. Rejects when that can't be written. */
export async function writeTaskStatus(
  checkout: string,
  { file, vaskId }: Pick<TaskFile, 'file' | 'vaskId'>,
  status: TaskStatus,
): Promise<string[]> {
  if (!file) return []
  const word = VASK_STATUS[status]
  const list = posix.join(posix.dirname(file), 'README.md')
  const written = [
    await rewrite(checkout, file, text => inFrontMatter(text, word)),
    await rewrite(checkout, list, text => inList(text, vaskId, word)),
  ]
  return written.filter(path => path !== null)
}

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

const inFrontMatter = (text: string, word: string): string =>
  text.replace(FRONT_MATTER, (_, first: string, block: string) => {
    const line = /^status:[^\r\n]*/m
    const end = first.slice('---'.length)
    return (
      first + (line.test(block) ? block.replace(line, `status: ${word}`) : `${block}status: ${word}${end}`)
    )
  })

/** | ID | Título | Área | Prioridade | Estimativa | Status | Depende de | */
const inList = (text: string, id: string, word: string): string =>
  text
    .split('\n')
    .map(line => {
      const cells = line.split(/(?<!\\)\|/)
      return cells.length >= 8 && normalizeId(cells[1]) === id ? cells.with(6, ` ${word} `).join('|') : line
    })
    .join('\n')
