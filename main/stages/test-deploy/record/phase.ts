// Decides where the stage stands, what its setup lacks, with which step a failed deployment goes on, and whether it can be
// approved.

import { type Failure, inIntegrations, newFailure } from '../../../core/result'
import type { Deployment, DeployStep, DeployStepKey } from '../../../deploy/records'
import type { Undone } from '../../../deploy/way-back/records'
import { githubRepo } from '../../../git'
import { isStageDone } from '../../../pipeline'
import { stageRoute, stepKeysOf } from '../../common/deploying/deployments'
import { isNotBegun } from '../../common/deploying/ours'
import { pad2, repositoryOf } from '../../common/record'
import type { Stage08Memory } from '../memory'
import type { Stage08Phase } from '../records'
import { isEarly, phaseOfDeployment } from './deployments'
import { driverElsewhere } from './driver'
import { planOf, stepEvent } from './fold'
import { changedSteps } from './marks'
import { versionOf } from './versions'

export function phaseOf(record: Stage08Memory): Stage08Phase {
  const [deployment] = record.deployments
  const isPreview = Boolean(deployment && phaseOfDeployment(record, deployment))
  const isWorking = Boolean(record.working || driverElsewhere(record))
  // Before the tests are approved, the stage is only open for previews of merged phases.
  if (isEarly(record) && !isWorking && !record.phaseRequest && !isPreview) return 'locked'
  if (isWorking) return 'running'

  // A deployment that was begun after the approval and hasn't passed needs attention, although the stage is done.
  const isOpen =
    deployment && ['failed', 'in_progress'].includes(deployment.result) && !isNotBegun(deployment)
  if (isStageDone(record.stage) && !isOpen) return 'approved'

  // The setup is kept on one computer. What another computer has deployed can be looked at and approved without it.
  if ((!deployment || isNotBegun(deployment)) && setupMissing(record)) return 'setup'
  if (!deployment) return 'idle'
  if (deployment.result === 'in_progress') return isNotBegun(deployment) ? 'waiting' : 'interrupted'
  if (deployment.result === 'failed') return 'failed'
  return deployment.result === 'succeeded' ? 'live' : 'idle'
}

const FRESH_MS = 30 * 60_000

/** A waiting deployment that is older than this doesn't begin by itself any more: somebody has to start it. */
export const isForgotten = ({ createdAt }: Deployment): boolean =>
  Date.now() - Date.parse(createdAt) > FRESH_MS

/** What the stage needs of the user before a deployment can begin. Null: nothing. */
export function whatStageWaitsFor(record: Stage08Memory): string | null {
  const phase = phaseOf(record)
  if (phase === 'setup') return 'Your setup of the test environment'
  return phase === 'waiting' && isForgotten(record.deployments[0]!) ? 'Your go-ahead to deploy' : null
}

/** What is missing before this computer can deploy. Null: nothing. */
export function setupMissing(record: Stage08Memory): Failure | null {
  const missing = (message: string, toolId?: string) =>
    newFailure('setup_required', message, toolId ? inIntegrations(toolId) : null)
  const { setup, setupProblem, host, facts } = record
  if (setupProblem) return missing(setupProblem)
  const route = stageRoute(record)
  if (route === 'docker') {
    if (!host) return missing('Add the test host in Integrations → Docker (remote host) first.', 'docker')
    return setup ? null : missing('Set up the test environment first.')
  }
  if (route === 'github_actions') {
    if (!facts.githubActions?.authorized) {
      return missing('Connect GitHub Actions in Integrations first.', 'github_actions')
    }
    return githubRepo(repositoryOf(record.project))
      ? null
      : missing('This project needs a GitHub repository.')
  }
  if (!facts.vercel?.authorized) return missing('Authorize Vercel in Integrations → Vercel first.', 'vercel')
  const hasChoice = (facts.vercel.teams?.length ?? 0) > 1 && !setup?.vercel?.team
  return hasChoice ? missing('Pick the Vercel team this project deploys to in the environment setup.') : null
}

