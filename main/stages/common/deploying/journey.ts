// A deployment on its way, whichever stage deploys: its steps are told to the screen, the run's log and the service.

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

/** So many of each step, for a support session. */
const SUPPORT_LINES = 200

export const endsOfLogs = ({ lines }: Pick<DeployingRecord, 'lines'>): Record<string, StepLine[]> =>
  Object.fromEntries([...lines].map(([key, said]) => [key, said.slice(-SUPPORT_LINES)]))

/** What a deployment asks of its stage's store. */
interface Teller {
  emit(record: DeployingRecord, withinMs?: number): void
  post(record: DeployingRecord, fact: Fact): void
}

/** The run that a deployment is told in. `Event` is what its stage writes there. */
export interface DeployingRun<Event> extends Job {
  run: Run
  /** The environment that the stage's programs run in. */
  env: Env
  /** The run isn't the stage's own, or tells of an earlier deployment, and stays as it is. */
  isBorrowed: boolean
  /** Ends the work when the run was canceled or taken over. */
  check(): Promise<void>
  /** When the service has last said that the run is this computer's. */
  heardAt?(): number
  /**
   * For a borrowed run: somebody has gone on with the same deployment elsewhere, while this computer slept, say. Nothing of it is to be
   * undone here.
   */
  isTaken?(): Promise<boolean>
  tell(event: Event): void
  /** To be called once it is known what is deployed: from then on others see who is at it. */
  begins(deploymentId: string): void
}

export interface Journey {
  record: DeployingRecord
  store: Teller
  run: Pick<
    DeployingRun<never>,
    'signal' | 'say' | 'run' | 'isBorrowed' | 'check' | 'heardAt' | 'isTaken' | 'lose'
  >
  context: StepContext
  /** Takes the values of the setup's variables out of a text. */
  mask(text: string): string
}

/** All its commands to the host go through one login, which doesn't wait until the run is ours. */
export async function stayConnected(
  record: Pick<DeployingRecord, 'stage' | 'host'>,
  job: Pick<Job, 'atEnd'>,
): Promise<void> {
  if (!record.host || stageRoute(record) !== 'docker') return
  const connected = keepConnected(record.host, await getShellEnv()).catch(() => null)
  job.atEnd(async () => (await connected)?.())
}

// ── Steps ────────────────────────────────────────────────────────────────────────────────────────────────────────

export interface Problem {
  message: string
  causes: readonly string[]
  /** The tool to blame; null: none is. */
  toolId: string | null
  unreachable: boolean
  /** What the step has begun may go on all the same. */
  goesOn?: boolean
  latencyMs?: number
  way?: WayOn
  code?: StepCode
  status?: number | null
}

/** What went wrong with a step, or outside of all of them. */
export function problemOf(error: unknown, key: DeployStepKey | null): Problem {
  const { causes = [], failure = {} } = error instanceof StepError ? error : {}
  const {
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

/** Here at once, and in the service as soon as it can be reached. */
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

/** What goes on beside the steps. */
export function say({ record, store }: Pick<Journey, 'record' | 'store'>, activity: string): void {
  if (record.working) record.working = { ...record.working, activity, step: null }
  store.emit(record)
}

/** Ends the step that failed, which is answered, and those behind it that nobody will do. */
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

// ── Their words ──────────────────────────────────────────────────────────────────────────────────────────────────

const WRITTEN_MS = 2500
/** So many of a step's log are kept in memory. */
export const KEPT_LINES = 600
/** Products print whole pages in one line; each is sent to the screen with every change. */
const LONGEST_LINE = 2000

/** Shows what a step says, and why it fails, and has it written every few seconds. */
export async function withStepLog<T>(
  { record, store, run, mask }: Pick<Journey, 'record' | 'store' | 'run' | 'mask'>,
  key: DeployStepKey,
  write: (lines: readonly StepLine[]) => void,
  work: (add: StepContext['add']) => Promise<T>,
): Promise<T> {
  let waiting: StepLine[] = []
  record.lines.set(key, [])
  const add = (text: string, level: LineLevel = 'info') => {
    const line = { t: clock(), level, text: shortened(visibleText(mask(text)), LONGEST_LINE) }
    waiting.push(line)
    record.lines.set(key, [...(record.lines.get(key) ?? []), line].slice(-KEPT_LINES))
    store.emit(record)
  }
  const flush = () => {
    write(waiting)
    waiting = []
  }
  const timer = setInterval(flush, WRITTEN_MS).unref()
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
