// A step is something that the user has asked a stage for, as "write the SPEC anew". An agent does it in a run of the
// stage. The step is kept on disk until it is done. So whatever fails in between, the application, the agent or the
// service, the user's words are still there, and one click goes on where the run's log ends.

import type { Work } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import type { Result } from '../../core/result'
import type { Tree } from '../../git'
import { failureKindOf, isStageDone } from '../../pipeline'
import type { Run, RunLogChunk, Stage, StageKind } from '../../session/records'
import { claim, type Drive } from './drive'
import { dropStep, keepStep, readStep } from './kept-step'
import type { Step } from './record'
import { type Authored, elsewhereOf, newestRun, workNow } from './record'
import { CUT_OFF, closeFailedRun, interruptionOf, isOpen } from './runs'
import type { StageStore } from './store-types'
import { inCheckout } from './turn'
import { start } from './work'

/** What a stage tells about its steps. */
export interface StepDriver<K extends StageKind, R extends Authored> {
  store: StageStore<K, R>
  /** Whether the step may be done in the run that is open already. Otherwise it gets a run of its own. */
  fits(record: R, step: Step): boolean
  /**
   * Does the step, in the checkout and on the stage's branch. The record says what is left to do: the step may have
   * been cut off before.
   */
  work(record: R, drive: Drive, tree: Tree): Promise<void>
  /**
   * Called when the user has stopped the step. True: the stage has a result to review all the same, and the step counts
   * as done.
   */
  stopped?(record: R, run: Run): Promise<boolean>
}

/**
 * A step with what the user has just said. An earlier step that failed may have left words that no agent has heard:
 * they are said with it. Words that the user has repeated are said once.
 */
export const newStep = (
  record: Authored,
  lines: RunLogChunk[],
  params: Record<string, unknown> = {},
): Step => ({
  params,
  lines: [
    ...(record.step?.lines ?? []).filter(({ text }) => !lines.some(line => line.text === text)),
    ...lines,
  ],
  run: null,
  // Only a run that comes after these can have done the step.
  after: Math.max(0, ...record.runs.filter(run => !isOpen(run)).map(run => run.number)),
  error: null,
})

/**
 * Begins the step, or goes on with it. When nobody has asked for it (`isAsked: false`), a step that can't even begin is
 * dropped without a word.
 */
export function takeStep<K extends StageKind, R extends Authored>(
  driver: StepDriver<K, R>,
  record: R,
  step: Step,
  work: R['working'] & Work = workNow('Starting…'),
  { isAsked = true } = {},
): Result<StageViews[K]> {
  const { store } = driver
  let run: Run | null = null
  record.step = { ...step, error: null }
  keepStep(record)
  return start(store, record, work, {
    async run(job) {
      const canGoOnIn = (newest: Run) => newest.number === step.run || driver.fits(record, step)
      const drive = await claim(record, job, canGoOnIn, step.params)
      run = drive.run
      changeStep(record, { run: run.number })
      store.log(record, run, record.step?.lines ?? [])
      changeStep(record, { lines: [] })
      await inCheckout(store, record, drive, tree => driver.work(record, drive, tree))
      dropStep(record)
    },
    async failed({ stopped, lost, ...failure }) {
      record.live = []
      // When another computer has the run now, it finds in the run's log what is left to do.
      if (lost || !(run || isAsked)) return dropStep(record)
      if (stopped && run && (await driver.stopped?.(record, run).catch(() => false))) return dropStep(record)
      record.error = failure
      changeStep(record, { error: failure })
      if (run) await closeFailedRun(store, record, run, { ...failure, code: failureKindOf(failure.code) })
    },
  })
}

// ── On this computer ─────────────────────────────────────────────────────────────────────────────────────────────

function changeStep(record: Authored, part: Partial<Step>): void {
  if (!record.step) return
  Object.assign(record.step, part)
  keepStep(record)
}

/** Finds the step that had failed or was cut off when the application ended. To be called once the log has been read. */
export function resumeStep(record: Authored): void {
  const step = readStep(record)
  if (!step) return
  const isOld =
    step.iteration !== record.project.iteration || record.runs.some(run => hasEndedSince(step, run))
  if (isOld || isApproved(record.stage) || hasMovedOn(step, newestRun(record))) {
    dropStep(record)
    return
  }
  // The application may have ended between writing the lines into the log and noting that here.
  const unwrittenLines = step.lines.filter(({ ts }) => !record.foldedStamps.has(ts))
  record.step = { ...step, lines: unwrittenLines }
  if (elsewhereOf(record)) return
  record.error = step.error ?? interruptionOf(record.runs) ?? CUT_OFF
}

/** A run that came after the step was asked for has a result: the step was done in the end, or somebody has got further. */
const hasEndedSince = (step: Step, { number, status }: Run): boolean =>
  number > step.after && (status === 'needs_review' || status === 'done')

/**
 * Another computer has taken the step's run over, or has begun the next one, and nobody works on it at the moment. Its
 * log tells what is left to do.
 */
const hasMovedOn = ({ run }: Step, newest: Run | null): boolean =>
  run !== null && newest?.status === 'running' && newest.number >= run && newest.drive === null

/** Approved without the step. When the approval has to be given anew, there is something left to do. */
const isApproved = (stage: Stage): boolean => isStageDone(stage) && !stage.stale && !stage.carried
