// The phases and their tasks as they stand before the log tells what became of them.

import type { Phase, PhaseTask } from '../../../session/records'
import { idOf } from '../../common/text'
import { normalizeId } from '../tasks/ids'
import type { TaskFile } from '../tasks/records'
import type { PlannedPhase } from './plan-file'
import type { PhaseFeature, PhasePullRequest, PhaseRow, StepChip, TaskRow } from './records'

const newTaskRow = (entry: TaskFile): TaskRow => ({
  ...entry,
  apiId: null,
  status: 'pending',
  files: [],
  steps: [],
  reason: null,
  startedAt: null,
  finishedAt: null,
  tokens: 0,
  costUsd: 0,
  commit: null,
  sessionId: null,
  model: null,
  thread: [],
  question: null,
})

/** The row of a task that stands in no task file: only the service has it. */
const taskFromApi = ({ externalId, name }: PhaseTask, index: number): TaskRow =>
  newTaskRow({
    vaskId: normalizeId(externalId) ?? `x${index + 1}`,
    title: name,
    feature: null,
    area: null,
    priority: null,
    estimate: null,
    dependsOn: [],
    file: '',
    vaskStatus: null,
  })

/** The planned tasks, each with what the service keeps of it, and behind them those that the service alone has. */
export function tasksOf(planned: readonly TaskFile[], api: Phase): TaskRow[] {
  const rows = planned.map(newTaskRow)
  const tasksOfPlan = api.tasks.filter(({ origin }) => (origin ?? 'plan') === 'plan')
  for (const [index, task] of tasksOfPlan.entries()) {
    const id = normalizeId(task.externalId)
    let row = rows.find(({ vaskId }) => vaskId === id)
    if (!row) {
      row = taskFromApi(task, index)
      rows.push(row)
    }
    row.apiId = task.id
    row.status = task.status
    row.reason = task.reason ?? null
    if (task.steps.length) row.steps = task.steps as StepChip[]
    if (task.filesChanged.length) row.files = task.filesChanged
  }
  return rows
}

/** `phaseOfPlan` is the same phase in the build plan's file, which says more of it than the service keeps. */
export function phaseRow(api: Phase, phaseOfPlan?: PlannedPhase): PhaseRow {
  // The log tells later which task files there are. Until then, what the service has of the tasks has to do.
  const tasks = tasksOf([], api)
  return {
    api,
    goal: phaseOfPlan?.goal ?? null,
    features: phaseOfPlan?.features.length ? phaseOfPlan.features : api.features.map(featureOf),
    planned: tasks.length > 0,
    tasks,
    branch: null,
    pr: pullRequestOf(api),
    checks: null,
    commits: [],
    startedAt: null,
    finishedAt: null,
    planCostUsd: 0,
    mergeSha: null,
    report: null,
    pushedHead: null,
    fixes: [],
  }
}

const featureOf = (name: string): PhaseFeature => ({
  id: idOf(name),
  name,
  description: null,
  effort: null,
})

/** The service keeps a phase's pull request with its tasks. */
function pullRequestOf({ status, tasks }: Phase): PhasePullRequest | null {
  const task = tasks.find(({ pullRequest }) => pullRequest?.number && pullRequest.url)
  if (!task?.pullRequest) return null
  const { number, url } = task.pullRequest
  const stateOfPullRequest = (task.pullRequest.state as PhasePullRequest['state']) || 'open'
  const state = status === 'merged' ? 'merged' : stateOfPullRequest
  return { number, url, draft: false, state, nodeId: null }
}
