// Looks once at the work of all AI teammates, and does what follows from it. A project is read only when something about it has changed, so
// a look without news costs no more than two requests.

import type { ToolsHere } from '../../../common/who-can'
import { toolsHere } from '../../agents'
import { getShellEnv } from '../../core/process'
import { peekAll } from '../../pipeline'
import { activeUser, getProject, listProjects, readMe } from '../../session'
import type { Project, ProjectCard, Run, Stage } from '../../session/records'
import { notifyHandoff } from '../notices'
import type { AgenticTeamOverview, Assignment, AssignmentPatch } from '../records'
import { assign, crewOverview, isOrchestrated, isOrchestrator, patchAssignment } from '../teammates'
import { startWork, takeUpWork } from './begin'
import {
  assignmentThatCounts,
  heirOf,
  isLeftToPeople,
  nextStage,
  nextStepOf,
  waitsForTools,
} from './next-step'
import { pauseWith } from './pause'
import { answerOf, isBusy, type Look, runOf, situationOf, turnOf, Unanswered } from './situation'

/** Fingerprints of projects in which nothing was left to do, by the projects' ids. While one is the same, the project isn't read again. */
const settledProjects = new Map<string, string>()

/** Changes of assignments that are made only if they are still right at the next look, as JSON by the assignments' ids. */
const unconfirmedNotes = new Map<string, string>()

export async function lookAfterTeammates(): Promise<void> {
  const team = await crewOverview()
  if (!team.ok) return
  // A paused teammate's work pauses even while no orchestrator hands any on.
  await pauseWith(team.data)
  if (!isOrchestrated(team.data.teammates)) return

  const cards = await listProjects()
  if (!cards.ok) return
  const tools = once(() => getShellEnv().then(toolsHere))
  const knownTools = team.data.assignments.some(waitsForTools) ? await tools() : null
  const changedProjects = cards.data.flatMap(card => {
    const fingerprint = fingerprintOf(card, team.data, knownTools)
    if (fingerprint === null || settledProjects.get(card.id) === fingerprint) return []
    return [{ id: card.id, fingerprint }]
  })
  if (!changedProjects.length) return

  const me = await readMe()
  if (!me.ok || !me.data.membership) return
  // The services take assignments only from users with this right. For all others, nothing is left to do.
  const mayWork = me.data.permissions.canApproveDocuments
  const { teammates, assignments } = team.data
  const look: Look = { teammates, assignments: [...assignments], memberId: me.data.membership.id, tools }
  for (const { id, fingerprint } of changedProjects) {
    const isSettled = !mayWork || (await lookAtProject(look, id).catch(unanswered))
    if (isSettled) settledProjects.set(id, fingerprint)
    else settledProjects.delete(id)
  }
}

/** For a look that was broken off: the project isn't settled. If a service just didn't answer, that is no news for the log. */
function unanswered(error: unknown): false {
  if (!(error instanceof Unanswered)) console.error('[plovin] Looking after AI teammates:', error)
  return false
}

/** Reads something when it is first asked for, and gives the same answer from then on. */
function once<T>(read: () => Promise<T>): () => Promise<T> {
  let answer: Promise<T> | null = null
  return () => {
    answer ??= read()
    return answer
  }
}

/** The assignments of a project that aren't done. */
const openOf = (assignments: readonly Assignment[], projectId: string) =>
  assignments.filter(each => each.projectId === projectId && each.status !== 'done')

/**
 * A text that changes whenever the next steps in a project may have changed. It is made of what is known without any request. Null: no
 * teammate has work in the project, nor can get any.
 */
