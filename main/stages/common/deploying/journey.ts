// A journey is a deployment on its way, to the test environment or to production. Here its steps are changed, and told
// to the screen, to the run's log and to the service.

import { keepConnected } from '../../../connectors'
import type { Env } from '../../../core/platform'
import { getShellEnv, shortened } from '../../../core/process'
import type { WayOn } from '../../../core/result'
import type { DeployStep, DeployStepKey, LineLevel, StepLine } from '../../../deploy/records'
import { type StepCode, StepError } from '../../../deploy/steps/errors'
import type { StepContext } from '../../../deploy/steps/records'
import { CODE_STEPS, STEP_META } from '../../../deploy/steps/table'
import { type Fact, path } from '../../../session'
import type { Run } from '../../../session/records'
import { clock, visibleText } from '../text'
import type { Job } from '../work'
import { stageRoute } from './deployments'
import type { DeployingRecord } from './record'

/** So many lines of each step are given to a support session. */
const SUPPORT_LINES = 200

export const endsOfLogs = ({ lines }: Pick<DeployingRecord, 'lines'>): Record<string, StepLine[]> =>
  Object.fromEntries([...lines].map(([key, stepLines]) => [key, stepLines.slice(-SUPPORT_LINES)]))

/** What a deployment needs of its stage's store. */
interface JourneyStore {
  emit(record: DeployingRecord, withinMs?: number): void
  post(record: DeployingRecord, fact: Fact): void
}

/** The run whose log tells of the deployment. `Event` is what the stage writes there. */
export interface DeployingRun<Event> extends Job {
  run: Run
  /** The environment that the stage's programs run in. */
  env: Env
  /**
   * The run is another stage's, or tells of an earlier deployment. The work hasn't claimed it (see signs.ts), and
   * leaves its status as it is.
   */
  isBorrowed: boolean
  /** Throws when the run was canceled or taken over. */
  check(): Promise<void>
  /** The time, in milliseconds, at which the service last confirmed that the run is this computer's. */
  heardAt?(): number
  /**
   * For a borrowed run: whether somebody has gone on with the same deployment on another computer, perhaps while this
   * one slept. Then nothing of it may be undone here.
   */
  isTaken?(): Promise<boolean>
  /** Writes an event into the run's log. */
  tell(event: Event): void
  /** To be called once there is a deployment. From then on, others see which computer works on it. */
  begins(deploymentId: string): void
}

export interface Journey {
  record: DeployingRecord
  store: JourneyStore
  run: Pick<
    DeployingRun<never>,
    'signal' | 'say' | 'run' | 'isBorrowed' | 'check' | 'heardAt' | 'isTaken' | 'lose'
  >
  context: StepContext
  /** Takes the values of the setup's variables out of a text. */
  mask(text: string): string
}

/**
 * Logs in to the host once for all commands of the deployment. That begins at once, while the run is still being
 * claimed.
 */
export async function stayConnected(
  record: Pick<DeployingRecord, 'stage' | 'host'>,
  job: Pick<Job, 'atEnd'>,
): Promise<void> {
  if (!record.host || stageRoute(record) !== 'docker') return
  const connected = keepConnected(record.host, await getShellEnv()).catch(() => null)
  job.atEnd(async () => (await connected)?.())
}

// ── Steps ────────────────────────────────────────────────────────────────────────────────────────────────────────

/** What went wrong with a step. */
export interface Problem {
  message: string
  /** What may have caused it, in sentences. */
  causes: readonly string[]
  /** The tool that has failed. Null: none has. */
  toolId: string | null
  /** The tool didn't answer. */
  unreachable: boolean
  /** What the step has begun may go on all the same, as the run of a workflow. */
  goesOn?: boolean
  latencyMs?: number
  /** The button that leads to where the user can mend it. */
  way?: WayOn
  /** By this the failure is known where something follows from it, as an automatic fix. */
  code?: StepCode
  /** The HTTP status, when the product's address has answered with one. */
  status?: number | null
}

