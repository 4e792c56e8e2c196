// Words how the newest deployment has ended, what visitors of the address see now, and what keeps the stage from starting. A
// version is only called live when it answers at the address.

import { blockingTools } from '../../../../common/who-can'
import type { Deployment } from '../../../deploy/records'
import { STEP_META } from '../../../deploy/steps/table'
import type { Undone } from '../../../deploy/way-back/records'
import { isStageDone } from '../../../pipeline'
import {
  hadAddress,
  hasWorkflowRun,
  stageRoute,
  stepKeysOf,
  succeededDeployments,
} from '../../common/deploying/deployments'
import { newestRun, pad2 } from '../../common/record'
import type { Stage08Memory } from '../memory'
import { isHosted, isLiveStopped, phaseOfDeployment } from '../record/deployments'
import { lastEvent, planOf, stepEvent, wasCanceled } from '../record/fold'
import { gateReasons, phaseOf, retryFrom } from '../record/phase'
import { routeTools } from '../record/tools'
import { liveDeployment, versionOf } from '../record/versions'
import type { Stage08View } from '../records'
import { integration, toolContext, toolName } from './tools'
import { atText, namesText, shortError } from './words'

type Outcome = NonNullable<Stage08View['outcome']>

/** The step at which the deployment stands, or stood when it ended. The first step has the number 1. */
function placeOf(record: Stage08Memory, deployment: Deployment): { number: number; total: number } {
  const keys = stepKeysOf(deployment, stageRoute(record))
  const status = (key: string) => deployment.steps.find(step => step.key === key)?.status
  const failed = keys.findIndex(key => status(key) === 'failed' || status(key) === 'running')
  const next = failed < 0 ? keys.findIndex(key => status(key) !== 'succeeded') : failed
  return { number: Math.max(0, next) + 1, total: keys.length }
}

/** Whether something was deployed, and nothing answers at the address now. */
const isDown = (record: Stage08Memory): boolean =>
  record.live?.version === null && succeededDeployments(record).length > 0

const addressOf = (record: Stage08Memory): string => record.setup?.hostname || 'the test address'

// ── The outcome ──────────────────────────────────────────────────────────────────────────────────────────────────

export function outcomeOf(record: Stage08Memory): Outcome | null {
  const [deployment] = record.deployments
  const phase = phaseOf(record)
  if (!deployment || phase === 'running' || phase === 'locked') return null
  if (phase === 'interrupted') return interruptedOutcome(record, deployment)
  if (deployment.result === 'failed') return failedOutcome(record, deployment)
  return deployment.result === 'succeeded' ? passedOutcome(record, deployment) : null
}

/**
 * Whether nobody works on the run any more because its member has left the workspace or lost the right to. Otherwise an
 * interruption means that the application was quit.
 */
function isLeft(record: Stage08Memory): boolean {
  const run = newestRun(record)
  return run?.status === 'running' && !run.drive
}

function interruptedOutcome(record: Stage08Memory, deployment: Deployment): Outcome {
  const { number, total } = placeOf(record, deployment)
  return {
    tone: isDown(record) || stoppedFor(record, deployment) ? 'danger' : 'warning',
    title: `Deployment interrupted at step ${number} of ${total}`,
    body: `${isLeft(record) ? 'Nobody works on it any more' : 'The app quit while it ran'}. Resume picks it up there${untilResumed(record, deployment)}.`,
    onward: null,
  }
}

/**
 * The live version, if it was stopped for this deployment by the log, and the host can't be asked whether it answers again. Null:
 * it wasn't stopped, or what answers is known.
 */
function stoppedFor(record: Stage08Memory, deployment: Deployment): Deployment | null {
  const plan = planOf(record)
  return !record.live && plan && isLiveStopped(plan, deployment) ? liveDeployment(record) : null
}

/** What visitors see until an interrupted deployment is resumed, as the end of a sentence. Empty: nothing was live before. */
function untilResumed(record: Stage08Memory, deployment: Deployment): string {
  const stopped = stoppedFor(record, deployment)
  if (stopped) return `; ${versionOf(record, stopped)} was stopped for it, and may not answer meanwhile`
  if (hasWorkflowRun(planOf(record))) return '; whatever the workflow has deployed by then stays'
  if (isDown(record)) return `; nothing answers at ${addressOf(record)} meanwhile`
  const live = liveDeployment(record)
  if (!live) return ''
  const version = versionOf(record, live)
  return live.id === deployment.id ? `; visitors already see ${version}` : `; ${version} stays live meanwhile`
}