function fingerprintOf(
  card: ProjectCard,
  { teammates, assignments }: AgenticTeamOverview,
  tools: ToolsHere | null,
): string | null {
  const open = openOf(assignments, card.id)
  const firstTeammateAt = Math.min(...teammates.map(({ createdAt }) => Date.parse(createdAt)))
  if (!open.length && Date.parse(card.lastActivity) < firstTeammateAt) return null
  const busyElsewhere = open.map(({ teammateId, id }) => isBusy(assignments, teammateId, id))
  const stagesHere = open.length
    ? peekAll(card.id).map(({ waits, working }) => [waits, working !== null])
    : []
  const mates = teammates.map(({ id, paused, owns, tools }) => [id, paused, owns, tools])
  return JSON.stringify([
    activeUser(),
    card.lastActivity,
    open,
    busyElsewhere,
    stagesHere,
    mates,
    open.some(waitsForTools) && tools && [...tools],
  ])
}

// ── A project ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Answers whether nothing is left to do until the project changes. Otherwise it is looked at again the next time. */
async function lookAtProject(look: Look, projectId: string): Promise<boolean> {
  const project = answerOf(await getProject(projectId))
  const next = nextStage(project)
  const open = openOf(look.assignments, projectId)
  if (next && !open.some(({ stageNumber }) => stageNumber === next.number)) {
    const assignment = await handOnStage(look, project, next)
    if (assignment) open.push(assignment)
  }

  let isSettled = true
  for (const number of new Set(open.map(({ stageNumber }) => stageNumber))) {
    const stage = project.stages.find(each => each.number === number)
    const ofStage = open.filter(({ stageNumber }) => stageNumber === number)
    const run = stage && stage.status !== 'done' ? await runOf(stage) : null
    const currentAssignment = stage ? assignmentThatCounts(ofStage, run) : null
    for (const other of ofStage) {
      if (other !== currentAssignment) await changeAssignment(look, other, { status: 'done' })
    }
    if (stage && currentAssignment && !(await carryOut(look, project, stage, run, currentAssignment))) {
      isSettled = false
    }
  }
  return isSettled
}

/** Gives the next stage to the teammate who owns it, if this computer's user has let its turn come. Null: it is left to people. */
async function handOnStage(look: Look, project: Project, stage: Stage): Promise<Assignment | null> {
  const { cameAt, by } = await turnOf(project, stage)
  const heir = heirOf(project, stage, look.teammates, cameAt)
  if (!heir || by !== look.memberId || isLeftToPeople(await runOf(stage))) return null
  const assignment = answerOf(
    await assign({
      teammateId: heir.id,
      projectId: project.id,
      stageNumber: stage.number,
      title: `${stage.name} on ${project.name}`,
      trigger: 'auto',
      afterRunId: stage.lastRunId,
    }),
  )
  look.assignments.push(assignment)
  const from = look.teammates.find(isOrchestrator)
  if (from) notifyHandoff(from, heir, assignment)
  return assignment
}

// ── An assignment ────────────────────────────────────────────────────────────────────────────────────────────────

/** Does the next step of one assignment. Answers whether nothing is left to do until something changes. */
async function carryOut(
  look: Look,
  project: Project,
  stage: Stage,
  run: Run | null,
  assignment: Assignment,
): Promise<boolean> {
  const step = nextStepOf(await situationOf(look, project, stage, run, assignment))
  // When another member's computer works on the run, only further looks can find out that it has fallen silent.
  if (!step) return !run?.drive || run.drive.memberId === look.memberId

  if (step.do === 'note') {
    const note = JSON.stringify(step.change)
    if (step.later && unconfirmedNotes.get(assignment.id) !== note) {
      unconfirmedNotes.set(assignment.id, note)
      return false
    }
    unconfirmedNotes.delete(assignment.id)
    return changeAssignment(look, assignment, step.change)
  }

  const begin = step.do === 'start' ? startWork : takeUpWork
  const patch = await begin(project, stage, assignment)
  if (patch) await changeAssignment(look, assignment, patch)
  return false
}

/** Changes an assignment in the service and in what this look knows. Answers whether that has worked. */
async function changeAssignment(look: Look, assignment: Assignment, patch: AssignmentPatch) {
  const changed = await patchAssignment(assignment.id, patch)
  if (changed.ok) {
    look.assignments = look.assignments.map(each => (each.id === assignment.id ? changed.data : each))
  }
  return changed.ok
}
