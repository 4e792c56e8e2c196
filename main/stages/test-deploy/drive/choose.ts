// Chooses the deployment to work on, and the commit that it brings. Resume and retry go on with the newest deployment, and start
// takes it when nobody has begun with it yet. Otherwise a new one is made.

import { stageOfKind } from '../../../../common/stage-kinds'
import type { Deployment } from '../../../deploy/records'
import {
  createDeployment,
  finishDeployment,
  nameDeployment,
  retryDeployment,
  rollback,
  updateStep,
} from '../../../deploy/service'
import { StepError } from '../../../deploy/steps/errors'
import type { Checkout } from '../../../git'
import { hasCommit, newestCommit } from '../../common/deploying/commit'
import {
  dataOrThrow,
  ROUTE_WORDS,
  stageRoute,
  stepKeysOf,
  wholeCommit,
} from '../../common/deploying/deployments'
import { isNotBegun } from '../../common/deploying/ours'
import type { Stage08Memory } from '../memory'
import { putDeployment } from '../record/deployments'
import { planOf } from '../record/fold'
import { remember } from '../record/index-file'
import { nextStep, retryFrom } from '../record/phase'
import { commitOf, versionOf } from '../record/versions'
import type { DriveMode } from '../records'
import type { ChosenDeployment } from './plan'

export interface DeployRequest {
  mode: DriveMode
  trigger: 'user' | 'auto'
  /** The deployment whose version a rollback brings back. Null in all other modes. */
  target: Deployment | null
}

type Choose = (
  record: Stage08Memory,
  checkout: Checkout,
  target: Deployment | null,
) => Promise<ChosenDeployment>

export const chooseDeployment = (
  record: Stage08Memory,
  { mode, target }: DeployRequest,
  checkout: Checkout,
): Promise<ChosenDeployment> => CHOICES[mode](record, checkout, target)

const CHOICES: Record<DriveMode, Choose> = {
  start: startNewest,
  async resume(record) {
    const [deployment] = record.deployments
    if (deployment?.result !== 'in_progress' || isNotBegun(deployment)) {
      throw new Error('There’s no interrupted deployment to resume.')
    }
    const firstStep = nextStep(record, deployment)
    const keys = stepKeysOf(deployment, stageRoute(record))
    const firstIndex = firstStep ? keys.indexOf(firstStep) : keys.length
    // Steps that have passed are done again when their result was put back since, or when their part of the setup has changed.
    for (const { key, status } of deployment.steps.slice(firstIndex)) {
      if (status === 'pending') continue
      const step = dataOrThrow(
        await updateStep(deployment.id, key, { status: 'pending' }),
        'resume the deployment',
      )
      const steps = record.deployments[0]?.steps.map(each => (each.key === key ? step : each)) ?? []
      putDeployment(record, { ...deployment, steps })
    }

    return {
      deployment: record.deployments[0] ?? deployment,
      sha: commitOf(record, deployment) ?? wholeCommit(planOf(record)?.sha),
      target: targetOf(record, deployment),
    }
  },
  async retry(record) {
    const [deployment] = record.deployments
    const firstStep = retryFrom(record)
    if (deployment?.result === 'failed' && deployment.route !== stageRoute(record)) {
      throw new Error(
        `The stage deploys ${ROUTE_WORDS[stageRoute(record)]} now: deploy again instead of retrying the earlier deployment.`,
      )
    }
    if (!deployment || !firstStep) {
      throw new Error('The latest deployment didn’t fail: there’s nothing to retry.')
    }

    const retried = dataOrThrow(await retryDeployment(deployment.id, firstStep), 'retry the deployment')
    return {
      deployment: retried,
      sha: commitOf(record, deployment) ?? wholeCommit(planOf(record)?.sha),
      target: targetOf(record, deployment),
    }
  },
  async rollback(record, _, target) {
    if (!target) throw new Error('There’s no earlier passing deployment to roll back to.')
    const deployment = dataOrThrow(await rollback(record.project.id, 'test', target.id), 'roll back')
    // The runs are those of the old deployment: the new one gets its own.
    const { runIds, ...versionFacts } = record.index[target.id] ?? {}
    const entry = { version: versionOf(record, target), ...versionFacts }
    remember(record, deployment.id, entry)
    return { deployment, sha: commitOf(record, target), target: entry }
  },
  phase: startPhase,
}

async function startNewest(record: Stage08Memory, checkout: Checkout): Promise<ChosenDeployment> {
  const { project } = record
  const route = stageRoute(record)
  const commit = await newestCommit(checkout, project)
  const version = { imageTag: commit.slice(0, 7), commit }

  // When testing is approved, the service makes a deployment by itself. It waits without a version until somebody begins with it.
  const [newest] = record.deployments
  if (newest && isNotBegun(newest)) {
    if (newest.route === route) {
      const deployment = dataOrThrow(await nameDeployment(newest.id, version), 'name the deployment')
      return { deployment, sha: commit }
    }
    // It has the steps of another route.
    await finishDeployment(newest.id, 'failed')
  }

  const created = await createDeployment(project.id, { environment: 'test', route, ...version })
  return {
    deployment: await requireRoute(record, dataOrThrow(created, 'create the deployment')),
    sha: commit,
  }
}

async function startPhase(record: Stage08Memory, checkout: Checkout): Promise<ChosenDeployment> {
  const { project, phaseRequest: phase } = record
  if (!phase) throw new Error('There’s no phase to deploy.')
  const { id, number, name, sha } = phase
  const version = sha.slice(0, 7)
  if (!(await hasCommit(checkout, sha))) {
    throw new StepError(`Phase ${number}’s merge (${version}) isn’t in ${checkout.display}.`, [
      'Fetching the repository failed (offline?).',
      'The base branch was rewritten (force-push) after the phase merged.',
    ])
  }

  const stageNumber = stageOfKind(project.stages, 'implementation')?.number ?? 0
  const created = await createDeployment(project.id, {
    environment: 'test',
    route: stageRoute(record),
    imageTag: version,
    commit: sha,
    source: { kind: 'phase', stageNumber, phaseId: id, phaseNumber: number, phaseName: name },
  })
  const deployment = await requireRoute(record, dataOrThrow(created, 'create the deployment'))
  remember(record, deployment.id, { phase: { id, number, name } })
  return { deployment, sha }
}

/**
 * Answers the deployment when it has the stage's route. An older service ignores the route, and makes every deployment one with
 * Docker.
 */
async function requireRoute(record: Stage08Memory, deployment: Deployment): Promise<Deployment> {
  if (deployment.route === stageRoute(record)) return deployment
  await finishDeployment(deployment.id, 'failed')
  throw new StepError(
    'The Pipeline API doesn’t know this deploy route yet: update it, then deploy again.',
    ['The API creates every deployment with the Docker steps (it predates this route).'],
    { toolId: null },
  )
}

/**
 * What is known of the version that an earlier rollback was to bring back, when that rollback goes on. It may have been interrupted
 * before it had an entry of its own: then the entry of its target counts. Undefined: the deployment is no rollback.
 */
const targetOf = ({ index }: Stage08Memory, { id, rollbackTargetDeploymentId: target }: Deployment) =>
  target ? (index[id] ?? index[target]) : undefined

/** The commit that a deployment needs in the checkout, in every mode but "start", which takes the newest. Null: it isn't known. */
export function commitFor(record: Stage08Memory, { mode, target }: DeployRequest): string | null {
  if (mode === 'phase') return record.phaseRequest?.sha ?? null
  const deployment = target ?? record.deployments[0]
  return deployment ? commitOf(record, deployment) : null
}
