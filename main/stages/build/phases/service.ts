// Tells the pipeline service how the tasks stand and what they cost. What counts is the log: the service may hear of it later,
// so the work never waits for it.

import { mayPass } from '../../../core/may-pass'
import { createTask, path, type updateTask } from '../../../session'
import type { Run } from '../../../session/records'
import { putRun } from '../../common/runs'
import { taskLabel } from '../tasks/ids'
import type { Stage06Memory } from './memory'
import type { PhaseRow, TaskRow } from './records'
import { store } from './store'
import { costOf } from './view'

type TaskChange = Parameters<typeof updateTask>[1]

/** Changes one of the service's tasks, and what is known of it here. */
function changeApiTask(record: Stage06Memory, id: string, change: TaskChange): void {
  const phases = [...record.phases.map(({ api }) => api), record.fixes]
  const task = phases.flatMap(phase => phase?.tasks ?? []).find(each => each.id === id)
  if (task) Object.assign(task, change)
  store.post(record, { method: 'PATCH', path: path`/tasks/${id}`, body: change })
}

/** For tasks that mend what later stages have found. No log tells how these stand: the service does. */
export const noteFixTask = changeApiTask

/**
 * Tells the service how a task of the phase stands now. One that the service doesn't have yet is left out: `ensureApiTasks`
 * tells all of it.
 */
export function syncTask(
  record: Stage06Memory,
  { apiId, status, steps }: TaskRow,
  more: TaskChange = {},
): void {
  if (apiId) changeApiTask(record, apiId, { status, steps, ...more })
}

/**
 * Creates the phase's tasks that the service lacks, and corrects the status of the others. When the service can't be reached,
 * the next call tries again. Throws when it refuses.
 */
export async function ensureApiTasks(record: Stage06Memory, row: PhaseRow): Promise<void> {
  for (const task of row.tasks) {
    const { apiId, vaskId: externalId, title: name, status } = task
    if (apiId) {
      const inService = row.api.tasks.find(({ id }) => id === apiId)
      if (inService && inService.status !== status) syncTask(record, task)
      continue
    }

    const created = await createTask(row.api.id, { externalId, name, status })
    if (!created.ok && mayPass(created.error)) return
    if (!created.ok) {
      throw new Error(`Couldn’t save ${taskLabel(task)} in the Pipeline API: ${created.error.message}`)
    }
    row.api.tasks.push(created.data)
    task.apiId = created.data.id
    if (task.steps.length || task.files.length) syncTask(record, task, { filesChanged: task.files })
  }
}

export const totalCost = ({ phases, returnCostUsd }: Stage06Memory): number =>
  phases.reduce((sum, row) => sum + costOf(row), returnCostUsd)

/** Tells the service what the stage has cost, as the cost of this run. */
export function patchCost(record: Stage06Memory, run: Run): void {
  const cost = {
    amount: Number(totalCost(record).toFixed(6)),
    currency: 'USD',
    inputTokens: null,
    outputTokens: null,
  } as const
  putRun(record, { ...(record.runs.find(({ id }) => id === run.id) ?? run), cost })
  store.post(record, { method: 'PATCH', path: path`/runs/${run.id}`, body: { cost } })
}