// ── Going on after a failure ─────────────────────────────────────────────────────────────────────────────────────

/** For each change that was undone: the step that makes it again. */
const UNDONE_STEP: Record<Undone['kind'], DeployStepKey> = {
  container: 'start_container',
  started: 'start_container',
  stack: 'start_container',
  proxy: 'configure_proxy',
  dns: 'create_dns',
  alias: 'vercel_domain',
}

/** The step that a retry begins with. Null: the newest deployment hasn't failed, or the stage deploys by another route now. */
export function retryFrom(record: Stage08Memory): DeployStepKey | null {
  const [deployment] = record.deployments
  if (deployment?.result !== 'failed' || deployment.route !== stageRoute(record)) return null
  return nextStep(record, deployment)
}

/** The first step that the newest deployment has to do, perhaps again. Null: all are done. */
export function nextStep(record: Stage08Memory, deployment: Deployment): DeployStepKey | null {
  const keys = stepKeysOf(deployment, stageRoute(record))
  const { steps, route, result } = deployment
  // While a deployment is in progress, a step is only skipped when there was nothing to do. A failure skips all steps behind it.
  const isDone = ({ status }: DeployStep) =>
    status === 'succeeded' || (status === 'skipped' && result === 'in_progress')
  const open = steps.find(({ status }) => status === 'failed') ?? steps.find(step => !isDone(step))
  // The earliest of these counts. `retryAt` is a step that a known fix needs once more.
  const stepsToDo = [
    open?.key,
    ...undoneSteps(record),
    ...changedSteps(planOf(record)?.marks, record.setup, route),
    record.retryAt,
  ]
  const positions = stepsToDo.map(key => (key ? keys.indexOf(key) : -1)).filter(position => position >= 0)
  return keys[Math.min(...positions)] ?? null
}

/** Steps whose result was undone since they passed. */
function undoneSteps(record: Stage08Memory): DeployStepKey[] {
  return record.events.flatMap(event => {
    if (event.type !== 'undone') return []
    return event.undone.flatMap(({ kind, error }) => {
      // What couldn't be undone is still done. A container is the exception: it was stopped, and couldn't be started again.
      if (error && kind !== 'container') return []
      const step = UNDONE_STEP[kind]
      const lastEnd = stepEvent(record, step)
      return lastEnd?.status === 'succeeded' && lastEnd.ts > event.ts ? [] : [step]
    })
  })
}

// ── Approval ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Sentences that tell why the deployment can't be approved. Empty: it can. */
export function gateReasons(record: Stage08Memory): string[] {
  const { stage, upstream, deployments } = record
  const [deployment] = deployments
  if (isStageDone(stage)) return []
  if (upstream && isEarly(record)) {
    return [
      `Approve stage ${pad2(upstream.number)} · ${upstream.name} first: previews of merged phases don’t approve this stage.`,
    ]
  }
  if (record.working || driverElsewhere(record)) return ['Wait for the deployment to finish.']
  if (deployment?.result !== 'succeeded') return ['A successful test deployment is required.']
  if (phaseOfDeployment(record, deployment)) {
    return ['The live deployment is a preview of a merged phase: deploy the tested code first.']
  }
  const notLiveReason = whyNotLive(record, deployment)
  if (notLiveReason) return [notLiveReason]
  if (stage.status === 'needs_review') return []
  const status = stage.status.replaceAll('_', ' ')
  return [
    `Stage ${pad2(stage.number)} isn’t in review (it’s ${status}): deploy again so the run ends in review.`,
  ]
}

/**
 * Only a version that answers at the address can be approved. When the address can't be asked, the deployment's own result
 * counts.
 */
function whyNotLive(record: Stage08Memory, deployment: Deployment): string | null {
  const version = versionOf(record, deployment)
  if (!record.live || record.live.version === version) return null
  const address = record.setup?.hostname || 'the test address'
  return record.live.version
    ? `${address} shows ${record.live.version}, not ${version}: deploy again to bring it back.`
    : `Nothing answers at ${address}: deploy again, or roll back.`
}
