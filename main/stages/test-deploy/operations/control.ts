// What the user does with the test environment: set it up, deploy, go on after a failure, go back, stop.

import { fail, type Result } from '../../../core/result'
import type { Deployment } from '../../../deploy/records'
import { deployTarget } from '../../build'
import { stageRoute } from '../../common/deploying/deployments'
import type { SetupInput } from '../../common/deploying/setup/records'
import { newestRun } from '../../common/record'
import { no, refusedElsewhere } from '../../common/work'
import { noteWait } from '../../starters'
import { hideSecrets } from '../chat/conversation'
import { drive } from '../drive/drive'
import { refuse } from '../drive/refuse'
import { afterRestoring, restoreLive } from '../drive/restore'
import type { Stage08Memory } from '../memory'
import { learnTeams, readFacts } from '../record/facts'
import { isForgotten, phaseOf, retryFrom } from '../record/phase'
import { rollbackTarget, rollbackTargets } from '../record/versions'
import type { DriveMode, Stage08View } from '../records'
import { saveSetup as save } from '../setup/store'
import { store } from '../store'
import { runFailureOf } from '../view/view'

export type Answer = Promise<Result<Stage08View>>

// ── Looking ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    async r => {
      if (!restoreLive(r)) await beginWaiting(r)
      return store.reply(r)
    },
    reload,
  )

/** The service has made a deployment when testing was approved: the first computer that can deploy begins with it. */
async function beginWaiting(r: Stage08Memory): Promise<void> {
  const run = newestRun(r)
  const waits = store.waits(r)
  if (run && waits) await noteWait(r.stage, run, waits)
  const mayNot = () => r.autoTried || refuse(r, 'start')
  if (mayNot()) return
  if (phaseOf(r) === 'waiting') await learnTeams(r)
  if (mayNot()) return
  r.autoTried = true
  const [newest] = r.deployments
  if (!newest || phaseOf(r) !== 'waiting' || runFailureOf(r)) return
  // A run that isn't queued any more is somebody's.
  if (newestRun(r)?.status !== 'queued' || isForgotten(newest)) return
  drive(r, 'start', 'auto')
}

/** Testing was approved, and its result is on the base branch. */
export const autoStart = (projectId: string): Answer =>
  store.use(
    projectId,
    async r => {
      r.autoTried = false
      // A preview that still waits has come too late: the tested product takes its place.
      if (!r.working) r.phaseRequest = null
      await beginWaiting(r)
      store.emit(r)
      return store.reply(r)
    },
    true,
  )

// ── Setting up ───────────────────────────────────────────────────────────────────────────────────────────────────

export const saveSetup = (projectId: string, input: SetupInput): Answer =>
  store.use(projectId, async r => {
    if (r.working) return fail('busy', 'Wait for the deployment to finish.')
    const saved = await save(projectId, input, stageRoute(r))
    if (!saved.ok) return saved
    r.setup = saved.data
    r.setupProblem = null
    r.error = null
    r.autoTried = false
    hideSecrets(r)
    await readFacts(r)
    if (r.phaseRequest && !refuse(r, 'phase')) return drive(r, 'phase')
    await beginWaiting(r)
    store.emit(r)
    return store.reply(r)
  })

// ── Deploying ────────────────────────────────────────────────────────────────────────────────────────────────────

const begin = (
  projectId: string,
  mode: DriveMode,
  refusal: (r: Stage08Memory) => Result<never> | null,
  target?: (r: Stage08Memory) => Deployment | null,
) =>
  store.use(
    projectId,
    async r => {
      await Promise.all([afterRestoring(r), learnTeams(r)])
      return refuse(r, mode) ?? refusal(r) ?? drive(r, mode, 'user', target?.(r))
    },
    true,
  )

export const start = (projectId: string): Answer => begin(projectId, 'start', () => null)

/** With the deployment that this computer has shown, and with no later one of somebody else. */
function goOn(
  projectId: string,
  mode: 'resume' | 'retry',
  refusal: (r: Stage08Memory) => Result<never> | null,
): Answer {
  const shown = store.driver.peek(projectId)?.deployment?.id
  return begin(projectId, mode, r => {
    const refused = refusal(r)
    if (refused || !shown || r.deployments[0]?.id === shown) return refused
    store.emit(r)
    return fail('conflict', 'Somebody else has deployed since. Look at it, then go on.')
  })
}

export const resume = (projectId: string): Answer =>
  goOn(projectId, 'resume', r =>
    phaseOf(r) === 'interrupted' ? null : no('There’s no interrupted deployment to resume.'),
  )

export const retry = (projectId: string): Answer =>
  goOn(projectId, 'retry', r =>
    retryFrom(r) ? null : no('The latest deployment didn’t fail: there’s nothing to retry.'),
  )

/** `chosen` is the deployment whose version the user was offered. */
export function rollback(projectId: string, chosen: string): Answer {
  const shown = store.driver.peek(projectId)?.deployment?.id
  const target = (r: Stage08Memory) => rollbackTargets(r).find(({ id }) => id === chosen) ?? null
  return begin(
    projectId,
    'rollback',
    r => {
      if (!rollbackTargets(r).length) return no('There’s no earlier passing deployment to roll back to.')
      // Somebody may have deployed since: the question was about another live version.
      const isAsShown = rollbackTarget(r)?.id === chosen || r.deployments[0]?.id === shown
      if (isAsShown && target(r)) return null
      store.emit(r)
      return fail('conflict', 'The version to roll back to changed. Look at it, then roll back.')
    },
    target,
  )
}

/** A merged phase, before the product is tested. It waits for the setup where there is none. */
export const deployPhase = async (projectId: string, phase: number): Answer => {
  const target = await deployTarget(projectId, phase)
  if (!target.ok) return target
  return store.use(
    projectId,
    r => {
      if (r.working) return fail('busy', 'A deployment is running: wait for it to finish.')
      r.phaseRequest = target.data
      r.error = null
      const refused = refuse(r, 'phase')
      if (refused) store.emit(r)
      return refused ?? drive(r, 'phase')
    },
    true,
  )
}

export const cancel = async (projectId: string): Answer => {
  if (!store.driver.peek(projectId)) return no('No deployment is running.')
  return store.use(projectId, r => {
    const refused = refusedElsewhere(r)
    if (refused) return refused
    if (!r.working || !r.controller) return no('No deployment is running.')
    store.cancel(projectId)
    r.working = { ...r.working, activity: 'Canceling…' }
    store.emit(r)
    return store.reply(r)
  })
}
