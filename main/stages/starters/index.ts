// Begins stages without a click on their screens: the next one after an automatic gate, one that a later stage has sent
// its work back to, or one that an AI teammate works on.

import { AsyncLocalStorage } from 'node:async_hooks'
import { stageAfter } from '../../../common/iterations'
import { kindOf } from '../../../common/stage-kinds'
import { whoseTurn } from '../../../common/whose-turn'
import { type Failure, fail, type Result } from '../../core/result'
import { driverOf, reloadStage } from '../../pipeline'
import { patchRun } from '../../session'
import type { Project, Run, Stage } from '../../session/records'

type ProjectStages = Pick<Project, 'id' | 'stages'>

/** What begins a stage of this kind. Undefined: it can't begin without a person. */
const starterOf = (stage: Stage | null) => {
  const kind = stage && kindOf(stage)
  return kind ? driverOf(kind)?.begin : undefined
}

/** Whether the stage can begin without a person. */
export const hasStarter = (stage: Stage): boolean => starterOf(stage) !== undefined

/** Begins the stage, and doesn't wait for the end of its work. False: it couldn't begin, and whoever has to help is told. */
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
  /** What a person has to do first: "Your brand kit". Null: `error` says why the stage can't begin. */
  waits: string | null
  /** Why the stage couldn't begin. Null: it only waits for a person. */
  error: string | null
}

type HeldUpListener = (heldUp: HeldUp) => unknown

let heldUpListener: HeldUpListener = () => {}

/** Takes the one listener, which sends the notices. */
export function onHeldUp(listener: HeldUpListener): void {
  heldUpListener = listener
}

/** Tells that a stage couldn't begin by itself. Nobody has clicked on anything, so perhaps nobody looks at its screen. */
async function tellHeldUp(projectId: string, heldUpStage: Stage, failure: Failure | null): Promise<void> {
  const kind = kindOf(heldUpStage)
  if (!kind) return
  await reloadStage(kind, projectId)
  const view = driverOf(kind)?.peek(projectId)
  // Somebody may have begun the stage meanwhile, here or on another computer.
  if (view?.run?.status !== 'queued' || view.working || view.elsewhere) return
  const error = failure && failure.code !== 'open_stage' ? failure.message : null
  const { stage, run, waits } = view
  if (!waits && !error) return
  await noteWait(stage, run, waits ?? 'Your help')
  await heldUpListener({ projectId, stage, runId: run.id, waits, error })
}

/**
 * Notes on a queued run what it waits for. Otherwise the lists of other people would show it as one that is about to
 * begin. A note that is there already stays: two computers that are set up differently would overwrite each other's for
 * ever.
 */
export async function noteWait(stage: Stage, run: Run, waitsFor: string): Promise<void> {
  if (run.status !== 'queued' || run.waitsFor || whoseTurn({ ...stage, status: 'queued' }).who === 'person') {
    return
  }
  await patchRun(run.id, { waitsFor })
}

export const startNextStage = ({ id, stages }: ProjectStages, after: number): Promise<boolean> =>
  startStage({ id }, stageAfter(stages, after))

/** The stage that `from` has sent its work back to. With a run id, only that run counts. Null: it has sent nothing back. */
export const returnedTo = ({ stages }: Pick<Project, 'stages'>, from: Stage, runId?: string): Stage | null =>
  stages.find(
    ({ status, loopReturn }) =>
      status === 'queued' &&
      loopReturn?.from.stageNumber === from.number &&
      (!runId || loopReturn.from.runId === runId),
  ) ?? null

/** Begins all stages that wait because work was sent back to them. */
export async function startReturnedStages({ id, stages }: ProjectStages): Promise<void> {
  const waiting = stages.filter(({ status, loopReturn }) => status === 'queued' && loopReturn)
  for (const stage of waiting) await startStage({ id }, stage)
}

// ── In one run ───────────────────────────────────────────────────────────────────────────────────────────────────

interface WantedRun {
  /** Null: the run has been claimed, or given up. */
  runId: string | null
}

/** The run that a stage is to go on with, for all that is called from `takeUpRun`. */
const wantedRun = new AsyncLocalStorage<WantedRun>()

/**
 * Begins the stage in this run and in no other. When somebody has stopped the run by then, or works on it on another
 * computer, nothing happens and no failure is shown.
 */
export async function takeUpRun(projectId: string, stage: Stage, runId: string): Promise<Result<unknown>> {
  const kind = kindOf(stage)
  const driver = kind ? driverOf(kind) : undefined
  const { begin } = driver ?? {}
  if (!begin) return fail('open_stage', 'Open the stage to start it.')
  const wanted: WantedRun = { runId }
  const begun = await wantedRun.run(wanted, () => begin(projectId))
  // When no work has begun, a timer of the stage may begin some later. That is free to take any run.
  if (!driver?.peek(projectId)?.working) wanted.runId = null
  return begun
}

/** The run that the work has to claim. Null: any. It is answered once, for the first claim: later ones are free. */
export function runToTake(): string | null {
  const wanted = wantedRun.getStore()
  const runId = wanted?.runId ?? null
  if (wanted) wanted.runId = null
  return runId
}