/** Makes a problem of an error. `key` is the step in which it came up. Null: it came up outside of all steps. */
export function problemOf(error: unknown, key: DeployStepKey | null): Problem {
  const { causes = [], failure = {} } = error instanceof StepError ? error : {}
  const {
    // An error that names no tool is put down to the step's own, unless such steps usually fail by the product's code.
    toolId = key && !CODE_STEPS.has(key) ? STEP_META[key].toolId : null,
    unreachable = false,
    goesOn,
    latencyMs,
    way,
    code,
    status,
  } = failure
  const message = (error instanceof Error && error.message) || 'Unexpected error.'
  return { message, causes, toolId, unreachable, goesOn, latencyMs, way, code, status }
}

/** Changes a step in the record. */
export function putStep(
  record: Pick<DeployingRecord, 'deployments'>,
  deploymentId: string,
  key: DeployStepKey,
  change: Partial<DeployStep>,
): void {
  record.deployments = record.deployments.map(deployment =>
    deployment.id === deploymentId
      ? {
          ...deployment,
          steps: deployment.steps.map(step => (step.key === key ? { ...step, ...change } : step)),
        }
      : deployment,
  )
}

export const stepsOf = ({ record, context }: Pick<Journey, 'record' | 'context'>): DeployStep[] =>
  record.deployments.find(({ id }) => id === context.deployment.id)?.steps ?? []

/** Gives a step a new status: in the record at once, and in the service as soon as that can be reached. */
export function setStep(
  { record, store, context, mask }: Journey,
  key: DeployStepKey,
  status: DeployStep['status'],
  problem?: Pick<Problem, 'message' | 'causes'>,
): void {
  const { id } = context.deployment
  const now = new Date().toISOString()
  const error = problem ? mask(problem.message) : null
  const likelyCauses = problem?.causes.map(mask) ?? []
  const times = status === 'running' ? { startedAt: now, finishedAt: null } : { finishedAt: now }
  putStep(record, id, key, { status, ...times, error, likelyCauses })
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${id}/steps/${key}`,
    body: { status, error, likelyCauses },
  })
}

/** Shows what is done while no step runs. */
export function showActivity({ record, store }: Pick<Journey, 'record' | 'store'>, activity: string): void {
  if (record.working) record.working = { ...record.working, activity, step: null }
  store.emit(record)
}

/** Marks the step that has failed, and skips those behind it. Answers the failed step. Null: all steps were over. */
export function endSteps(journey: Journey, problem: Problem): DeployStepKey | null {
  const steps = stepsOf(journey)
  const failed =
    steps.find(({ status }) => status === 'running') ?? steps.find(({ status }) => status === 'pending')
  if (failed) setStep(journey, failed.key, 'failed', problem)
  for (const { key, status } of steps.slice(failed ? steps.indexOf(failed) + 1 : steps.length)) {
    if (status === 'pending' || status === 'running') setStep(journey, key, 'skipped')
  }
  return failed?.key ?? null
}

// ── The steps' lines ─────────────────────────────────────────────────────────────────────────────────────────────

/** How often new lines are written into the run's log. */
const FLUSH_MS = 2500
/** So many lines of each step are kept in memory. */
export const KEPT_LINES = 600
/** In characters. Products may print whole pages in one line, and the screen is sent all lines with every change. */
const LONGEST_LINE = 2000

/** Does the work of a step. Its lines are shown at once, and written into the run's log every few seconds. */
export async function withStepLog<T>(
  { record, store, run, mask }: Pick<Journey, 'record' | 'store' | 'run' | 'mask'>,
  key: DeployStepKey,
  write: (lines: readonly StepLine[]) => void,
  work: (add: StepContext['add']) => Promise<T>,
): Promise<T> {
  let unwritten: StepLine[] = []
  record.lines.set(key, [])
  const add = (text: string, level: LineLevel = 'info') => {
    const line = { t: clock(), level, text: shortened(visibleText(mask(text)), LONGEST_LINE) }
    unwritten.push(line)
    record.lines.set(key, [...(record.lines.get(key) ?? []), line].slice(-KEPT_LINES))
    store.emit(record)
  }
  const flush = () => {
    write(unwritten)
    unwritten = []
  }

  const timer = setInterval(flush, FLUSH_MS).unref()
  try {
    return await work(add)
  } catch (error) {
    if (run.signal.aborted) add('Canceled.', 'warn')
    else add(problemOf(error, key).message, 'error')
    throw error
  } finally {
    clearInterval(timer)
    flush()
  }
}