function failedOutcome(record: Stage08Memory, deployment: Deployment): Outcome {
  const { number, total } = placeOf(record, deployment)
  const title = `Deployment ${wasCanceled(record) ? 'canceled' : 'stopped'} at step ${number} of ${total}`
  const from = retryFrom(record)
  const onward = from
    ? `Retry from step ${stepKeysOf(deployment, stageRoute(record)).indexOf(from) + 1} to go on.`
    : 'Deploy again to go on.'

  const old = liveDeployment(record)
  // The address leads to the version that has failed, and visitors see it.
  const isExposed = old?.id === deployment.id
  const notPutBack = lastEvent(record, 'undone')?.undone.find(({ error }) => error)
  if (isDown(record) || isExposed) {
    const problem = isDown(record)
      ? `Nothing answers at ${addressOf(record)}.`
      : `${addressOf(record)} shows the version that failed.`
    return {
      tone: 'danger',
      title,
      body: [problem, notPutBack && notPutBackText(notPutBack)].filter(Boolean).join(' '),
      onward,
    }
  }

  if (notPutBack && !record.live) return { tone: 'danger', title, body: notPutBackText(notPutBack), onward }
  return { tone: 'warning', title, body: meanwhile(record, deployment, old), onward }
}

/** Sentences on what visitors have seen while the deployment failed, and what they see now. `old` is the live version. */
function meanwhile(record: Stage08Memory, deployment: Deployment, old: Deployment | null): string {
  if (hasWorkflowRun(planOf(record))) {
    return `What the workflow has deployed by then stays: see what ${addressOf(record)} shows.`
  }
  const noticed = whatVisitorsNoticed(record)
  const previousVersion = old && `The previous test deployment (${versionOf(record, old)})`
  if (previousVersion && noticed) return `${previousVersion} is still live, but ${noticed}.`
  if (hadAddress(deployment)) {
    const exposure = `${addressOf(record)} may have shown ${versionOf(record, deployment)} for a moment`
    return previousVersion
      ? `${exposure}. ${previousVersion} is live again.`
      : `${exposure}, and has no live deployment yet.`
  }
  return previousVersion
    ? `Nothing was exposed. ${previousVersion} is still live.`
    : `Nothing was exposed: ${addressOf(record)} has no live deployment yet.`
}

/**
 * How visitors of the live version were disturbed by a deployment that has failed, as the end of a sentence. Null: they
 * weren't.
 */
function whatVisitorsNoticed(record: Stage08Memory): string | null {
  const wasStopped = lastEvent(record, 'undone')?.undone.some(({ kind }) => kind === 'container')
  if (wasStopped) return 'didn’t answer while the new version had its place'
  const restarted = planOf(record)?.restarted ?? []
  return restarted.length
    ? `may have answered with errors meanwhile: ${namesText(restarted)} restarted for the new version`
    : null
}

function notPutBackText({ kind, name, error }: Undone): string {
  const reason = (error ?? '').replace(/\.$/, '')
  if (kind === 'container') return `${name} couldn’t be started again: ${reason}.`
  if (kind === 'dns') return `The DNS record of ${name} couldn’t be put back: ${reason}.`
  return `${name} couldn’t be pointed back to the previous version: ${reason}.`
}

