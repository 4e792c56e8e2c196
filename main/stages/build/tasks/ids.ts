// The numbers of tasks, and what people call them.

import type { TaskFile } from './records'

/** A task's file name begins with its number. */
export const TASK_FILE = /^(\d{3,})-.*\.md$/

/** "7", " 007 " and 7 are "007". Null for anything that is no number from 1 on. */
export function normalizeId(value: unknown): string | null {
  const number = Number(String(value ?? '').trim())
  return Number.isSafeInteger(number) && number > 0 ? String(number).padStart(3, '0') : null
}

/** "VASK-7". Tasks that the pipeline service alone knows may have no number: they go by their title. */
export const taskLabel = ({ vaskId, title }: Pick<TaskFile, 'vaskId' | 'title'>): string =>
  normalizeId(vaskId) ? `VASK-${Number(vaskId)}` : title

/** "VASK-7 — Sign in" */
export const taskName = (task: Pick<TaskFile, 'vaskId' | 'title'>): string =>
  [...new Set([taskLabel(task), task.title])].join(' — ')
