// Fixes what a validation has found. There are a few attempts in a row, each followed by another validation. After them, it is
// the user's turn.

import type { Result } from '../../../core/result'
import { isStageDone } from '../../../pipeline'
import { may, stageEnv } from '../../../session'
import type { Run } from '../../../session/records'
import { AUTO_MAX } from '../../common/auto-fix'
import type { Drive } from '../../common/drive'
import { mendRun } from '../../common/mending'
import { elsewhereOf, isBusy, newestRun, workNow } from '../../common/record'
import { refuseReviewers } from '../../common/reviewers'
import { type Job, STOPPED, start } from '../../common/work'
import { AUTOPILOT, isFixing, type Stage09Memory } from '../memory'
import { phaseOf } from '../record/phase'
import { waiversOf } from '../record/waivers-file'
import type { Stage09View } from '../records'
import type { RunOutcome } from '../run/hooks'
import { store } from '../store'
import { openItems, type Results, scenarioProblem } from '../verdict/waivers'
import { noteFix, tryToFix } from './attempt'
import { autoFixes, forgetGuidance, isAutoFixOn } from './state'

/** When the same failures have come this often, the agent's changes don't help, and the user has to look at them. */
const MOST_ALIKE = 2

/** The failures that the reviewer doesn't ignore. */
const openOf = (record: Stage09Memory): Results => openItems(waiversOf(record.project.id), record)

/** Whether the last validation is over and has found something to fix. */
export function canFix(record: Stage09Memory): boolean {
  const { scenarios, requirements } = openOf(record)
  return phaseOf(record) === 'review' && scenarios.length + requirements.length > 0
}

const LONGEST_PROBLEM = 80

/**
 * Equal when the same failures have come back. Numbers don't count: a page that answers 502 after a 500 isn't nearer to being
 * fixed.
 */
function signatureOf({ scenarios, requirements }: Results): string {
  const problemOf = (scenario: Results['scenarios'][number]) =>
    scenarioProblem(scenario).replace(/\d+/g, '#').slice(0, LONGEST_PROBLEM)
  const failed = scenarios.map(each => `${each.key}:${problemOf(each)}`)
  return `${failed.join(';')}|${requirements.map(({ id }) => id).join(',')}`
}

/** Begins a series of attempts. The user can ask for that even if automatic fixes are off. */
export const startFixing = (record: Stage09Memory): Result<Stage09View> =>
  start(
    store,
    record,
    { ...workNow('Reading what failed…'), scenario: null },
    {
      run: job => fixUntilPassed(record, job),
      async failed({ message, stopped }) {
        if (stopped) return
        const title = 'Fixing automatically failed'
        noteFix(record, { source: 'plovin', title, detail: message, outcome: 'failed' })
      },
    },
    AUTOPILOT,
  )

async function fixUntilPassed(record: Stage09Memory, job: Job): Promise<void> {
  const state = autoFixes.stateOf(record.project.id)
  const giveUp = (title: string, detail: string) =>
    noteFix(record, { source: 'plovin', title, detail, outcome: 'gave_up' })

  await refuseReviewers()
  for (; canFix(record); job.signal.throwIfAborted()) {
    const open = openOf(record)
    const signature = signatureOf(open)
    if (state.signatures.filter(each => each === signature).length >= MOST_ALIKE) {
      const detail = 'The agent’s change didn’t make the validation pass: stopped so it doesn’t loop.'
      return giveUp('The same failure came back', detail)
    }
    if (state.attempts >= AUTO_MAX) {
      const detail = 'Fix the remaining failures in the app, deploy to test, then re-run.'
      return giveUp(`Stopped after ${AUTO_MAX} automatic attempts`, detail)
    }

    state.attempts++
    state.signatures.push(signature)
    job.say('Reading what failed…')
    // It answers false when no other validation has followed, and has noted why.
    if (!(await tryToFix(record, await driveOf(record, job), open))) return
  }

  if (state.attempts && phaseOf(record) === 'ready') {
    const title = `Passed after ${state.attempts} automatic ${state.attempts === 1 ? 'fix' : 'fixes'}`
    noteFix(record, { source: 'plovin', title, detail: '', outcome: 'applied' })
  }
  autoFixes.reset(record.project.id)
  forgetGuidance(record.project.id)
}

/** Claims the last validation's run, although it is over: the agent's work is written into its log. */
async function driveOf(record: Stage09Memory, job: Job): Promise<Drive> {
  await mendRun(record, job)
  const run = newestRun(record) as Run
  const env = await stageEnv(record.project.id, record.stage.number)
  return {
    ...job,
    run,
    env,
    async check() {
      await store.refresh(record)
      job.signal.throwIfAborted()
      if (newestRun(record)?.id !== run.id || isStageDone(record.stage)) {
        throw new Error('Somebody else has gone on with the validation meanwhile.')
      }
    },
  }
}

// ── Around a validation ──────────────────────────────────────────────────────────────────────────────────────────

/** A user who validates takes over from the autopilot. */
export function validationBegins(record: Stage09Memory, by: 'user' | 'autopilot'): void {
  if (by === 'user') autoFixes.reset(record.project.id)
}

export function validationEnded(record: Stage09Memory, outcome: RunOutcome): void {
  if (outcome === 'validated') void startFixingUnasked(record)
}

/** Starts fixing if the user has switched that on, and nothing speaks against it. */
async function startFixingUnasked(record: Stage09Memory): Promise<void> {
  const isWanted = () =>
    isAutoFixOn(record) && !isBusy(record) && !isFixing(record) && !elsewhereOf(record) && canFix(record)
  if (isWanted() && (await may('canDeploy')) && isWanted()) startFixing(record)
}

// ── What the user says ───────────────────────────────────────────────────────────────────────────────────────────

/** Stops the fixing, with the validation that it may have started. One that the user has started goes on. */
export function stopFixing(record: Stage09Memory): void {
  const fixing = record.sideWork.get(AUTOPILOT)
  if (!fixing) return
  fixing.controller.abort(STOPPED)
  fixing.work = { ...fixing.work, activity: 'Stopping…' }
  if (record.begunBy === 'autopilot') record.controller?.abort(STOPPED)
}

export const setAutoFix = (projectId: string, enabled: unknown): Promise<Result<Stage09View>> =>
  store.use(projectId, record => {
    autoFixes.choose(projectId, enabled === true)
    if (enabled !== true) {
      stopFixing(record)
    } else if (!isFixing(record)) {
      autoFixes.reset(projectId)
      void startFixingUnasked(record)
    }
    store.emit(record)
    return store.reply(record)
  })

export const stopAutoFix = (projectId: string): Promise<Result<Stage09View>> =>
  store.use(projectId, record => {
    stopFixing(record)
    store.emit(record)
    return store.reply(record)
  })
