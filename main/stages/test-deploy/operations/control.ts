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
    async record => {
      if (!restoreLive(record)) await beginWaiting(record)
      return store.reply(record)
    },
    reload,
  )

/** The service has made a deployment when testing was approved: the first computer that can deploy begins with it. */
async function beginWaiting(record: Stage08Memory): Promise<void> {
  const run = newestRun(record)
  const waits = store.waits(record)
  if (run && waits) await noteWait(record.stage, run, waits)
  const mayNot = () => record.autoTried || refuse(record, 'start')
  if (mayNot()) return
  if (phaseOf(record) === 'waiting') await learnTeams(record)
  if (mayNot()) return
  record.autoTried = true
  const [newest] = record.deployments
  if (!newest || phaseOf(record) !== 'waiting' || runFailureOf(record)) return
  // A run that isn't queued any more is somebody's.
  if (newestRun(record)?.status !== 'queued' || isForgotten(newest)) return
  drive(record, 'start', 'auto')
}

/** Testing was approved, and its result is on the base branch. */
export const autoStart = (projectId: string): Answer =>
  store.use(
    projectId,
    async record => {
      record.autoTried = false
      // A preview that still waits has come too late: the tested product takes its place.
      if (!record.working) record.phaseRequest = null
      await beginWaiting(record)
      store.emit(record)
      return store.reply(record)
    },
    true,
  )

// ── Setting up ───────────────────────────────────────────────────────────────────────────────────────────────────

export const saveSetup = (projectId: string, input: SetupInput): Answer =>
  store.use(projectId, async record => {
    if (record.working) return fail('busy', 'Wait for the deployment to finish.')
    const saved = await save(projectId, input, stageRoute(record))
    if (!saved.ok) return saved
    record.setup = saved.data
    record.setupProblem = null
    record.error = null
    record.autoTried = false
    hideSecrets(record)
    await readFacts(record)
    if (record.phaseRequest && !refuse(record, 'phase')) return drive(record, 'phase')
    await beginWaiting(record)
    store.emit(record)
    return store.reply(record)
  })

// ── Deploying ────────────────────────────────────────────────────────────────────────────────────────────────────

const begin = (
  projectId: string,
  mode: DriveMode,
  refusal: (record: Stage08Memory) => Result<never> | null,
  target?: (record: Stage08Memory) => Deployment | null,
) =>
  store.use(
    projectId,
    async record => {
      await Promise.all([afterRestoring(record), learnTeams(record)])
      return refuse(record, mode) ?? refusal(record) ?? drive(record, mode, 'user', target?.(record))
    },
    true,
  )

export const start = (projectId: string): Answer => begin(projectId, 'start', () => null)

/** With the deployment that this computer has shown, and with no later one of somebody else. */
function goOn(
  projectId: string,
  mode: 'resume' | 'retry',
  refusal: (record: Stage08Memory) => Result<never> | null,
): Answer {
  const shown = store.driver.peek(projectId)?.deployment?.id
  return begin(projectId, mode, record => {
    const refused = refusal(record)
    if (refused || !shown || record.deployments[0]?.id === shown) return refused
    store.emit(record)
    return fail('conflict', 'Somebody else has deployed since. Look at it, then go on.')
  })
}

export const resume = (projectId: string): Answer =>
  goOn(projectId, 'resume', record =>
    phaseOf(record) === 'interrupted' ? null : no('There’s no interrupted deployment to resume.'),
  )

export const retry = (projectId: string): Answer =>
  goOn(projectId, 'retry', record =>
    retryFrom(record) ? null : no('The latest deployment didn’t fail: there’s nothing to retry.'),
  )

/** `chosen` is the deployment whose version the user was offered. */
export function rollback(projectId: string, chosen: string): Answer {
  const shown = store.driver.peek(projectId)?.deployment?.id
  const target = (record: Stage08Memory) => rollbackTargets(record).find(({ id }) => id === chosen) ?? null
  return begin(
    projectId,
    'rollback',
    record => {
      if (!rollbackTargets(record).length) return no('There’s no earlier passing deployment to roll back to.')
      // Somebody may have deployed since: the question was about another live version.
      const isAsShown = rollbackTarget(record)?.id === chosen || record.deployments[0]?.id === shown
      if (isAsShown && target(record)) return null
      store.emit(record)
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
    record => {
      if (record.working) return fail('busy', 'A deployment is running: wait for it to finish.')
      record.phaseRequest = target.data
      record.error = null
      const refused = refuse(record, 'phase')
      if (refused) store.emit(record)
      return refused ?? drive(record, 'phase')
    },
    true,
  )
}

export const cancel = async (projectId: string): Answer => {
  if (!store.driver.peek(projectId)) return no('No deployment is running.')
  return store.use(projectId, record => {
    const refused = refusedElsewhere(record)
    if (refused) return refused
    if (!record.working || !record.controller) return no('No deployment is running.')
    store.cancel(projectId)
    record.working = { ...record.working, activity: 'Canceling…' }
    store.emit(record)
    return store.reply(record)
  })
}
