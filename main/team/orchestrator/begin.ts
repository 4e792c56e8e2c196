// Has a stage begun for an AI teammate. The service lets one computer win, and refuses whoever knows the stage as it was
// before a sleep.

import { mayPass } from '../../core/may-pass'
import { type Failure, type Result, wayOf } from '../../core/result'
import { assertToolsReady } from '../../integrations'
import { startRun } from '../../session'
import type { Project, Run, Stage } from '../../session/records'
import { takeUpRun } from '../../stages/starters'
import type { Assignment, AssignmentPatch } from '../records'
import { crewOverview, isOrchestrated } from '../teammates'
import { untilMended } from './next-step'

/** How often each run was asked to go on, since its work was given. */
const attempts = new Map<string, number>()

const keyOf = ({ id, assignedAt }: Assignment, runId: string | undefined) => `${id} ${assignedAt} ${runId}`

export const attemptsOf = (assignment: Assignment, run: Run | null): number =>
  attempts.get(keyOf(assignment, run?.id)) ?? 0

/** What is to be said of the assignment then; null: nothing has come of it, and the next look will tell why. */
type NoteForWork = Promise<AssignmentPatch | null>

export async function startWork(project: Project, stage: Stage, assignment: Assignment): NoteForWork {
  if (!(await isStillWanted(assignment))) return null
  const ask = () =>
    startRun(project.id, stage.number, {
      trigger: 'auto',
      teammateId: assignment.teammateId,
      afterRunId: stage.lastRunId,
    })
  let started = await ask()
  // A tool that didn't answer some time ago may do so again.
  if (isToolUnreachable(started) && !(await assertToolsReady(stage))) started = await ask()
  if (started.ok) return continueRun(project, stage, assignment, started.data.id)
  return isToolUnreachable(started) ? { ...waitFor(started.error), runId: null } : null
}

const isToolUnreachable = (started: Result<Run>): boolean =>
  !started.ok && started.error.code === 'integration_unreachable'

/** Until somebody mends what the start has failed for. */
const waitFor = (failure: Failure): AssignmentPatch => ({
  status: 'waiting_on_human',
  ...untilMended({ message: failure.message, way: wayOf(failure) }),
})

/** Other people's money is at stake, and a look at many projects takes its time. */
async function isStillWanted({ id, teammateId, assignedAt }: Assignment): Promise<boolean> {
  const team = await crewOverview()
  if (!team.ok) return false
  const { teammates, assignments } = team.data
  const current = assignments.find(each => each.id === id)
  return (
    current?.assignedAt === assignedAt &&
    current.status !== 'done' &&
    teammates.some(mate => mate.id === teammateId && !mate.paused) &&
    isOrchestrated(teammates)
  )
}

export const takeUpWork = (project: Project, stage: Stage, assignment: Assignment): NoteForWork =>
  stage.lastRunId ? continueRun(project, stage, assignment, stage.lastRunId) : Promise.resolve(null)

/** What a stage answers when only the moment is wrong. */
const NOT_NOW = ['busy', 'driven_elsewhere', 'conflict']

async function continueRun(
  project: Project,
  stage: Stage,
  assignment: Assignment,
  runId: string,
): NoteForWork {
  const key = keyOf(assignment, runId)
  attempts.set(key, (attempts.get(key) ?? 0) + 1)
  const begun = await takeUpRun(project.id, stage, runId)
  if (begun.ok) return { status: 'working', runId }
  return mayPass(begun.error, NOT_NOW) ? null : { ...waitFor(begun.error), runId }
}
