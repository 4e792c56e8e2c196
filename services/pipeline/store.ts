// Loads projects and runs, and stores projects that the rules have changed. Changes of one project wait for each other.

import { sql } from 'kysely'
import { TAKEN_OVER } from '../../common/refusals'
import type { House } from '../house'
import type { Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { databaseTime, engineOf, lockRow } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import { withRunDetails } from './project-answers'
import { projectRow, readProject, readRun, stageRow } from './rows'
import { cardOf, stageInFocus } from './rules/progress'
import type { ProjectState, ProjectWithRuns, RunState, StageState } from './rules/project-state'

/** Loads a project with its stages. Throws when the caller's workspace has no such project. */
export async function projectFor(
  db: Db,
  caller: Pick<Caller, 'workspaceId'>,
  id: string,
): Promise<ProjectState> {
  const row = await db
    .selectFrom('projects')
    .selectAll()
    .where('id', '=', id)
    .where('workspace_id', '=', caller.workspaceId)
    .where('deleted_at', 'is', null)
    .executeTakeFirst()
  if (!row) throw notFound('project')
  const stages = await db
    .selectFrom('stages')
    .selectAll()
    .where('project_id', '=', id)
    .orderBy('number')
    .execute()
  return readProject(row, stages)
}

/** The stage whose number stands in the path of the request. */
export function stageInPath(project: ProjectState, number: string): StageState {
  const stage = project.stages.find(candidate => String(candidate.number) === number)
  if (!stage) throw notFound('stage')
  return stage
}

/** Loads a run. Throws when the caller's workspace has no such run. */
export async function runFor(db: Db, caller: Caller, id: string): Promise<RunState> {
  const row = await db
    .selectFrom('runs')
    .innerJoin('projects', 'projects.id', 'runs.project_id')
    .selectAll('runs')
    .select(quietMs(db))
    .where('runs.id', '=', id)
    .where('projects.workspace_id', '=', caller.workspaceId)
    .where('projects.deleted_at', 'is', null)
    .executeTakeFirst()
  if (!row) throw notFound('run')
  return readRun(row)
}

/** A column of runs: for how many ms nothing was heard of the computer that works on the run. */
export const quietMs = (db: Db) =>
  sql<number | null>`(select ${databaseTime(db)} - at from drive_signs where run_id = runs.id)`.as('quiet_ms')

/** Runs `work` in a transaction that has the project to itself: all other changes of the project wait. */
export function inProject<T>(
  house: House,
  caller: Pick<Caller, 'workspaceId' | 'drive'>,
  id: string,
  work: (tx: Tx, project: ProjectState) => Promise<T>,
): Promise<T> {
  return house.db.transaction().execute(async tx => {
    await lockRow(tx, 'projects', id)
    await mustStillDrive(tx, caller)
    return work(tx, await projectFor(tx, caller, id))
  })
}

/**
 * Runs `work` in a transaction that doesn't lock the project. For what the computer that works on a run reports all the
 * time, and what doesn't change the project's stages.
 */
export function asDriver<T>(house: House, caller: Caller, work: (tx: Tx) => Promise<T>): Promise<T> {
  return house.db.transaction().execute(async tx => {
    await mustStillDrive(tx, caller)
    return work(tx)
  })
}

/**
 * Refuses a request that was sent as work on a run, when another computer has taken that run over. In a transaction it
 * locks the run, so that nobody takes it over before all is written.
 */
export async function mustStillDrive(db: Db, { drive }: Pick<Caller, 'drive'>): Promise<void> {
  if (!drive) return
  const run = await db
    .selectFrom('runs')
    .select('drive')
    .where('id', '=', drive.run)
    .$if(db.isTransaction && engineOf(db) === 'postgres', rows => rows.forNoKeyUpdate())
    .executeTakeFirst()
  if (run?.drive !== drive.number) {
    throw new Refusal(TAKEN_OVER, 'This run was stopped, or goes on on another computer.')
  }
}

/** The time now, but always later than `earlier`: clients notice a change by a time that differs. */
export function momentAfter(house: House, earlier: string | null): string {
  const now = house.now().getTime()
  return new Date(earlier ? Math.max(now, Date.parse(earlier) + 1) : now).toISOString()
}

/**
 * Stores what has changed from `oldProject`, as it was loaded, to `newProject`. The project's entry for the list of
 * projects is made anew, even when both are the same.
 */
export async function saveProject(
  tx: Tx,
  house: House,
  oldProject: ProjectState,
  newProject: ProjectState,
): Promise<ProjectState> {
  const project = { ...newProject, last_activity: momentAfter(house, oldProject.last_activity) }
  if (project.stages.length < oldProject.stages.length) {
    await tx
      .deleteFrom('stages')
      .where('project_id', '=', project.id)
      .where('number', '>', project.stages.length)
      .execute()
  }
  for (const stage of project.stages) {
    if (oldProject.stages.includes(stage)) continue
    const row = stageRow(stage)
    await tx
      .insertInto('stages')
      .values(row)
      .onConflict(conflict => conflict.columns(['project_id', 'number']).doUpdateSet(row))
      .execute()
  }

  const withRuns = await withRunDetails(tx, project)
  const run = await runInFocus(tx, withRuns)
  // The id isn't written, though it stays the same: the database would look through
  // everything that refers to the project.
  const { id, ...row } = projectRow(project)
  await tx
    .updateTable('projects')
    .set({ ...row, card: JSON.stringify(cardOf(withRuns, run)), changes: sql`changes + 1` })
    .where('id', '=', id)
    .execute()
  return project
}

/** The newest run of the stage that the list of projects tells about. */
async function runInFocus(tx: Tx, project: ProjectWithRuns): Promise<RunState | null> {
  const id = stageInFocus(project).last_run_id
  if (!id) return null
  const row = await tx.selectFrom('runs').selectAll().where('id', '=', id).executeTakeFirst()
  return row ? readRun(row) : null
}
