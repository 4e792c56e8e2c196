// One look at all that AI teammates are on, and what follows from it. A project is read only when something about it has
// changed, so that a look without news costs two requests.

import { listIntegrations } from '../../integrations'
import { driverOf, peekAll, viewStage } from '../../pipeline'
import { activeUser, call, getProject, getRun, kindOf, listProjects } from '../../session'
import type { MeRecord } from '../../session/account-records'
import type { Project, ProjectCard, Run, Stage } from '../../session/records'
import { hasStarter } from '../../stages/starters'
import type { AgenticTeamOverview, Assignment, AssignmentPatch, Teammate } from '../records'
import { assign, crewOverview, patchAssignment } from '../teammates'
import { start, takeUp, triesOf } from './begin'
import {
  counting,
  follow,
  heirOf,
  isOrchestrator,
  nextStage,
  type Situation,
  stageBefore,
  waitsForTools,
} from './standing'

/** What is known during one look. Whatever is changed meanwhile is changed here too. */
export interface Look {
  teammates: readonly Teammate[]
  assignments: Assignment[]
  memberId: string
  /** The tools that work, by their ids; null: nobody can tell, and none counts as missing. */
  tools(): Promise<ReadonlySet<string> | null>
}

/** By project: how everything looked when there was nothing left to do. */
const settled = new Map<string, string>()

/** By assignment: what it is to say if it is still so at the next look. */
const doubtful = new Map<string, string>()

export async function pass(): Promise<void> {
  const team = await crewOverview()
  if (!team.ok) return
  pauseWith(team.data)
  if (!team.data.teammates.some(mate => isOrchestrator(mate) && !mate.paused)) return
  const cards = await listProjects()
  if (!cards.ok) return
  const tools = once(readTools)
  const known = team.data.assignments.some(waitsForTools) ? [...((await tools()) ?? [])].sort() : []
  const news = cards.data.flatMap(card => {
    const seen = seenOf(card, team.data, known)
    return seen === null || settled.get(card.id) === seen ? [] : [{ id: card.id, seen }]
  })
  if (!news.length) return
  const me = await call<MeRecord>('GET', '/me')
  if (!me.ok || !me.data.membership) return
  const mayWork = me.data.permissions.canApproveDocuments
  const { teammates, assignments } = team.data
  const look: Look = { teammates, assignments: [...assignments], memberId: me.data.membership.id, tools }
  for (const { id, seen } of news) {
    if (!mayWork || (await lookAt(look, id))) settled.set(id, seen)
    else settled.delete(id)
  }
}

function once<T>(read: () => Promise<T>): () => Promise<T> {
  let answer: Promise<T> | null = null
  return () => {
    answer ??= read()
    return answer
  }
}

const WORKS: readonly string[] = ['connected', 'token_expiring']

async function readTools(): Promise<ReadonlySet<string> | null> {
  const listed = await listIntegrations().catch(() => null)
  if (!listed?.ok) return null
  return new Set(listed.data.flatMap(({ toolId, status }) => (WORKS.includes(status) ? [toolId] : [])))
}

const openOf = (assignments: readonly Assignment[], projectId: string) =>
  assignments.filter(each => each.projectId === projectId && each.status !== 'done')

/** All that the rule depends on, as far as it is known without a question. Null: nobody has work here, nor can it come. */
function seenOf(
  card: ProjectCard,
  { teammates, assignments }: AgenticTeamOverview,
  tools: readonly string[],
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
    open.some(waitsForTools) && tools,
  ])
}

const isBusy = (assignments: readonly Assignment[], teammateId: string, except: string): boolean =>
  assignments.some(each => each.teammateId === teammateId && each.id !== except && each.status === 'working')

// ── A project ────────────────────────────────────────────────────────────────────────────────────────────────────

/** False: it has to be looked at again, whatever changes. */
async function lookAt(look: Look, projectId: string): Promise<boolean> {
  const read = await getProject(projectId)
  if (!read.ok) return false
  const project = read.data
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
    if (run === 'unknown') return false
    const one = stage ? counting(theirs, run) : null
    for (const other of theirs) if (other !== one) await change(look, other, { status: 'done' })
    if (stage && one && !(await carryOut(look, project, stage, run, one))) isSettled = false
  }
  return isSettled
}

