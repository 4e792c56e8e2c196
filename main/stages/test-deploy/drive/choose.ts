// Which deployment is worked on, and the commit that it brings: the newest one goes on, or there is a new one.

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
import { must, ROUTE_WORDS, stageRoute, stepKeysOf, wholeCommit } from '../../common/deploying/deployments'
import { isWaiting } from '../../common/deploying/ours'
import type { Stage08Memory } from '../memory'
import { putDeployment } from '../record/deployments'
import { planOf } from '../record/fold'
import { remember } from '../record/index-file'
import { nextStep, retryFrom } from '../record/phase'
import { commitOf, versionOf } from '../record/versions'
import type { DriveMode } from '../records'
import type { Chosen } from './plan'

export interface Wanted {
  mode: DriveMode
  trigger: 'user' | 'auto'
  /** What a way back leads to. */
  target: Deployment | null
}

type Choose = (record: Stage08Memory, checkout: Checkout, target: Deployment | null) => Promise<Chosen>

export const chooseDeployment = (
  record: Stage08Memory,
  { mode, target }: Wanted,
  checkout: Checkout,
): Promise<Chosen> => CHOICES[mode](record, checkout, target)

const CHOICES: Record<DriveMode, Choose> = {
  start: startNewest,
  async resume(record) {
    const [deployment] = record.deployments
    if (deployment?.result !== 'in_progress' || isWaiting(deployment)) {
      throw new Error('There’s no interrupted deployment to resume.')
    }
    const from = nextStep(record, deployment)
    const keys = stepKeysOf(deployment, stageRoute(record))
    // What was put back since, or has another setup now, is done again.
    for (const { key, status } of deployment.steps.slice(from ? keys.indexOf(from) : keys.length)) {
      if (status === 'pending') continue
      const step = must(await updateStep(deployment.id, key, { status: 'pending' }), 'resume the deployment')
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
    const from = retryFrom(record)
    if (deployment?.result === 'failed' && deployment.route !== stageRoute(record)) {
      throw new Error(
        `The stage deploys ${ROUTE_WORDS[stageRoute(record)]} now: deploy again instead of retrying the earlier deployment.`,
      )
    }
    if (!deployment || !from) throw new Error('The latest deployment didn’t fail: there’s nothing to retry.')
    const retried = must(await retryDeployment(deployment.id, from), 'retry the deployment')
    return {
      deployment: retried,
      sha: commitOf(record, deployment) ?? wholeCommit(planOf(record)?.sha),
      target: targetOf(record, deployment),
    }
  },
  async rollback(record, _, target) {
    if (!target) throw new Error('There’s no earlier passing deployment to roll back to.')
    const deployment = must(await rollback(record.project.id, 'test', target.id), 'roll back')
    const { runIds, ...known } = record.index[target.id] ?? {}
    const entry = { version: versionOf(record, target), ...known }
    remember(record, deployment.id, entry)
    return { deployment, sha: commitOf(record, target), target: entry }
  },
  phase: startPhase,
}

async function startNewest(record: Stage08Memory, checkout: Checkout): Promise<Chosen> {
  const { project } = record
  const route = stageRoute(record)
  const commit = await newestCommit(checkout, project)
  const version = { imageTag: commit.slice(0, 7), commit }
  const [newest] = record.deployments
  if (newest && isWaiting(newest)) {
    if (newest.route === route) {
      const named = must(await nameDeployment(newest.id, version), 'name the deployment')
      return { deployment: named, sha: commit }
    }
    await finishDeployment(newest.id, 'failed')
  }
  const created = await createDeployment(project.id, { environment: 'test', route, ...version })
  return { deployment: await onRoute(record, must(created, 'create the deployment')), sha: commit }
}

async function startPhase(record: Stage08Memory, checkout: Checkout): Promise<Chosen> {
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
  const deployment = await onRoute(record, must(created, 'create the deployment'))
  remember(record, deployment.id, { phase: { id, number, name } })
  return { deployment, sha }
}

/** A service that doesn't know the stage's way makes every deployment one with Docker. */
async function onRoute(record: Stage08Memory, deployment: Deployment): Promise<Deployment> {
  if (deployment.route === stageRoute(record)) return deployment
  await finishDeployment(deployment.id, 'failed')
  throw new StepError(
    'The Pipeline API doesn’t know this deploy route yet: update it, then deploy again.',
    ['The API creates every deployment with the Docker steps (it predates this route).'],
    { toolId: null },
  )
}

/** What a way back leads to that is gone on with. It may have been cut off before anything was noted of it. */
const targetOf = ({ index }: Stage08Memory, { id, rollbackTargetDeploymentId: target }: Deployment) =>
  target ? (index[id] ?? index[target]) : undefined

/** What a deployment needs that doesn't ask for the newest code. */
export function commitFor(record: Stage08Memory, { mode, target }: Wanted): string | null {
  if (mode === 'phase') return record.phaseRequest?.sha ?? null
  const deployment = target ?? record.deployments[0]
  return deployment ? commitOf(record, deployment) : null
}
