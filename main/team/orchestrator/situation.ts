// Gathers what is known of an assignment and its stage, for the decision about the next step.

import { kindOf, traitsOf } from '../../../common/stage-kinds'
import { type Lack, type ToolsHere, whoCan } from '../../../common/who-can'
import { turnAt } from '../../../common/whose-turn'
import type { Result } from '../../core/result'
import { driverOf, viewStage } from '../../pipeline'
import { getRun, listIterations } from '../../session'
import type { Project, Run, Stage } from '../../session/records'
import { hasStarter } from '../../stages/starters'
import type { Assignment, Teammate } from '../records'
import { attemptsOf } from './begin'
import { nextStage, type Situation, stageBefore } from './next-step'

/** What is known of the team during one look at its work. When an assignment changes meanwhile, it is changed here as well. */
export interface Look {
  teammates: readonly Teammate[]
  assignments: Assignment[]
  memberId: string
  tools(): Promise<ToolsHere>
}

/** The service can't be asked now. The look is broken off, and begins anew the next time. */
export class Unanswered extends Error {}

/** The data of an answer. Throws `Unanswered` when there is none. */
export function answerOf<T>(result: Result<T>): T {
  if (!result.ok) throw new Unanswered(result.error.message)
  return result.data
}

/** Whether a teammate works on another assignment than `except`. */
export const isBusy = (assignments: readonly Assignment[], teammateId: string, except: string): boolean =>
  assignments.some(each => each.teammateId === teammateId && each.id !== except && each.status === 'working')

/** The stage's newest run. */
export const runOf = async ({ lastRunId }: Stage): Promise<Run | null> =>
  lastRunId ? answerOf(await getRun(lastRunId)) : null

/** Id of the member who has approved the stage. If its gate opened by itself, it is the one who started its run. */
const approverOf = async (stage: Stage): Promise<string | null> =>
  stage.gate.approvedBy ?? (await runOf(stage))?.triggeredBy ?? null

/**
 * When a stage's turn has come, and which member has let it come. That was the approval of the stage before, or the start of an iteration.
 */
export async function turnOf(
  project: Project,
  stage: Stage,
): Promise<{ cameAt: string | null; by: string | null }> {
  const stageBeforeIt = stageBefore(project, stage)
  if (stageBeforeIt) return { cameAt: stageBeforeIt.gate.approvedAt, by: await approverOf(stageBeforeIt) }
  // The first stage of a new project is begun by a person, so nobody is named for it.
  const iterations = project.iteration > 1 ? answerOf(await listIterations(project.id)) : []
  const iteration = iterations.find(({ number }) => number === project.iteration)
  return { cameAt: iteration?.startedAt ?? null, by: iteration?.startedBy ?? null }
}

export async function situationOf(
  look: Look,
  project: Project,
  stage: Stage,
  run: Run | null,
  assignment: Assignment,
): Promise<Situation> {
  const teammate = look.teammates.find(({ id }) => id === assignment.teammateId)
  const isOurs = assignment.memberId === look.memberId
  const isNext = nextStage(project)?.number === stage.number
  const asksForTools = stage.status === 'not_started' && isOurs && isNext
  return {
    assignment,
    stage,
    run,
    isNext,
    isOurs,
    isPaused: project.paused || (teammate?.paused ?? true),
    isBusy: isBusy(look.assignments, assignment.teammateId, assignment.id),
    hasStarter: hasStarter(stage),
    lack: asksForTools ? lackFor(stage, await look.tools()) : null,
    onThisComputer: await stateHere(project.id, stage, run, isOurs),
    wasTriedEnough: attemptsOf(assignment, run) >= MOST_ATTEMPTS,
  }
}

/** Why nobody on this computer can do the stage's work. Stages that can do without tools find that out themselves when they begin. */
const lackFor = (stage: Stage, here: ToolsHere): Lack | null =>
  traitsOf(kindOf(stage))?.worksWithoutTools ? null : (whoCan(stage, here).lacks[0] ?? null)

/** After so many attempts, a stage isn't asked to go on any more. One may fail just because somebody else has begun in that moment. */
const MOST_ATTEMPTS = 3

/**
 * How a stage stands on this computer. If a run goes on and nobody works on it, the stage is loaded, since only it knows what it waits for.
 */
async function stateHere(
  projectId: string,
  stage: Stage,
  run: Run | null,
  isOurs: boolean,
): Promise<Situation['onThisComputer']> {
  const kind = kindOf(stage)
  const shownView = kind && driverOf(kind)?.peek(projectId)
  if (!kind || !run || (!shownView && !isOurs)) return null
  // A stage that only people can begin isn't loaded for this: that alone might begin its work.
  const needsLoading = stage.status === 'running' && !run.drive && (shownView || hasStarter(stage))
  const view = needsLoading ? await viewStage(kind, projectId) : shownView
  return view?.run?.id === run.id ? { isWorking: view.working !== null, turn: turnAt(view) } : null
}
