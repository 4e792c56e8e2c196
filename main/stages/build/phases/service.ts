// What the pipeline service is told of tasks and costs. The log decides how things stand: the service hears of it in time, so
// nothing here holds up the work.

import { mayPass } from '../../../core/may-pass'
import { createTask, path, type updateTask } from '../../../session'
import type { Run } from '../../../session/records'
import { put } from '../../common/runs'
import { taskLabel } from '../tasks/ids'
import type { Stage06Memory } from './memory'
import type { PhaseRow, TaskRow } from './records'
import { store } from './store'
import { costOf } from './view'

type TaskChange = Parameters<typeof updateTask>[1]

function post(record: Stage06Memory, id: string, change: TaskChange): void {
  const tasks = [...record.phases.map(({ api }) => api), record.fixes].flatMap(phase => phase?.tasks ?? [])
  Object.assign(tasks.find(task => task.id === id) ?? {}, change)
  store.post(record, { method: 'PATCH', path: path`/tasks/${id}`, body: change })
}

/** Nothing for a task that the service doesn't know yet: it hears all of it when it is made. */
export function syncTask(
  record: Stage06Memory,
  { apiId, status, steps }: TaskRow,
  more: TaskChange = {},
): void {
  if (apiId) post(record, apiId, { status, steps, ...more })
}

/**
 * Makes those that are missing. A service that can't be reached is asked again the next time; one that refuses throws.
 * What it says otherwise than the log of a closed task is put right.
 */
export async function ensureApiTasks(record: Stage06Memory, row: PhaseRow): Promise<void> {
  for (const task of row.tasks) {
    const { apiId, vaskId: externalId, title: name, status } = task
    if (apiId) {
      const known = row.api.tasks.find(({ id }) => id === apiId)
      if (known && known.status !== status) syncTask(record, task)
      continue
    }
    const made = await createTask(row.api.id, { externalId, name, status })
    if (!made.ok && mayPass(made.error)) return
    if (!made.ok) {
      throw new Error(`Couldn’t save ${taskLabel(task)} in the Pipeline API: ${made.error.message}`)
    }
    row.api.tasks.push(made.data)
    task.apiId = made.data.id
    if (task.steps.length || task.files.length) syncTask(record, task, { filesChanged: task.files })
  }
}

/** For tasks that mend what later stages have found: they stand as the service has them, so the service is told. */
export const noteFixTask = post

export const totalCost = ({ phases, returnCostUsd }: Stage06Memory): number =>
  phases.reduce((sum, row) => sum + costOf(row), returnCostUsd)

/** Tells the service what the whole stage has cost so far. */
export function patchCost(record: Stage06Memory, run: Run): void {
  const cost = {
    amount: Number(totalCost(record).toFixed(6)),
    currency: 'USD',
    inputTokens: null,
    outputTokens: null,
  } as const
  put(record, { ...(record.runs.find(({ id }) => id === run.id) ?? run), cost })
  store.post(record, { method: 'PATCH', path: path`/runs/${run.id}`, body: { cost } })
}
