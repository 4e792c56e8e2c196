// What clients are told of projects. Each project keeps its entry for the list of projects, its card, in its row. What
// happens outside of its stages, as comments and releases, is added here.

import type { ExpressionBuilder } from 'kysely'
import { type Halt, haltOf } from '../../common/whose-turn'
import type { Project, ProjectActivity, ProjectCard, Run } from '../../main/session/records'
import type { Db } from '../storage/records'
import type { Tables } from '../storage/tables'
import { projectRecord } from './rows'
import { WAITING } from './rules/progress'
import type { ProjectState, ProjectWithRuns } from './rules/project-state'

export async function projectList(db: Db, workspaceId: string): Promise<ProjectCard[]> {
  const rows = await db
    .selectFrom('projects')
    .select('card')
    .where('workspace_id', '=', workspaceId)
    .where('deleted_at', 'is', null)
    .orderBy('last_activity', 'desc')
    .execute()
  const cards: ProjectCard[] = rows.map(row => JSON.parse(row.card))
  const inState = (state: ProjectCard['state']) =>
    cards.filter(card => card.state === state).map(card => card.id)
  const commentsOf = await openComments(db, inState('waiting_approval'))
  const releases = await releasesOf(db, inState('in_production'))
  return cards.map(card => {
    const addition = card.state === 'waiting_approval' ? commentsOf(card) : releases.get(card.id)
    return addition && card.activity ? { ...card, activity: { ...card.activity, ...addition } } : card
  })
}

/** Answers a function that gives the number of open comments on the stage that a card tells about. */
async function openComments(db: Db, projects: string[]) {
  const rows = !projects.length
    ? []
    : await db
        .selectFrom('comments')
        .innerJoin('artifacts', 'artifacts.id', 'comments.artifact_id')
        .select(['artifacts.project_id', 'artifacts.stage_number'])
        .select(row => row.fn.countAll<number>().as('count'))
        .where('artifacts.project_id', 'in', projects)
        .where('comments.resolved', '=', 0)
        .where('comments.parent_id', 'is', null)
        .groupBy(['artifacts.project_id', 'artifacts.stage_number'])
        .execute()
  const counts = new Map(rows.map(row => [`${row.project_id} ${row.stage_number}`, row.count]))
  return ({ id, activity }: ProjectCard): Partial<ProjectActivity> => ({
    openComments: counts.get(`${id} ${activity?.stageNumber}`) ?? 0,
  })
}

/** The newest release of each project, by the project's id. */
async function releasesOf(db: Db, projects: string[]): Promise<Map<string, Partial<ProjectActivity>>> {
  if (!projects.length) return new Map()
  const rows = await db
    .selectFrom('deployments')
    .leftJoin('environments', join =>
      join
        .onRef('environments.project_id', '=', 'deployments.project_id')
        .onRef('environments.environment', '=', 'deployments.environment'),
    )
    .select(['deployments.project_id', 'finished_at as at', 'environments.url'])
    // `called` is the number in the release notes, as "1.4". Without one, the image's tag has to do.
    .select(row => row.fn.coalesce('called', 'image_tag').as('version'))
    .where('deployments.project_id', 'in', projects)
    .where('deployments.environment', '=', 'production')
    .where('result', '=', 'succeeded')
    // The newest release of a project comes last, and replaces the others in the map.
    .orderBy('finished_at')
    .orderBy('deployments.serial')
    .execute()
  return new Map(rows.map(({ project_id, ...release }) => [project_id, release]))
}

export const fullRecord = async (db: Db, project: ProjectState): Promise<Project> =>
  projectRecord(await withRunDetails(db, project), await buildPlanPhase(db, project))

/** Stages, each with what its newest run waits for and who works on it: lists show such a stage differently. */
export const stagesWithRuns = (db: Db) =>
  db
    .selectFrom('stages')
    .leftJoin('runs', join => join.onRef('runs.id', '=', 'stages.last_run_id').on(isOpenDrivenOrFailed))
    .select(['stages.project_id', 'stages.number', 'stages.name', 'stages.kind', 'stages.status'])
    .select(['runs.waits_for as waitsFor', 'runs.drive_device as device'])
    .select(['runs.status as runStatus', 'runs.error as runError'])

/**
 * Somebody may also work on a run that has ended, to mend what it has found. Of one that has failed, its error tells whether it was cut
 * off.
 */
const isOpenDrivenOrFailed = (run: ExpressionBuilder<Tables, 'runs'>) =>
  run.or([run('runs.status', 'in', [...WAITING, 'failed']), run('runs.drive_device', 'is not', null)])

/** Why a run has come to nothing, as its row tells. */
export const haltInRow = (status: Run['status'] | null, error: string | null): Halt | undefined =>
  (status && haltOf({ status, error: error ? JSON.parse(error) : null })) || undefined

/** The project, each stage with what its newest run waits for, who works on it, and why it has come to nothing. */
export async function withRunDetails(db: Db, project: ProjectState): Promise<ProjectWithRuns> {
  const runIds = project.stages.flatMap(({ status, last_run_id }) =>
    status !== 'done' && status !== 'not_started' && last_run_id ? last_run_id : [],
  )
  const runs = !runIds.length
    ? []
    : await db
        .selectFrom('runs')
        .select(['id', 'status', 'error', 'waits_for', 'drive_device'])
        .where('id', 'in', runIds)
        .execute()
  const stages = project.stages.map(stage => {
    const run = runs.find(({ id }) => id === stage.last_run_id)
    if (!run) return stage
    const isOpen = WAITING.includes(run.status)
    return {
      ...stage,
      waitsFor: ((isOpen || run.drive_device) && run.waits_for) || undefined,
      device: run.drive_device ?? undefined,
      halt: haltInRow(run.status, run.error),
    }
  })
  return { ...project, stages }
}

/** How far the build is, as "Phase 2 of 5". Null without a plan. */
async function buildPlanPhase(db: Db, { id, iteration }: ProjectState): Promise<string | null> {
  const phases = await db
    .selectFrom('phases')
    .select('status')
    .where('project_id', '=', id)
    .where('iteration', '=', iteration)
    .where('kind', 'is', null)
    .orderBy('number')
    .execute()
  if (!phases.length) return null
  const current = phases.findIndex(({ status }) => status !== 'merged')
  return `Phase ${current < 0 ? phases.length : current + 1} of ${phases.length}`
}
