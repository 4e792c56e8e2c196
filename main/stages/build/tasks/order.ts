// Decides in which order a phase's tasks are built, and whether they can be built at all.

import type { TaskFile } from './records'

const MOST_TASKS = 100

/**
 * Sorts tasks by number, but puts each behind those that it depends on. When all depend on each other, the lowest comes first.
 */
export function orderTasks(tasks: readonly TaskFile[]): TaskFile[] {
  const remaining = tasks.toSorted((one, other) => Number(one.vaskId) - Number(other.vaskId))
  const ordered: TaskFile[] = []
  while (remaining.length) {
    const remainingIds = new Set(remaining.map(({ vaskId }) => vaskId))
    const readyIndex = remaining.findIndex(({ dependsOn }) => !dependsOn.some(id => remainingIds.has(id)))
    ordered.push(...remaining.splice(Math.max(readyIndex, 0), 1))
  }
  return ordered
}

/** Why a phase can't be built from these tasks. Null: it can. The agent that plans the phase again is told so, too. */
export function planProblem(tasks: readonly TaskFile[]): string | null {
  if (tasks.length > MOST_TASKS) {
    return `The phase has ${tasks.length} tasks; ${MOST_TASKS} is the most. Write fewer, larger ones.`
  }
  const filesOf = (id: string) => tasks.filter(({ vaskId }) => vaskId === id).map(({ file }) => file)
  const ids = new Set(tasks.map(({ vaskId }) => vaskId))
  const sharedIds = [...ids].filter(id => filesOf(id).length > 1)
  if (!sharedIds.length) return null
  const idsWithFiles = sharedIds.map(id => `${id} (${filesOf(id).join(', ')})`).join('; ')
  return `Several task files have the same id: ${idsWithFiles}. Each task needs its own.`
}
