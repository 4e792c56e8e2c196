// Begins other stages, whatever their kind: the next one after an automatic gate, one that work was sent back to, or
// one that an AI teammate is on.

import { AsyncLocalStorage } from 'node:async_hooks'
import { stageAfter } from '../../../common/iterations'
import { kindOf } from '../../../common/stage-kinds'
import { whoseTurn } from '../../../common/whose-turn'
import { type Failure, fail, type Result } from '../../core/result'
import { driverOf, reloadStage } from '../../pipeline'
import { patchRun } from '../../session'
import type { Project, Run, Stage } from '../../session/records'

type Staged = Pick<Project, 'id' | 'stages'>

const starterOf = (stage: Stage | null) => {
  const kind = stage && kindOf(stage)
  return kind ? driverOf(kind)?.begin : undefined
}

/** Whether the stage can begin without a person. */
export const hasStarter = (stage: Stage): boolean => starterOf(stage) !== undefined

/** Doesn't wait for the end of the stage's work. False: this kind of stage begins only when a person says so. */
export async function startStage(project: Pick<Project, 'id'>, stage: Stage | null): Promise<boolean> {
  const begun = await starterOf(stage)?.(project.id)
  if (begun?.ok) return true
  if (stage) await tellHeldUp(project.id, stage, begun?.error ?? null)
  return false
}

/** A stage whose turn has come by itself, and that can't begin without a person. */
export interface HeldUp {
  projectId: string
  stage: Stage
  /** The run that waits in the queue. */
  runId: string
  /** What a person has to do first: "Your brand kit". Null: `error` says why it can't begin. */
  waits: string | null
  error: string | null
}

let heldUp: (held: HeldUp) => unknown = () => {}

/** Takes the one listener, which belongs to an area that comes later. */
export function onHeldUp(listener: typeof heldUp): void {
  heldUp = listener
}

/** Nobody has asked for the stage, so nobody may be looking. */
async function tellHeldUp(projectId: string, asked: Stage, failure: Failure | null): Promise<void> {
  const kind = kindOf(asked)
  if (!kind) return
  await reloadStage(kind, projectId)
  const view = driverOf(kind)?.peek(projectId)
  // Somebody may have begun it meanwhile, here or elsewhere.
  if (view?.run?.status !== 'queued' || view.working || view.elsewhere) return
  const error = failure && failure.code !== 'open_stage' ? failure.message : null
  const { stage, run, waits } = view
  if (waits || error) await noteWait(stage, run, waits ?? 'Your help')
  if (waits || error) await heldUp({ projectId, stage, runId: run.id, waits, error })
}

/**
 * For everybody else's lists, which would take the run for one that is about to begin. The first word stays: two
 * computers that are set up differently would contradict each other for ever.
 */
export async function noteWait(stage: Stage, run: Run, waitsFor: string): Promise<void> {
  if (run.status !== 'queued' || run.waitsFor || whoseTurn({ ...stage, status: 'queued' }).who === 'person') {
    return
  }
  await patchRun(run.id, { waitsFor })
}

export const startNextStage = ({ id, stages }: Staged, after: number): Promise<boolean> =>
  startStage({ id }, stageAfter(stages, after))

/** The stage that a later one has sent its work back to; with an id, only when that run did. */
export const returnedTo = ({ stages }: Pick<Project, 'stages'>, from: Stage, runId?: string): Stage | null =>
  stages.find(
    ({ status, loopReturn }) =>
      status === 'queued' &&
      loopReturn?.from.stageNumber === from.number &&
      (!runId || loopReturn.from.runId === runId),
  ) ?? null

/** All that wait because work was sent back to them. */
export async function startReturnedStages({ id, stages }: Staged): Promise<void> {
  const waiting = stages.filter(({ status, loopReturn }) => status === 'queued' && loopReturn)
  for (const stage of waiting) await startStage({ id }, stage)
}

// ── In one run ───────────────────────────────────────────────────────────────────────────────────────────────────

interface Taking {
  runId: string | null
}

const taking = new AsyncLocalStorage<Taking>()

/**
 * Begins the stage in this run and in no other. When somebody has stopped the run by then, or works on it elsewhere, nothing
 * happens, and nobody hears of it.
 */
export async function takeUpRun(projectId: string, stage: Stage, runId: string): Promise<Result<unknown>> {
  const kind = kindOf(stage)
  const driver = kind ? driverOf(kind) : undefined
  const { begin } = driver ?? {}
  if (!begin) return fail('open_stage', 'Open the stage to start it.')
  const asked: Taking = { runId }
  const begun = await taking.run(asked, () => begin(projectId))
  // What a timer of the stage begins later is no part of this.
  if (!driver?.peek(projectId)?.working) asked.runId = null
  return begun
}

/** For the first claim of the work. Whatever follows on that is free. */
export function runToTake(): string | null {
  const asked = taking.getStore()
  const runId = asked?.runId ?? null
  if (asked) asked.runId = null
  return runId
}
