// What the user has asked a stage for, carried out by an agent in a run of the stage. A step is kept on this computer from
// the moment that it is asked for until it is done. So whatever ends it in between, the application, the agent or the
// service, the user's words are still there, and one click goes on from where the run's log says that it was.

import type { Work } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import type { Result } from '../../core/result'
import type { Tree } from '../../git'
import { isStageDone, kindOf } from '../../pipeline'
import type { Run, RunLogChunk, Stage, StageKind } from '../../session/records'
import { claim, type Drive } from './drive'
import { dropStep, keepStep, readStep } from './kept-step'
import type { Step } from './record'
import { type Authored, elsewhereOf, newestRun, workNow } from './record'
import { CUT_OFF, closeFailedRun, interruptionOf, isOpen } from './runs'
import type { StageStore } from './store-types'
import { inCheckout } from './turn'
import { start } from './work'

/** What the steps of a stage do. */
export interface StepDriver<K extends StageKind, R extends Authored> {
  store: StageStore<K, R>
  /** Whether a step goes on in a run that is open already. */
  fits(record: R, step: Step): boolean
  /** In the checkout, on the stage's branch. It finds out from the record what is left to do. */
  work(record: R, drive: Drive, tree: Tree): Promise<void>
  /** True: the stage stands well as it is, and the stopped step needn't be done anymore. */
  stopped?(record: R, run: Run): Promise<boolean>
}

/** What an earlier step has left unsaid is said with it; who has asked for the same again, has asked once. */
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
  after: Math.max(0, ...record.runs.filter(run => !isOpen(run)).map(run => run.number)),
  error: null,
})

/** Begins the step, or goes on with it. What nobody has asked for begins in silence, or not at all. */
export function takeStep<K extends StageKind, R extends Authored>(
  driver: StepDriver<K, R>,
  record: R,
  step: Step,
  work: R['working'] & Work = workNow('Starting…'),
  isAsked = true,
): Result<StageViews[K]> {
  const { store } = driver
  let run: Run | null = null
  record.step = { ...step, error: null }
  keepStep(record)
  return start(store, record, work, {
    async run(job) {
      const drive = await claim(
        record,
        job,
        newest => newest.number === step.run || driver.fits(record, step),
        step.params,
      )
      run = drive.run
      change(record, { run: run.number })
      store.log(record, run, record.step?.lines ?? [])
      change(record, { lines: [] })
      await inCheckout(store, record, drive, tree => driver.work(record, drive, tree))
      dropStep(record)
    },
    async failed({ stopped, lost, ...failure }) {
      record.live = []
      // The computer that has the run now finds in its log what is left to do.
      if (lost || !(run || isAsked)) return dropStep(record)
      if (stopped && run && (await driver.stopped?.(record, run).catch(() => false))) return dropStep(record)
      record.error = failure
      change(record, { error: failure })
      if (run) await closeFailedRun(store, record, run, { ...failure, code: kindOf(failure.code) })
    },
  })
}

// ── On this computer ─────────────────────────────────────────────────────────────────────────────────────────────

function change(record: Authored, part: Partial<Step>): void {
  if (!record.step) return
  Object.assign(record.step, part)
  keepStep(record)
}

/** Once the log is read: finds the step that had failed or was cut off when the application ended. */
export function resume(record: Authored): void {
  const kept = readStep(record)
  if (!kept) return
  const isOld = kept.iteration !== record.project.iteration || record.runs.some(run => isOver(run, kept))
  if (isOld || isSettled(record.stage) || isTaken(newestRun(record), kept)) {
    dropStep(record)
    return
  }
  // The application may have ended right after they went into the log.
  record.step = { ...kept, lines: kept.lines.filter(({ ts }) => !record.foldedStamps.has(ts)) }
  if (elsewhereOf(record)) return
  record.error = kept.error ?? interruptionOf(record.runs) ?? CUT_OFF
}

/** The step was done in the end, or somebody has got further meanwhile. */
const isOver = ({ number, status }: Run, step: Step) =>
  number > step.after && (status === 'needs_review' || status === 'done')

/** Somebody has taken the run over, or begun the next one: what this computer leaves behind goes on as its own. */
const isTaken = (newest: Run | null, { run }: Step) =>
  run !== null && newest?.status === 'running' && newest.number >= run && newest.drive === null

/** Approved without it. Only an approval that has to be given anew leaves something to do. */
const isSettled = (stage: Stage) => isStageDone(stage) && !stage.stale && !stage.carried