function passedOutcome(record: Stage08Memory, deployment: Deployment): Outcome {
  const version = versionOf(record, deployment)
  const phase = phaseOfDeployment(record, deployment)
  const liveNow = liveDeployment(record)
  if (liveNow && versionOf(record, liveNow) !== version) {
    const body = `${version} has passed, but visitors see ${versionOf(record, liveNow)}. Deploy again to bring it back.`
    return { tone: 'warning', title: `${addressOf(record)} shows another version`, body, onward: null }
  }
  if (!liveNow) {
    const body = `${version} has passed, but it doesn’t run any more. Deploy again, or roll back.`
    return { tone: 'danger', title: `Nothing answers at ${addressOf(record)}`, body, onward: null }
  }
  if (!record.live && record.isUnseen) {
    const body = `${version} has passed, but its host can’t be asked now: whether visitors still see it isn’t known.`
    return { tone: 'warning', title: `${addressOf(record)} can’t be seen from here`, body, onward: null }
  }
  const elsewhere = planOf(record)?.elsewhere
  if (elsewhere) {
    const body = `${addressOf(record)} leads to ${elsewhere}, where another server may answer: see its DNS record.`
    return { tone: 'warning', title: `${version} is out, but its name leads elsewhere`, body, onward: null }
  }
  const passedAt = deployment.finishedAt ? ` ${atText(deployment.finishedAt)}` : ''
  const canApprove =
    record.stage.gateMode === 'approval' && !isStageDone(record.stage) && !gateReasons(record).length
  const isLastStage = record.project.stages.every(({ number }) => number <= record.stage.number)
  const approving = isLastStage ? 'complete the pipeline' : 'unlock the next stage'
  return {
    tone: 'success',
    title: phase ? `Phase ${phase.number} · ${phase.name} is live (${version})` : `${version} is live`,
    body: `Passed its smoke test${passedAt}.${workflowNote(record, version)}`,
    onward: canApprove ? `Approve it to ${approving}.` : null,
  }
}

/** A deployment by a GitHub workflow passes with any page at the address. So whether it shows the new version isn't certain. */
function workflowNote(record: Stage08Memory, version: string): string {
  const workflow = planOf(record)?.githubActions?.workflow
  return workflow ? ` That it is ${version} is the word of ${workflow}: it can’t be seen from here.` : ''
}

// ── The problem ──────────────────────────────────────────────────────────────────────────────────────────────────

export function problemOf(record: Stage08Memory): Stage08View['problem'] {
  const [deployment] = record.deployments
  const phase = phaseOf(record)
  if (phase === 'failed' && deployment) return failureOf(record, deployment)
  return ['setup', 'idle', 'waiting'].includes(phase) ? blockedByTool(record) : null
}

function failureOf(record: Stage08Memory, deployment: Deployment): Stage08View['problem'] {
  const { number } = placeOf(record, deployment)
  if (wasCanceled(record)) {
    const title = `Deployment canceled at step ${number}`
    return { toolId: null, title, body: afterCancel(record, deployment), reachable: true }
  }

  const step = deployment.steps.find(({ status }) => status === 'failed')
  if (!step) return null
  const event = stepEvent(record, step.key)
  const failure = event?.status === 'failed' ? event.failure : null
  const toolId = failure?.toolId ?? null
  const error = step.error ?? 'It gave no reason.'
  const cause = step.likelyCauses[0] ?? 'See the step below for what went wrong.'
  if (!toolId || !failure?.unreachable) {
    return { toolId, title: `${STEP_META[step.key].label} failed: ${error}`, body: cause, reachable: true }
  }
  const name = toolName(record, toolId)
  if (integration(record, toolId)?.status === 'connected') {
    const title = `Step ${number} stopped: ${name} was unreachable (${shortError(error)})`
    const body = `${name} answers again. Retry from the failed step to go on.`
    return { toolId, title, body, reachable: true }
  }
  const title = `${name} is unreachable (${shortError(error)})`
  return { toolId, title, body: toolContext(record, toolId) ?? cause, reachable: false }
}

function afterCancel(record: Stage08Memory, deployment: Deployment): string {
  if (isDown(record)) return `Nothing answers at ${addressOf(record)} now.`
  if (!liveDeployment(record)) return 'Nothing was exposed.'
  return isHosted(deployment.route)
    ? 'The test address wasn’t moved; the previous deployment stays live.'
    : 'Nothing changed on the proxy; the previous deployment stays routed.'
}

/** The tool that keeps the stage from starting, because it is unreachable or its token expires. */
function blockedByTool(record: Stage08Memory): Stage08View['problem'] {
  const tools = record.stage.tools.length ? record.stage.tools : routeTools(record)
  const [blocking] = blockingTools({ ...record.stage, tools }, toolId => integration(record, toolId)?.status)
  if (!blocking) return null
  const name = toolName(record, blocking.toolId)
  const isExpiring = blocking.status === 'token_expiring'
  const reason = isExpiring ? `${name}’s token is expiring` : `${name} is unreachable`
  return {
    toolId: blocking.toolId,
    title: `${reason}: stage ${pad2(record.stage.number)} can’t start`,
    body: isExpiring
      ? 'Renew it in Integrations, then deploy.'
      : 'Bring it back and test its connection (or fix it in Integrations), then deploy.',
    reachable: isExpiring,
  }
}
