import type { TaskFile } from './records'

const MOST_TASKS = 100

/** Each behind those that it depends on, else by number. Of tasks that wait for each other the lowest goes first. */
export function orderTasks(tasks: readonly TaskFile[]): TaskFile[] {
  const rest = tasks.toSorted((one, other) => Number(one.vaskId) - Number(other.vaskId))
  const ordered: TaskFile[] = []
  while (rest.length) {
    const open = new Set(rest.map(({ vaskId }) => vaskId))
    const next = rest.findIndex(({ dependsOn }) => !dependsOn.some(id => open.has(id)))
    ordered.push(...rest.splice(Math.max(next, 0), 1))
  }
  return ordered
}

/** Why a phase can't be built from these tasks; null when it can. The agent is told the same when it plans again. */
export function planProblem(tasks: readonly TaskFile[]): string | null {
  if (tasks.length > MOST_TASKS) {
    return `The phase has ${tasks.length} tasks; ${MOST_TASKS} is the most. Write fewer, larger ones.`
  }
  const filesOf = (id: string) => tasks.filter(({ vaskId }) => vaskId === id).map(({ file }) => file)
  const twice = [...new Set(tasks.map(({ vaskId }) => vaskId))].filter(id => filesOf(id).length > 1)
  if (!twice.length) return null
  const named = twice.map(id => `${id} (${filesOf(id).join(', ')})`).join('; ')
  return `Several task files have the same id: ${named}. Each task needs its own.`
}
