// The iterations of a project whose pipeline is a loop, and the backlog from which they take what to build.

import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import { BACKLOG_KINDS, BACKLOG_STATUSES } from '../../common/projects'
import type { Iteration } from '../../main/session/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody, Time } from '../http/body'
import { type App, allowed, type Caller, type Request } from '../http/caller'
import { notFound, refused } from '../http/refusal'
import type { Tx } from '../storage/records'
import { listsOf } from './feature-lists'
import { backlogItem, featureInputs, openIteration, returnFeaturesToBacklog } from './iteration-store'
import { fullRecord } from './project-answers'
import type { Row } from './rows'
import { nextIteration, refusedIteration } from './rules/iterating'
import { currentStage } from './rules/progress'
import type { ProjectState } from './rules/project-state'
import { settle } from './settle'
import { inProject, projectFor, saveProject } from './store'

/** `force` starts the next iteration though this one isn't released. */
const Start = z.object({ force: z.boolean().default(false) })
const IterationChange = z.object({ targetDate: Time.nullable().default(null) })
const Title = z.string().trim().min(1, 'Give the item a title.').max(LONGEST.backlogTitle)
const Kind = z.enum(BACKLOG_KINDS)
const NewItem = z.object({ kind: Kind.default('feature'), title: Title, description: z.string().nullish() })
const ItemChange = z.object({
  title: Title.optional(),
  description: z.string().nullish(),
  kind: Kind.optional(),
  status: z.enum(BACKLOG_STATUSES).optional(),
  targetIteration: z.int().min(1).max(10_000).nullish(),
})

export function iterationRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/projects/:id/iterations', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    if (project.kind !== 'loop') return answer(c, [])
    const rows = await db
      .selectFrom('iterations')
      .selectAll()
      .where('project_id', '=', project.id)
      .orderBy('number')
      .execute()
    return answer(
      c,
      rows.map(row => iterationRecord(row, project)),
    )
  })

  app.post('/projects/:id/iterations', allowed('canApproveDocuments'), async c => {
    const { force } = await readBody(c, Start)
    const project = await startIteration(house, c.get('caller'), c.req.param('id'), { force })
    return answer(c, await fullRecord(db, project), 201)
  })

  app.patch('/projects/:id/iterations/:number', allowed('canApproveDocuments'), async c => {
    const { targetDate } = await readBody(c, IterationChange)
    const record = await inProject(house, c.get('caller'), c.req.param('id'), async (tx, project) => {
      const row = await tx
        .updateTable('iterations')
        .set({ target_date: targetDate })
        .where('project_id', '=', project.id)
        .where('number', '=', Number.parseInt(c.req.param('number'), 10) || 0)
        .returningAll()
        .executeTakeFirst()
      if (!row) throw notFound('iteration')
      // Nothing changes but the time of the last activity, by which applications see that there is news.
      await saveProject(tx, house, project, project)
      return iterationRecord(row, project)
    })
    return answer(c, record)
  })

  // The same as a run of the features' stage is given when it is queued.
  app.get('/projects/:id/feature-inputs', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    const hasNone = project.kind !== 'loop'
    return answer(c, hasNone ? { shipped: [], built: [], backlog: [] } : await featureInputs(db, project))
  })

  app.get('/projects/:id/backlog', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    const rows = await db
      .selectFrom('backlog')
      .selectAll()
      .where('project_id', '=', project.id)
      .orderBy('serial', 'desc')
      .execute()
    return answer(c, rows.map(backlogItem))
  })

  app.post('/projects/:id/backlog', allowed('canApproveDocuments'), async c => {
    const { kind, title, description } = await readBody(c, NewItem)
    const item = await changeBacklog(c, (tx, project) =>
      tx
        .insertInto('backlog')
        .values({
          id: newId('item'),
          project_id: project.id,
          kind,
          title,
          description: description || null,
          status: 'open',
          source_type: 'manual',
          source_id: null,
          created_iteration: project.iteration,
          target_iteration: null,
        })
        .returningAll()
        .executeTakeFirst(),
    )
    return answer(c, item, 201)
  })

  app.patch('/projects/:id/backlog/:item', allowed('canApproveDocuments'), async c => {
    const { targetIteration, ...change } = await readBody(c, ItemChange)
    const item = await changeBacklog(c, (tx, project) =>
      tx
        .updateTable('backlog')
        // The project's id stays the same: it is there for a request that names no field, since SQL has no empty change.
        .set({ project_id: project.id, ...change, target_iteration: targetIteration })
        .where('id', '=', c.req.param('item'))
        .where('project_id', '=', project.id)
        .returningAll()
        .executeTakeFirst(),
    )
    return answer(c, item)
  })

  app.delete('/projects/:id/backlog/:item', allowed('canApproveDocuments'), async c => {
    await changeBacklog(c, (tx, project) =>
      tx
        .deleteFrom('backlog')
        .where('id', '=', c.req.param('item'))
        .where('project_id', '=', project.id)
        .returningAll()
        .executeTakeFirst(),
    )
    return c.body(null, 204)
  })

  /**
   * `change` answers the item that it has changed, or undefined when there is none. The project is saved only for the time of
   * its last activity.
   */
  async function changeBacklog(
    c: Request,
    change: (tx: Tx, project: ProjectState) => Promise<Row<'backlog'> | undefined>,
  ) {
    const item = await inProject(house, c.get('caller'), c.req.param('id') ?? '', async (tx, project) => {
      const row = await change(tx, project)
      if (!row) throw notFound('backlog item')
      await saveProject(tx, house, project, project)
      return row
    })
    return backlogItem(item)
  }
}

