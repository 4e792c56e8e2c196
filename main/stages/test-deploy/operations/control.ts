// The user's operations on the test environment: set it up, deploy, resume, retry, roll back, cancel.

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
    { reload },
  )

/**
 * When testing is approved, the service makes a deployment. It waits until a computer that can deploy begins with it, and this
 * one does so if nothing speaks against it.
 */
async function beginWaiting(record: Stage08Memory): Promise<void> {
  const run = newestRun(record)
  const waits = store.waits(record)
  if (run && waits) await noteWait(record.stage, run, waits)

  // `autoTried`: it was decided already whether this deployment begins by itself.
  const mustWait = () => record.autoTried || refuse(record, 'start') !== null
  if (mustWait()) return
  // Who has several teams on Vercel has to choose one before anything can be deployed there.
  if (phaseOf(record) === 'waiting') await learnTeams(record)
  if (mustWait()) return
  record.autoTried = true
  const [newest] = record.deployments
  if (!newest || phaseOf(record) !== 'waiting' || runFailureOf(record)) return
  // Somebody else works on a run that isn't queued any more. After a long wait, a person has to start the deployment.
  if (newestRun(record)?.status !== 'queued' || isForgotten(newest)) return
  drive(record, 'start', 'auto')
}

/** Called when testing was approved and its result is on the base branch. */
export const autoStart = (projectId: string): Answer =>
  store.use(
    projectId,
    async record => {
      record.autoTried = false
      // A preview that hasn't begun isn't needed any more: the whole tested product is deployed now.
      if (!record.working) record.phaseRequest = null
      await beginWaiting(record)
      store.emit(record)
      return store.reply(record)
    },
    { reload: true },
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

/** `whyNot` refuses what this mode can't do now. `target` finds the deployment that a rollback brings back. */
const beginDeployment = (
  projectId: string,
  mode: DriveMode,
  whyNot: (record: Stage08Memory) => Result<never> | null,
  target?: (record: Stage08Memory) => Deployment | null,
) =>
  store.use(
    projectId,
    async record => {
      await Promise.all([afterRestoring(record), learnTeams(record)])
      return refuse(record, mode) ?? whyNot(record) ?? drive(record, mode, 'user', target?.(record))
    },
    { reload: true },
  )

export const start = (projectId: string): Answer => beginDeployment(projectId, 'start', () => null)

/** Goes on with the deployment that the user sees. If somebody else has deployed since, the user has to look at that first. */
function continueDeployment(
  projectId: string,
  mode: 'resume' | 'retry',
  whyNot: (record: Stage08Memory) => Result<never> | null,
): Answer {
  const shownId = store.driver.peek(projectId)?.deployment?.id
  return beginDeployment(projectId, mode, record => {
    const refused = whyNot(record)
    if (refused || !shownId || record.deployments[0]?.id === shownId) return refused
    store.emit(record)
    return fail('conflict', 'Somebody else has deployed since. Look at it, then go on.')
  })
}

export const resume = (projectId: string): Answer =>
  continueDeployment(projectId, 'resume', record =>
    phaseOf(record) === 'interrupted' ? null : no('There’s no interrupted deployment to resume.'),
  )

export const retry = (projectId: string): Answer =>
  continueDeployment(projectId, 'retry', record =>
    retryFrom(record) ? null : no('The latest deployment didn’t fail: there’s nothing to retry.'),
  )

/** `chosenId` names the deployment whose version the user wants back. */
export function rollback(projectId: string, chosenId: string): Answer {
  const shownId = store.driver.peek(projectId)?.deployment?.id
  const target = (record: Stage08Memory) => rollbackTargets(record).find(({ id }) => id === chosenId) ?? null
  return beginDeployment(
    projectId,
    'rollback',
    record => {
      if (!rollbackTargets(record).length) return no('There’s no earlier passing deployment to roll back to.')
      // If somebody has deployed since, another version is live than the one that the user wanted to replace.
      const isAsShown = rollbackTarget(record)?.id === chosenId || record.deployments[0]?.id === shownId
      if (isAsShown && target(record)) return null
      store.emit(record)
      return fail('conflict', 'The version to roll back to changed. Look at it, then roll back.')
    },
    target,
  )
}

/**
 * Deploys a preview of a merged phase, before the whole product is tested. Without a setup, the preview waits until there is
 * one.
 */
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
    { reload: true },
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
