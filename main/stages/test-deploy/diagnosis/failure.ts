// Gathers everything that is known of a failed deployment before an agent investigates it.

import { ROUTE_STEPS } from '../../../../common/deployments'
import type { DeployRoute, StepLine } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { wholeCommit } from '../../common/deploying/deployments'
import { viewSetup } from '../../common/deploying/setup/fields'
import type { SetupView } from '../../common/deploying/setup/records'
import type { Stage08Memory } from '../memory'
import { phaseOfDeployment } from '../record/deployments'
import { planOf } from '../record/fold'
import { readStepLines } from '../record/load'
import { commitOf, liveDeployment, versionOf } from '../record/versions'
import type { DeployStepView } from '../records'
import { stepsOf } from '../view/steps'

export interface FailedDeployment {
  project: string
  route: DeployRoute
  version: string
  phase: { number: number; name: string } | null
  /** The whole id of the deployed commit. Null: it isn't known. */
  commit: string | null
  /** The commit of the version that answers at the address. */
  liveCommit: string | null
  steps: DeployStepView[]
  /** The one that has failed. */
  step: DeployStepView
  /** What the failed step has printed. */
  log: readonly StepLine[]
  plan: DeployPlan | null
  setup: SetupView | null
}

/** Null: no step has failed. */
export async function readFailedDeployment(record: Stage08Memory): Promise<FailedDeployment | null> {
  const [deployment] = record.deployments
  const steps = stepsOf(record)
  const step = steps.find(({ status }) => status === 'failed')
  if (!deployment || !step) return null
  const read = await readStepLines(record, step.key)
  const live = liveDeployment(record)
  const plan = planOf(record)
  return {
    project: record.project.name,
    route: deployment.route,
    version: versionOf(record, deployment),
    phase: phaseOfDeployment(record, deployment),
    commit: wholeCommit(plan?.sha) ?? commitOf(record, deployment),
    liveCommit: live && commitOf(record, live),
    steps,
    step,
    plan,
    // Without the services, there are only the last lines, which are in memory.
    log: read.ok && read.data.length ? read.data : (record.lines.get(step.key) ?? step.lines),
    setup: record.setup && viewSetup(record.setup),
  }
}

/** The failed step's place among all steps, as "3 of 6". */
export function placeOf({ route, steps, step }: Pick<FailedDeployment, 'route' | 'steps' | 'step'>): string {
  const keys = steps.length ? steps.map(({ key }) => key) : ROUTE_STEPS[route]
  return `${keys.indexOf(step.key) + 1} of ${keys.length}`
}
