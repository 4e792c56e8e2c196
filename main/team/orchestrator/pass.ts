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
import { start, takeUp } from './begin'
import { counting, follow, heirOf, isLeftToPeople, nextStage, waitsForTools } from './next-step'
import { pauseWith } from './pause'
import { answerOf, isBusy, type Look, runOf, situationOf, turnOf, Unanswered } from './situation'

/** By project: how everything looked when there was nothing left to do. */
const settled = new Map<string, string>()

/** By assignment: what it is to say if it is still so at the next look. */
const doubtful = new Map<string, string>()

export async function pass(): Promise<void> {
  const team = await crewOverview()
  if (!team.ok) return
  await pauseWith(team.data)
  if (!isOrchestrated(team.data.teammates)) return
  const cards = await listProjects()
  if (!cards.ok) return
  const tools = once(() => getShellEnv().then(toolsHere))
  const known = team.data.assignments.some(waitsForTools) ? await tools() : null
  const news = cards.data.flatMap(card => {
    const seen = seenOf(card, team.data, known)
    return seen === null || settled.get(card.id) === seen ? [] : [{ id: card.id, seen }]
  })
  if (!news.length) return
  const me = await readMe()
  if (!me.ok || !me.data.membership) return
  const mayWork = me.data.permissions.canApproveDocuments
  const { teammates, assignments } = team.data
  const look: Look = { teammates, assignments: [...assignments], memberId: me.data.membership.id, tools }
  for (const { id, seen } of news) {
    if (!mayWork || (await lookAt(look, id).catch(unanswered))) settled.set(id, seen)
    else settled.delete(id)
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
function seenOf(
  card: ProjectCard,
  { teammates, assignments }: AgenticTeamOverview,
  tools: ToolsHere | null,
): string | null {
  const open = openOf(assignments, card.id)
  const since = Math.min(...teammates.map(({ createdAt }) => Date.parse(createdAt)))
  if (!open.length && Date.parse(card.lastActivity) < since) return null
  const busy = open.map(({ teammateId, id }) => isBusy(assignments, teammateId, id))
  const here = open.length ? peekAll(card.id).map(({ waits, working }) => [waits, working !== null]) : []
  const mates = teammates.map(({ id, paused, owns, tools }) => [id, paused, owns, tools])
  return JSON.stringify([
    activeUser(),
    card.lastActivity,
    open,
    busy,
    here,
    mates,
    open.some(waitsForTools) && tools && [...tools],
  ])
}

// ── A project ────────────────────────────────────────────────────────────────────────────────────────────────────

/** False: it has to be looked at again, whatever changes. */
async function lookAt(look: Look, projectId: string): Promise<boolean> {
  const project = answerOf(await getProject(projectId))
  const next = nextStage(project)
  const open = openOf(look.assignments, projectId)
  if (next && !open.some(({ stageNumber }) => stageNumber === next.number)) {
    const given = await handOn(look, project, next)
    if (given) open.push(given)
  }
  let isSettled = true
  for (const number of new Set(open.map(({ stageNumber }) => stageNumber))) {
    const stage = project.stages.find(each => each.number === number)
    const theirs = open.filter(({ stageNumber }) => stageNumber === number)
    const run = stage && stage.status !== 'done' ? await runOf(stage) : null
    const one = stage ? counting(theirs, run) : null
    for (const other of theirs) {
      if (other !== one) await change(look, other, { status: 'done' })
    }
    if (stage && one && !(await carryOut(look, project, stage, run, one))) isSettled = false
  }
  return isSettled
}

/** Somebody here has let the stage's turn come: whoever owns it has work now. */
async function handOn(look: Look, project: Project, stage: Stage): Promise<Assignment | null> {
  const { cameAt, by } = await turnOf(project, stage)
  const heir = heirOf(project, stage, look.teammates, cameAt)
  if (!heir || by !== look.memberId || isLeftToPeople(await runOf(stage))) return null
  const given = answerOf(
    await assign({
      teammateId: heir.id,
      projectId: project.id,
      stageNumber: stage.number,
      title: `${stage.name} on ${project.name}`,
      trigger: 'auto',
      afterRunId: stage.lastRunId,
    }),
  )
  look.assignments.push(given)
  const from = look.teammates.find(isOrchestrator)
  if (from) notifyHandoff(from, heir, given)
  return given
}

// ── An assignment ────────────────────────────────────────────────────────────────────────────────────────────────

async function carryOut(
  look: Look,
  project: Project,
  stage: Stage,
  run: Run | null,
  assignment: Assignment,
): Promise<boolean> {
  const step = follow(await situationOf(look, project, stage, run, assignment))
  // Nothing tells of a computer that falls silent but another look.
  if (!step) return !run?.drive || run.drive.memberId === look.memberId
  if (step.do === 'note') {
    const said = JSON.stringify(step.change)
    if (step.later && doubtful.get(assignment.id) !== said) {
      doubtful.set(assignment.id, said)
      return false
    }
    doubtful.delete(assignment.id)
    return change(look, assignment, step.change)
  }
  const noted =
    step.do === 'start' ? await start(project, stage, assignment) : await takeUp(project, stage, assignment)
  if (noted) await change(look, assignment, noted)
  return false
}

async function change(look: Look, assignment: Assignment, wanted: AssignmentPatch) {
  const changed = await patchAssignment(assignment.id, wanted)
  if (changed.ok) {
    look.assignments = look.assignments.map(each => (each.id === assignment.id ? changed.data : each))
  }
  return changed.ok
}
