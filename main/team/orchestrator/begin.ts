// Begins a stage's work for an AI teammate, or takes up a run that is there already. Several computers may try that at once: the service
// lets one of them win, and refuses those whose knowledge of the stage is out of date.

import { mayPass } from '../../core/may-pass'
import { type Failure, type Result, wayOf } from '../../core/result'
import { assertToolsReady } from '../../integrations'
import { startRun } from '../../session'
import type { Project, Run, Stage } from '../../session/records'
import { takeUpRun } from '../../stages/starters'
import type { Assignment, AssignmentPatch } from '../records'
import { crewOverview, isOrchestrated } from '../teammates'
import { untilMended } from './next-step'

/** How often each run was asked to go on, by the keys of `keyOf`. When the work is given anew, it is counted anew. */
const attempts = new Map<string, number>()

const keyOf = ({ id, assignedAt }: Assignment, runId: string | undefined) => `${id} ${assignedAt} ${runId}`

export const attemptsOf = (assignment: Assignment, run: Run | null): number =>
  attempts.get(keyOf(assignment, run?.id)) ?? 0

/** How the assignment changes afterwards. Null: it stays as it is, and the next look at the stage will tell why. */
type AssignmentChange = AssignmentPatch | null

export async function startWork(
  project: Project,
  stage: Stage,
  assignment: Assignment,
): Promise<AssignmentChange> {
  if (!(await isStillWanted(assignment))) return null
  const ask = () =>
    startRun(project.id, stage.number, {
      trigger: 'auto',
      teammateId: assignment.teammateId,
      afterRunId: stage.lastRunId,
    })
  let started = await ask()
  // The service only knows that a tool didn't answer some time ago. If it answers now, the run can begin.
  if (isToolUnreachable(started) && !(await assertToolsReady(stage))) started = await ask()
  if (started.ok) return continueRun(project, stage, assignment, started.data.id)
  return isToolUnreachable(started) ? { ...waitFor(started.error), runId: null } : null
}

const isToolUnreachable = (started: Result<Run>): boolean =>
  !started.ok && started.error.code === 'integration_unreachable'

/** The teammate waits until somebody mends what has kept the work from beginning. */
const waitFor = (failure: Failure): AssignmentPatch => ({
  status: 'waiting_on_human',
  ...untilMended({ message: failure.message, way: wayOf(failure) }),
})

/**
 * Whether the work should still begin. A look at many projects takes long, and meanwhile somebody may have taken the work back or paused
 * the teammate. An agent costs money, so that is asked again.
 */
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

/** Goes on with the stage's last run. */
export const takeUpWork = (
  project: Project,
  stage: Stage,
  assignment: Assignment,
): Promise<AssignmentChange> =>
  stage.lastRunId ? continueRun(project, stage, assignment, stage.lastRunId) : Promise.resolve(null)

/** Codes by which a stage says that it can't go on just now. It is tried again later. */
const NOT_NOW = ['busy', 'driven_elsewhere', 'conflict']

async function continueRun(
  project: Project,
  stage: Stage,
  assignment: Assignment,
  runId: string,
): Promise<AssignmentChange> {
  const key = keyOf(assignment, runId)
  attempts.set(key, (attempts.get(key) ?? 0) + 1)
  const taken = await takeUpRun(project.id, stage, runId)
  if (taken.ok) return { status: 'working', runId }
  return mayPass(taken.error, NOT_NOW) ? null : { ...waitFor(taken.error), runId }
}