/** Ends the running iteration and begins the next one, which takes in the whole backlog. */
function startIteration(
  house: House,
  caller: Caller,
  projectId: string,
  { force }: { force: boolean },
): Promise<ProjectState> {
  return inProject(house, caller, projectId, async (tx, project) => {
    const refusal = refusedIteration(project, force)
    if (refusal) throw refused(refusal)

    const next = await settle(tx, house, project, nextIteration(project))
    await closeIteration(tx, project)
    await returnFeaturesToBacklog(tx, project)
    await openIteration(tx, next, caller, house.now().toISOString())
    await tx
      .updateTable('backlog')
      .set({ status: 'scheduled', target_iteration: next.iteration })
      .where('project_id', '=', project.id)
      .where(row =>
        row.or([
          row('status', '=', 'open'),
          // An iteration that ended without a release has left these.
          row.and([row('status', '=', 'scheduled'), row('target_iteration', '<', next.iteration)]),
        ]),
      )
      .execute()
    return next
  })
}

/** How far the project has come, in the columns of its iterations. */
const progressOf = (project: ProjectState) => ({
  current_stage: currentStage(project).number,
  stages_done: project.stages.filter(({ status }) => status === 'done').length,
  stages_total: project.stages.length,
})

/** Notes in the running iteration how far it has come. One that ends without a release is closed, but not shipped. */
async function closeIteration(tx: Tx, project: ProjectState): Promise<void> {
  const iteration = tx
    .updateTable('iterations')
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
  await iteration.set({ ...progressOf(project), status: 'closed' }).execute()
  await iteration.set({ status: 'shipped' }).where('shipped_at', 'is not', null).execute()
}

function iterationRecord(row: Row<'iterations'>, project: ProjectState): Iteration {
  // Only an iteration that has ended keeps its progress in its row.
  const progress = progressOf(project)
  const { chosen, shipped } = listsOf(row)
  const features = (row.status === 'shipped' ? shipped : chosen).map(({ id, name, description }) => ({
    id,
    name,
    description,
  }))
  return {
    id: row.id,
    number: row.number,
    status: row.status,
    currentStage: row.current_stage ?? progress.current_stage,
    stagesDone: row.stages_done ?? progress.stages_done,
    stagesTotal: row.stages_total ?? progress.stages_total,
    featureCount: features.length,
    features,
    shippedAt: row.shipped_at,
    targetDate: row.target_date,
    startedBy: row.started_by,
    startedAt: row.started_at,
  }
}