async function runOf({ lastRunId }: Stage): Promise<Run | null | 'unknown'> {
  if (!lastRunId) return null
  const run = await getRun(lastRunId)
  return run.ok ? run.data : 'unknown'
}

/** The stage before was approved here: whoever owns this one has work now. */
async function handOn(look: Look, project: Project, stage: Stage): Promise<Assignment | null> {
  const run = await runOf(stage)
  const heir = run === 'unknown' ? null : heirOf(project, stage, run, look.teammates)
  const before = stageBefore(project, stage)
  if (!heir || !before || (await giverOf(before)) !== look.memberId) return null
  const given = await assign({
    teammateId: heir.id,
    projectId: project.id,
    stageNumber: stage.number,
    title: `${stage.name} on ${project.name}`,
    trigger: 'auto',
    afterRunId: stage.lastRunId,
  })
  if (!given.ok) return null
  look.assignments.push(given.data)
  return given.data
}

/** Who has approved the stage, or has had it done where the gate opened by itself. */
async function giverOf({ gate, lastRunId }: Stage): Promise<string | null> {
  if (gate.approvedBy || !lastRunId) return gate.approvedBy
  const run = await getRun(lastRunId)
  return run.ok ? run.data.triggeredBy : null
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
  if (!step) return true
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
  if (changed.ok)
    look.assignments = look.assignments.map(each => (each.id === assignment.id ? changed.data : each))
  return changed.ok
}

async function situationOf(
  look: Look,
  project: Project,
  stage: Stage,
  run: Run | null,
  assignment: Assignment,
): Promise<Situation> {
  const teammate = look.teammates.find(({ id }) => id === assignment.teammateId)
  const before = assignment.memberId ? null : stageBefore(project, stage)
  const giver = assignment.memberId ?? (before && (await giverOf(before)))
  const isOurs = giver === look.memberId
  const isNext = nextStage(project)?.number === stage.number
  const asksForTools = stage.status === 'not_started' && isOurs && isNext
  const tools = asksForTools ? await look.tools() : null
  return {
    assignment,
    stage,
    run,
    isNext,
    isOurs,
    isPaused: project.paused || (teammate?.paused ?? true),
    isBusy: isBusy(look.assignments, assignment.teammateId, assignment.id),
    hasStarter: hasStarter(stage),
    lacks: tools ? (teammate?.tools ?? []).filter(tool => !tools.has(tool)) : [],
    here: await standsHere(project.id, stage, run, isOurs),
    isTried: triesOf(assignment, run) >= MOST_TRIES,
  }
}

/** Asking a stage to go on that somebody has just begun with leads nowhere, once. */
const MOST_TRIES = 3

/** Read anew where nobody works on a run that goes on: only the stage itself knows what it waits for. */
async function standsHere(
  projectId: string,
  stage: Stage,
  run: Run | null,
  isOurs: boolean,
): Promise<Situation['here']> {
  const kind = kindOf(stage)
  const known = kind && driverOf(kind)?.peek(projectId)
  if (!kind || !run || (!known && !isOurs)) return null
  const isAtRest = stage.status === 'running' && !run.drive
  const view = isAtRest ? await viewStage(kind, projectId) : known
  return view?.run?.id === run.id ? { isWorking: view.working !== null, waits: view.waits } : null
}

// ── Pausing ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** By teammate and project: who goes on all the same was told to by a person. */
const paused = new Set<string>()

/** Only the building of phases can pause, between two tasks. Every other stage finishes its turn. */
function pauseWith({ teammates, assignments }: AgenticTeamOverview): void {
  const build = driverOf('implementation')
  for (const { teammateId, projectId, status, stageNumber } of assignments) {
    const key = `${teammateId} ${projectId}`
    const isPaused = teammates.find(({ id }) => id === teammateId)?.paused
    if (!isPaused) paused.delete(key)
    if (!isPaused || status !== 'working' || paused.has(key)) continue
    const view = build?.peek(projectId)
    if (!view?.working || view.pausing || view.stage.number !== stageNumber) continue
    paused.add(key)
    void build?.pause(projectId)
  }
}
