// How the newest deployment has ended, and what visitors of the address see meanwhile: that alone is said to be live which
// answers there.

import { blockingTools } from '../../../../common/who-can'
import type { Deployment } from '../../../deploy/records'
import { STEP_META } from '../../../deploy/steps/table'
import type { Undone } from '../../../deploy/way-back/records'
import { isStageDone } from '../../../pipeline'
import {
  hadAddress,
  hasWorkflowRun,
  passed,
  stageRoute,
  stepKeysOf,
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

/** From 1. Where it stands, or stood when it ended. */
function placeOf(r: Stage08Memory, deployment: Deployment): { number: number; total: number } {
  const keys = stepKeysOf(deployment, stageRoute(r))
  const status = (key: string) => deployment.steps.find(step => step.key === key)?.status
  const failed = keys.findIndex(key => status(key) === 'failed' || status(key) === 'running')
  const next = failed < 0 ? keys.findIndex(key => status(key) !== 'succeeded') : failed
  return { number: Math.max(0, next) + 1, total: keys.length }
}

/** Something has been there, and nothing is any more. */
const isDown = (r: Stage08Memory): boolean => r.live?.version === null && passed(r).length > 0

const addressOf = (r: Stage08Memory): string => r.setup?.hostname || 'the test address'

// ── The outcome ──────────────────────────────────────────────────────────────────────────────────────────────────

export function outcomeOf(r: Stage08Memory): Outcome | null {
  const [deployment] = r.deployments
  const phase = phaseOf(r)
  if (!deployment || phase === 'running' || phase === 'locked') return null
  if (phase === 'interrupted') return interrupted(r, deployment)
  if (deployment.result === 'failed') return stopped(r, deployment)
  return deployment.result === 'succeeded' ? live(r, deployment) : null
}

/** The run's member has left or may only look by now: the application that worked on it may well be open. */
function isLeft(r: Stage08Memory): boolean {
  const run = newestRun(r)
  return run?.status === 'running' && !run.drive
}

function interrupted(r: Stage08Memory, deployment: Deployment): Outcome {
  const { number, total } = placeOf(r, deployment)
  const old = liveDeployment(r)
  let meanwhile = old ? `; ${versionOf(r, old)} stays live meanwhile` : ''
  if (old?.id === deployment.id) meanwhile = `; visitors already see ${versionOf(r, old)}`
  if (isDown(r)) meanwhile = `; nothing answers at ${addressOf(r)} meanwhile`
  const plan = planOf(r)
  // Where the host can't be asked, only what was done there is known.
  const isUnsure = !r.live && old !== null && plan !== null && isLiveStopped(plan, deployment)
  if (hasWorkflowRun(plan)) meanwhile = '; whatever the workflow has deployed by then stays'
  if (isUnsure) meanwhile = `; ${versionOf(r, old)} was stopped for it, and may not answer meanwhile`
  return {
    tone: isDown(r) || isUnsure ? 'danger' : 'warning',
    title: `Deployment interrupted at step ${number} of ${total}`,
    body: `${isLeft(r) ? 'Nobody works on it any more' : 'The app quit while it ran'}. Resume picks it up there${meanwhile}.`,
    onward: null,
  }
}

function stopped(r: Stage08Memory, deployment: Deployment): Outcome {
  const { number, total } = placeOf(r, deployment)
  const title = `Deployment ${wasCanceled(r) ? 'canceled' : 'stopped'} at step ${number} of ${total}`
  const from = retryFrom(r)
  const onward = from
    ? `Retry from step ${stepKeysOf(deployment, stageRoute(r)).indexOf(from) + 1} to go on.`
    : 'Deploy again to go on.'
  const old = liveDeployment(r)
  // The version that has failed is what visitors see.
  const isExposed = old?.id === deployment.id
  const left = lastEvent(r, 'undone')?.undone.find(({ error }) => error)
  if (isDown(r) || isExposed) {
    const what = isDown(r)
      ? `Nothing answers at ${addressOf(r)}.`
      : `${addressOf(r)} shows the version that failed.`
    return { tone: 'danger', title, body: [what, left && notUndone(left)].filter(Boolean).join(' '), onward }
  }
  if (left && !r.live) return { tone: 'danger', title, body: notUndone(left), onward }
  return { tone: 'warning', title, body: meanwhile(r, deployment, old), onward }
}

/** What the address has shown, and shows again. */
function meanwhile(r: Stage08Memory, deployment: Deployment, old: Deployment | null): string {
  if (hasWorkflowRun(planOf(r))) {
    return `What the workflow has deployed by then stays: see what ${addressOf(r)} shows.`
  }
  const noticed = noticedBy(r)
  const before = old && `The previous test deployment (${versionOf(r, old)})`
  if (before && noticed) return `${before} is still live, but ${noticed}.`
  if (hadAddress(deployment)) {
    const seen = `${addressOf(r)} may have shown ${versionOf(r, deployment)} for a moment`
    return before ? `${seen}. ${before} is live again.` : `${seen}, and has no live deployment yet.`
  }
  return before
    ? `Nothing was exposed. ${before} is still live.`
    : `Nothing was exposed: ${addressOf(r)} has no live deployment yet.`
}

/** What a deployment that has failed did to the visitors of the version before. */
function noticedBy(r: Stage08Memory): string | null {
  const wasStopped = lastEvent(r, 'undone')?.undone.some(({ kind }) => kind === 'container')
  if (wasStopped) return 'didn’t answer while the new version had its place'
  const restarted = planOf(r)?.restarted ?? []
  return restarted.length
    ? `may have answered with errors meanwhile: ${namesText(restarted)} restarted for the new version`
    : null
}

function notUndone({ kind, name, error }: Undone): string {
  const reason = (error ?? '').replace(/\.$/, '')
  if (kind === 'container') return `${name} couldn’t be started again: ${reason}.`
  if (kind === 'dns') return `The DNS record of ${name} couldn’t be put back: ${reason}.`
  return `${name} couldn’t be pointed back to the previous version: ${reason}.`
}

function live(r: Stage08Memory, deployment: Deployment): Outcome {
  const version = versionOf(r, deployment)
  const phase = phaseOfDeployment(r, deployment)
  const now = liveDeployment(r)
  if (now && versionOf(r, now) !== version) {
    const body = `${version} has passed, but visitors see ${versionOf(r, now)}. Deploy again to bring it back.`
    return { tone: 'warning', title: `${addressOf(r)} shows another version`, body, onward: null }
  }
  if (!now) {
    const body = `${version} has passed, but it doesn’t run any more. Deploy again, or roll back.`
    return { tone: 'danger', title: `Nothing answers at ${addressOf(r)}`, body, onward: null }
  }
  if (!r.live && r.isUnseen) {
    const body = `${version} has passed, but its host can’t be asked now: whether visitors still see it isn’t known.`
    return { tone: 'warning', title: `${addressOf(r)} can’t be seen from here`, body, onward: null }
  }
  const elsewhere = planOf(r)?.elsewhere
  if (elsewhere) {
    const body = `${addressOf(r)} leads to ${elsewhere}, where another server may answer: see its DNS record.`
    return { tone: 'warning', title: `${version} is out, but its name leads elsewhere`, body, onward: null }
  }
  const passedAt = deployment.finishedAt ? ` ${atText(deployment.finishedAt)}` : ''
  const canApprove = r.stage.gateMode === 'approval' && !isStageDone(r.stage) && !gateReasons(r).length
  return {
    tone: 'success',
    title: phase ? `Phase ${phase.number} · ${phase.name} is live (${version})` : `${version} is live`,
    body: `Passed its smoke test${passedAt}.${byWorkflow(r, version)}`,
    onward: canApprove ? 'Approve it to unlock the next stage.' : null,
  }
}

/** Any page at the address passes there. */
function byWorkflow(r: Stage08Memory, version: string): string {
  const workflow = planOf(r)?.githubActions?.workflow
  return workflow ? ` That it is ${version} is the word of ${workflow}: it can’t be seen from here.` : ''
}

// ── The problem ──────────────────────────────────────────────────────────────────────────────────────────────────

export function problemOf(r: Stage08Memory): Stage08View['problem'] {
  const [deployment] = r.deployments
  const phase = phaseOf(r)
  if (phase === 'failed' && deployment) return failureOf(r, deployment)
  return ['setup', 'idle', 'waiting'].includes(phase) ? holdUp(r) : null
}

function failureOf(r: Stage08Memory, deployment: Deployment): Stage08View['problem'] {
  const { number } = placeOf(r, deployment)
  if (wasCanceled(r)) {
    const stays = isHosted(deployment.route)
      ? 'The test address wasn’t moved; the previous deployment stays live.'
      : 'Nothing changed on the proxy; the previous deployment stays routed.'
    const old = liveDeployment(r)
    const body = isDown(r) ? `Nothing answers at ${addressOf(r)} now.` : old ? stays : 'Nothing was exposed.'
    return { toolId: null, title: `Deployment canceled at step ${number}`, body, reachable: true }
  }
  const step = deployment.steps.find(({ status }) => status === 'failed')
  if (!step) return null
  const event = stepEvent(r, step.key)
  const failure = event?.status === 'failed' ? event.failure : null
  const toolId = failure?.toolId ?? null
  const error = step.error ?? 'It gave no reason.'
  const cause = step.likelyCauses[0] ?? 'See the step below for what went wrong.'
  if (!toolId || !failure?.unreachable) {
    return { toolId, title: `${STEP_META[step.key].label} failed: ${error}`, body: cause, reachable: true }
  }
  const name = toolName(r, toolId)
  if (integration(r, toolId)?.status === 'connected') {
    const title = `Step ${number} stopped: ${name} was unreachable (${shortError(error)})`
    const body = `${name} answers again. Retry from the failed step to go on.`
    return { toolId, title, body, reachable: true }
  }
  const title = `${name} is unreachable (${shortError(error)})`
  return { toolId, title, body: toolContext(r, toolId) ?? cause, reachable: false }
}

/** What keeps the stage from starting. */
function holdUp(r: Stage08Memory): Stage08View['problem'] {
  const tools = r.stage.tools.length ? r.stage.tools : routeTools(r)
  const [held] = blockingTools({ ...r.stage, tools }, toolId => integration(r, toolId)?.status)
  if (!held) return null
  const name = toolName(r, held.toolId)
  const isExpiring = held.status === 'token_expiring'
  const what = isExpiring ? `${name}’s token is expiring` : `${name} is unreachable`
  return {
    toolId: held.toolId,
    title: `${what}: stage ${pad2(r.stage.number)} can’t start`,
    body: isExpiring
      ? 'Renew it in Integrations, then deploy.'
      : 'Bring it back and test its connection (or fix it in Integrations), then deploy.',
    reachable: isExpiring,
  }
}
