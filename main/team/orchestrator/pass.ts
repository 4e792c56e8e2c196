// One look at all that AI teammates are on, and what follows from it. A project is read only when something about it has
// changed, so that a look without news costs two requests.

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

/** By project: how everything looked when there was nothing left to do. */
const settledProjects = new Map<string, string>()

/** By assignment: what it is to say if it is still so at the next look. */
const unconfirmedNotes = new Map<string, string>()

export async function lookAfterTeammates(): Promise<void> {
  const team = await crewOverview()
  if (!team.ok) return
  await pauseWith(team.data)
  if (!isOrchestrated(team.data.teammates)) return
  const cards = await listProjects()
  if (!cards.ok) return
  const tools = once(() => getShellEnv().then(toolsHere))
  const knownTools = team.data.assignments.some(waitsForTools) ? await tools() : null
  const news = cards.data.flatMap(card => {
    const seen = fingerprintOf(card, team.data, knownTools)
    return seen === null || settledProjects.get(card.id) === seen ? [] : [{ id: card.id, seen }]
  })
  if (!news.length) return
  const me = await readMe()
  if (!me.ok || !me.data.membership) return
  const mayWork = me.data.permissions.canApproveDocuments
  const { teammates, assignments } = team.data
  const look: Look = { teammates, assignments: [...assignments], memberId: me.data.membership.id, tools }
  for (const { id, seen } of news) {
    if (!mayWork || (await lookAtProject(look, id).catch(unanswered))) settledProjects.set(id, seen)
    else settledProjects.delete(id)
  }
}

function unanswered(error: unknown): false {
  if (!(error instanceof Unanswered)) console.error('[plovin] Looking after AI teammates:', error)
  return false
}

function once<T>(read: () => Promise<T>): () => Promise<T> {
  let answer: Promise<T> | null = null
  return () => {
    answer ??= read()
    return answer
  }
}

const openOf = (assignments: readonly Assignment[], projectId: string) =>
  assignments.filter(each => each.projectId === projectId && each.status !== 'done')

/** All that the rule depends on, as far as it is known without a question. Null: nobody has work here, nor can it come. */
function fingerprintOf(
  card: ProjectCard,
  { teammates, assignments }: AgenticTeamOverview,
  tools: ToolsHere | null,
): string | null {
  const open = openOf(assignments, card.id)
  const since = Math.min(...teammates.map(({ createdAt }) => Date.parse(createdAt)))
  if (!open.length && Date.parse(card.lastActivity) < since) return null
  const busy = open.map(({ teammateId, id }) => isBusy(assignments, teammateId, id))
  const stagesHere = open.length
    ? peekAll(card.id).map(({ waits, working }) => [waits, working !== null])
    : []
  const mates = teammates.map(({ id, paused, owns, tools }) => [id, paused, owns, tools])
  return JSON.stringify([
    activeUser(),
    card.lastActivity,
    open,
    busy,
    stagesHere,
    mates,
    open.some(waitsForTools) && tools && [...tools],
  ])
}

// ── A project ────────────────────────────────────────────────────────────────────────────────────────────────────

/** False: it has to be looked at again, whatever changes. */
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
    const counted = stage ? assignmentThatCounts(ofStage, run) : null
    for (const other of ofStage) {
      if (other !== counted) await changeAssignment(look, other, { status: 'done' })
    }
    if (stage && counted && !(await carryOut(look, project, stage, run, counted))) isSettled = false
  }
  return isSettled
}

/** Somebody here has let the stage's turn come: whoever owns it has work now. */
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

async function carryOut(
  look: Look,
  project: Project,
  stage: Stage,
  run: Run | null,
  assignment: Assignment,
): Promise<boolean> {
  const step = nextStepOf(await situationOf(look, project, stage, run, assignment))
  // Nothing tells of a computer that falls silent but another look.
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
  const noted =
    step.do === 'start'
      ? await startWork(project, stage, assignment)
      : await takeUpWork(project, stage, assignment)
  if (noted) await changeAssignment(look, assignment, noted)
  return false
}

async function changeAssignment(look: Look, assignment: Assignment, patch: AssignmentPatch) {
  const changed = await patchAssignment(assignment.id, patch)
  if (changed.ok) {
    look.assignments = look.assignments.map(each => (each.id === assignment.id ? changed.data : each))
  }
  return changed.ok
}
