// Fixes what a validation has found: a few attempts in a row, each with a validation of its own. Then it is the user's turn.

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
import type { RunOutcome } from '../run/later'
import { store } from '../store'
import { openItems, type Results, scenarioProblem } from '../verdict/waivers'
import { attempt, note } from './attempt'
import { fixes, forgetGuidance, isOn } from './state'

/** Failures that come back this often are nobody's to fix here. */
const MOST_ALIKE = 2

/** What nobody has ignored. */
const openOf = (r: Stage09Memory): Results => openItems(waiversOf(r.project.id), r)

/** The last validation is over, and has left something to fix. */
export function canFix(r: Stage09Memory): boolean {
  const { scenarios, requirements } = openOf(r)
  return phaseOf(r) === 'review' && scenarios.length + requirements.length > 0
}

const LONGEST_PROBLEM = 80

/** The same for failures that have come back. One that only answers with another status isn't nearer to its end. */
function signatureOf({ scenarios, requirements }: Results): string {
  const problemOf = (scenario: Results['scenarios'][number]) =>
    scenarioProblem(scenario).replace(/\d+/g, '#').slice(0, LONGEST_PROBLEM)
  const failed = scenarios.map(each => `${each.key}:${problemOf(each)}`)
  return `${failed.join(';')}|${requirements.map(({ id }) => id).join(',')}`
}

/** A series of attempts, whether or not fixing by itself is on. */
export const startFixing = (r: Stage09Memory): Result<Stage09View> =>
  start(
    store,
    r,
    { ...workNow('Reading what failed…'), scenario: null },
    {
      run: job => fixAll(r, job),
      async failed({ message, stopped }) {
        const told = { title: 'Fixing automatically failed', detail: message, outcome: 'failed' } as const
        if (!stopped) note(r, { source: 'plovin', ...told })
      },
    },
    AUTOPILOT,
  )

async function fixAll(r: Stage09Memory, job: Job): Promise<void> {
  const state = fixes.of(r.project.id)
  const giveUp = (title: string, detail: string) =>
    note(r, { source: 'plovin', title, detail, outcome: 'gave_up' })
  await refuseReviewers()
  for (; canFix(r); job.signal.throwIfAborted()) {
    const open = openOf(r)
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
    if (!(await attempt(r, await driveOf(r, job), open))) return
  }
  if (state.attempts && phaseOf(r) === 'ready') {
    const title = `Passed after ${state.attempts} automatic ${state.attempts === 1 ? 'fix' : 'fixes'}`
    note(r, { source: 'plovin', title, detail: '', outcome: 'applied' })
  }
  fixes.reset(r.project.id)
  forgetGuidance(r.project.id)
}

/** The last validation's run is over, and what is done for it stands in its log all the same. */
async function driveOf(r: Stage09Memory, job: Job): Promise<Drive> {
  await mendRun(r, job)
  const run = newestRun(r) as Run
  const env = await stageEnv(r.project.id, r.stage.number)
  return {
    ...job,
    run,
    env,
    async check() {
      await store.refresh(r)
      job.signal.throwIfAborted()
      if (newestRun(r)?.id !== run.id || isStageDone(r.stage)) {
        throw new Error('Somebody else has gone on with the validation meanwhile.')
      }
    },
  }
}

// ── Around a validation ──────────────────────────────────────────────────────────────────────────────────────────

/** A user who validates takes over from the autopilot. */
export function validationBegins(r: Stage09Memory, by: 'user' | 'autopilot'): void {
  if (by === 'user') fixes.reset(r.project.id)
}

export function validationEnded(r: Stage09Memory, outcome: RunOutcome): void {
  if (outcome === 'validated') void fixByItself(r)
}

async function fixByItself(r: Stage09Memory): Promise<void> {
  const isWanted = () => isOn(r) && !isBusy(r) && !isFixing(r) && !elsewhereOf(r) && canFix(r)
  if (isWanted() && (await may('canDeploy')) && isWanted()) startFixing(r)
}

// ── What the user says ───────────────────────────────────────────────────────────────────────────────────────────

/** Ends what was begun to fix the product, and no validation that the user has started. */
export function stopFixing(r: Stage09Memory): void {
  const fixing = r.beside.get(AUTOPILOT)
  if (!fixing) return
  fixing.controller.abort(STOPPED)
  fixing.work = { ...fixing.work, activity: 'Stopping…' }
  if (r.begunBy === 'autopilot') r.controller?.abort(STOPPED)
}

export const setAutoFix = (projectId: string, on: unknown): Promise<Result<Stage09View>> =>
  store.use(projectId, r => {
    fixes.choose(projectId, on === true)
    if (on !== true) {
      stopFixing(r)
    } else if (!isFixing(r)) {
      fixes.reset(projectId)
      void fixByItself(r)
    }
    store.emit(r)
    return store.reply(r)
  })

export const stopAutoFix = (projectId: string): Promise<Result<Stage09View>> =>
  store.use(projectId, r => {
    stopFixing(r)
    store.emit(r)
    return store.reply(r)
  })
