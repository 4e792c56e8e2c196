// Lists the steps of the newest deployment for the screen. If nothing was deployed yet, they are those of the first deployment
// to come.

import type { DeployStep } from '../../../deploy/records'
import { STEP_META } from '../../../deploy/steps/table'
import { durationOf, stageRoute, stepKeysOf } from '../../common/deploying/deployments'
import type { Stage08Memory } from '../memory'
import { stepEvent } from '../record/fold'
import type { DeployStepView, Stage08View } from '../records'
import { plannedDetail } from './planned'

/** How many of a step's last lines are shown at once. The rest is read when somebody opens the log. */
const LINES = { failed: 14, running: 10 }

export function stepsOf(record: Stage08Memory): DeployStepView[] {
  const [deployment = null] = record.deployments
  const planned = plannedDetail(record, deployment, deployment?.route ?? stageRoute(record))
  return stepKeysOf(deployment, stageRoute(record)).map(key => {
    const step = deployment?.steps.find(each => each.key === key)
    const status = record.working?.step === key ? 'running' : (step?.status ?? 'pending')
    const isDone = status === 'succeeded' || status === 'skipped' || status === 'failed'
    const isFailed = status === 'failed'
    return {
      key,
      ...STEP_META[key],
      status,
      detail: isDone ? (stepEvent(record, key)?.detail ?? null) : planned(key),
      durationMs: status === 'skipped' ? null : durationOf(step),
      startedAt: step?.startedAt ?? null,
      error: isFailed ? (step?.error ?? null) : null,
      likelyCauses: isFailed ? (step?.likelyCauses ?? []) : [],
      lines:
        status === 'failed' || status === 'running'
          ? (record.lines.get(key) ?? []).slice(-LINES[status])
          : [],
    }
  })
}

export function countsOf(steps: readonly DeployStepView[]): Stage08View['counts'] {
  const count = (status: DeployStep['status']) => steps.filter(step => step.status === status).length
  return {
    done: count('succeeded'),
    failed: count('failed'),
    skipped: count('skipped'),
    running: count('running'),
    pending: count('pending'),
  }
}
