// Finds the project or the run that a record of this area belongs to, for callers who may see it.

import type { Caller } from '../http/caller'
import { notFound } from '../http/refusal'
import type { Db } from '../storage/database'

export async function projectFor(db: Db, caller: Caller, id: string) {
  const project = await db
    .selectFrom('projects')
    .select(['id', 'iteration', 'name'])
    .where('id', '=', id)
    .where('workspace_id', '=', caller.workspaceId)
    .where('deleted_at', 'is', null)
    .executeTakeFirst()
  if (!project) throw notFound('project')
  return project
}

export async function runFor(db: Db, caller: Caller, id: string) {
  const run = await db
    .selectFrom('runs')
    .innerJoin('projects', 'projects.id', 'runs.project_id')
    .select(['runs.id', 'runs.project_id', 'runs.stage_number'])
    .where('runs.id', '=', id)
    .where('projects.workspace_id', '=', caller.workspaceId)
    .where('projects.deleted_at', 'is', null)
    .executeTakeFirst()
  if (!run) throw notFound('run')
  return run
}
