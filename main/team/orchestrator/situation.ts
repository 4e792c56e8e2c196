// What is known of an assignment and its stage, gathered for the rule.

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

/** What is known during one look. Whatever is changed meanwhile is changed here too. */
export interface Look {
  teammates: readonly Teammate[]
  assignments: Assignment[]
  memberId: string
  tools(): Promise<ToolsHere>
}

export class Unanswered extends Error {}

/** A service that can't be asked now is asked again. */
export function answerOf<T>(result: Result<T>): T {
  if (!result.ok) throw new Unanswered(result.error.message)
  return result.data
}

export const isBusy = (assignments: readonly Assignment[], teammateId: string, except: string): boolean =>
  assignments.some(each => each.teammateId === teammateId && each.id !== except && each.status === 'working')

export const runOf = async ({ lastRunId }: Stage): Promise<Run | null> =>
  lastRunId ? answerOf(await getRun(lastRunId)) : null

/** Who has approved the stage, or has had it done where the gate opened by itself. */
const approverOf = async (stage: Stage): Promise<string | null> =>
  stage.gate.approvedBy ?? (await runOf(stage))?.triggeredBy ?? null

/** When the stage's turn has come, and by whom: with the stage before it, or with the iteration that begins at it. */
export async function turnOf(
  project: Project,
  stage: Stage,
): Promise<{ cameAt: string | null; by: string | null }> {
  const stageBeforeIt = stageBefore(project, stage)
  if (stageBeforeIt) return { cameAt: stageBeforeIt.gate.approvedAt, by: await approverOf(stageBeforeIt) }
  // Where a project begins, a person does.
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
  // An older service doesn't tell who has given it. Then it is a person's to begin, and whoever looks may say so.
  const isGiven = Boolean(assignment.memberId)
  const isOurs = !isGiven || assignment.memberId === look.memberId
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
    hasStarter: isGiven && hasStarter(stage),
    lack: asksForTools ? lackFor(stage, await look.tools()) : null,
    onThisComputer: await stateHere(project.id, stage, run, isGiven && isOurs),
    wasTriedEnough: attemptsOf(assignment, run) >= MOST_ATTEMPTS,
  }
}

/** As for a person who would begin it. Some stages can tell only themselves, when they begin. */
const lackFor = (stage: Stage, here: ToolsHere): Lack | null =>
  traitsOf(kindOf(stage))?.worksWithoutTools ? null : (whoCan(stage, here).lacks[0] ?? null)

/** Asking a stage to go on that somebody has just begun with leads nowhere, once. */
const MOST_ATTEMPTS = 3

/** Read anew where nobody works on a run that goes on: only the stage itself knows what it waits for. */
async function stateHere(
  projectId: string,
  stage: Stage,
  run: Run | null,
  isOurs: boolean,
): Promise<Situation['onThisComputer']> {
  const kind = kindOf(stage)
  const shownView = kind && driverOf(kind)?.peek(projectId)
  if (!kind || !run || (!shownView && !isOurs)) return null
  // Where only a person can begin, looking may do so.
  const asks = stage.status === 'running' && !run.drive && (shownView || hasStarter(stage))
  const view = asks ? await viewStage(kind, projectId) : shownView
  return view?.run?.id === run.id ? { isWorking: view.working !== null, turn: turnAt(view) } : null
}
