// What the user has asked a stage for, carried out by an agent in a run of the stage. A step is kept on this computer from
// the moment that it is asked for until it is done. So whatever ends it in between, the application, the agent or the
// service, the user's words are still there, and one click goes on from where the run's log says that it was.

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Env } from '../../core/platform'
import { exact, withoutSecrets } from '../../core/process'
import { replaceFile } from '../../core/replace-file'
import type { Result } from '../../core/result'
import { shell } from '../../core/shell'
import { activeUser, stageEnv } from '../../session'
import type { Run, RunLogChunk } from '../../session/records'
import { enter } from './enter'
import { type Fold, log, replay } from './log'
import { CUT_OFF, claim, close, interruptionOf, isOpen } from './runs'
import { type Authored, newestRun, type Work, workNow } from './stage-record'
import type { StageStore } from './store'
import { type Job, start } from './work'

export interface Step {
  /** Of the run, when a new one is started for it. */
  params: Record<string, unknown>
  /** For the run's log, which doesn't have them yet. */
  lines: RunLogChunk[]
  /** The number of the run that it works in. */
  run: number | null
  /** The newest run that was over when it was asked for. */
  after: number
  /** Why it stands still. */
  error: string | null
}

/** What the steps of a stage do. */
export interface StepDriver<R extends Authored, V> {
  store: StageStore<R, V>
  fold: Fold<R>
  /** Begins the message when the log can't be written: "Couldn’t save the conversation" */
  unsaved: string
  /** Whether a step goes on in a run that is open already. */
  fits(r: R, step: Step): boolean
  /** In the checkout, on the stage's branch. It finds out from the record what is left to do. */
  work(r: R, run: Run, job: Job, env: Env): Promise<void>
  /** True: the stage stands well as it is, and the stopped step needn't be done anymore. */
  stopped?(r: R, run: Run): Promise<boolean>
}

/** What an earlier step has left unsaid is said with it. */
export const newStep = (r: Authored, lines: RunLogChunk[], params: Record<string, unknown> = {}): Step => ({
  params,
  lines: [...(r.step?.lines ?? []), ...lines],
  run: null,
  after: Math.max(0, ...r.runs.filter(run => !isOpen(run)).map(run => run.number)),
  error: null,
})

/** Begins the step, or goes on with it. */
export function takeStep<R extends Authored, V>(
  driver: StepDriver<R, V>,
  r: R,
  step: Step,
  work: R['working'] & Work = workNow('Starting…'),
): Result<V> {
  const { store, fold } = driver
  let run: Run | null = null
  r.step = { ...step, error: null }
  keep(r)
  return start(store, r, work, {
    async run(job) {
      const env = await stageEnv(r.project.id, r.stage.number)
      job.signal.throwIfAborted()
      run = await claim(r, newest => newest.number === step.run || driver.fits(r, step), step.params)
      change(r, { run: run.number })
      await enter(store, r, run, job, env, fold)
      await tell(driver, r, run, [])
      await driver.work(r, run, job, env)
      drop(r)
    },
    async failed({ message, stopped }) {
      r.live = []
      if (stopped && run && (await driver.stopped?.(r, run).catch(() => false))) return drop(r)
      r.error = message
      change(r, { error: message })
      if (run) await close(r, run, message)
    },
  })
}

/** Writes lines into the run's log. While that fails, they wait here. */
export async function tell<R extends Authored, V>(
  { fold, unsaved }: Pick<StepDriver<R, V>, 'fold' | 'unsaved'>,
  r: R,
  run: Run,
  lines: readonly RunLogChunk[],
): Promise<void> {
  const waiting = [...(r.step?.lines ?? []), ...lines]
  if (!waiting.length) return
  change(r, { lines: waiting })
  try {
    await log(r, run, waiting, fold)
  } catch (error) {
    throw new Error(`${unsaved}: ${(error as Error).message}`)
  }
  change(r, { lines: [] })
}

// ── On this computer ─────────────────────────────────────────────────────────────────────────────────────────────

interface Kept extends Step {
  user: string | null
  iteration: number
}

const fileOf = ({ project, stage }: Authored) =>
  join(shell().app.path('userData'), 'steps', `${encodeURIComponent(project.id)}-${stage.number}.json`)

function change(r: Authored, part: Partial<Step>): void {
  if (!r.step) return
  Object.assign(r.step, part)
  keep(r)
}

function keep(r: Authored): void {
  // The lines were redacted when they were made, and must compare with those in the run's log.
  const lines = r.step?.lines.map(line => ({ ...line, text: exact(line.text) }))
  const kept = { ...r.step, lines, user: activeUser(), iteration: r.project.iteration }
  try {
    mkdirSync(dirname(fileOf(r)), { recursive: true })
    replaceFile(fileOf(r), JSON.stringify(kept, withoutSecrets), 0o600)
  } catch (error) {
    console.error('[plovin] A step can’t be kept:', error)
  }
}

function drop(r: Authored): void {
  r.step = null
  rmSync(fileOf(r), { force: true })
}

/** Reads the log, and finds the step that had failed or was cut off when the application ended. */
export async function resume<R extends Authored, V>(
  store: StageStore<R, V>,
  r: R,
  fold: Fold<R>,
): Promise<Result<unknown>> {
  const read = await replay(r, fold)
  const kept = readKept(fileOf(r))
  if (!read.ok || !kept || kept.user !== activeUser()) return read
  if (kept.iteration !== r.project.iteration || r.runs.some(run => isOver(run, kept))) drop(r)
  else {
    // The application may have ended before it heard that they were written.
    const areWritten = kept.lines.every(({ text }, index) => text === read.data.at(index - kept.lines.length))
    r.step = areWritten ? { ...kept, lines: [] } : kept
    r.error = kept.error ?? interruptionOf(r.runs) ?? CUT_OFF
    await closeLeft(store, r, r.error)
  }
  return read
}

function readKept(file: string): Kept | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return null
  }
}

/** The step was done in the end, or somebody has got further meanwhile. */
const isOver = ({ number, status }: Run, step: Step) =>
  number > step.after && (status === 'needs_review' || status === 'done')

/** Nobody works in a run of a step that has failed. It stays open when the service couldn't be told. */
export function isLeftOpen(r: Authored): boolean {
  const newest = newestRun(r)
  return r.step !== null && newest !== null && newest.number === r.step.run && isOpen(newest)
}

async function closeLeft<R extends Authored, V>(store: StageStore<R, V>, r: R, error: string): Promise<void> {
  const newest = newestRun(r)
  if (!newest || !isLeftOpen(r)) return
  await close(r, newest, error)
  await store.refresh(r)
}
