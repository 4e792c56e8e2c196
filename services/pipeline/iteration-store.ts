// What an iteration brings to production: the features chosen for it, and the part of the backlog that it takes in.

import { z } from 'zod'
import type { BacklogItem, FeatureChoice, RunInputs, ShippedFeature } from '../../main/session/records'
import { newId } from '../house'
import type { Caller } from '../http/caller'
import type { Db, Tx } from '../storage/database'
import type { Row } from './rows'
import type { ProjectState } from './rules/project-state'

export const backlogItem = (row: Row<'backlog'>): BacklogItem => ({
  id: row.id,
  kind: row.kind,
  title: row.title,
  description: row.description,
  status: row.status,
  source: { type: row.source_type, id: row.source_id },
  createdIteration: row.created_iteration,
  targetIteration: row.target_iteration,
})

/** For whoever chooses the features: what there is already, and what people asked for. */
export async function featureInputs(
  db: Db,
  project: ProjectState,
): Promise<Pick<RunInputs, 'shipped' | 'backlog'>> {
  const earlier = await db
    .selectFrom('iterations')
    .select(['number', 'features'])
    .where('project_id', '=', project.id)
    .where('number', '<', project.iteration)
    .orderBy('number')
    .execute()
  const waiting = await db
    .selectFrom('backlog')
    .selectAll()
    .where('project_id', '=', project.id)
    .where(row =>
      row.or([
        row('status', '=', 'open'),
        row.and([row('status', '=', 'scheduled'), row('target_iteration', '=', project.iteration)]),
      ]),
    )
    .orderBy('serial', 'desc')
    .execute()
  return {
    shipped: earlier.flatMap(({ number, features }) =>
      (JSON.parse(features) as ShippedFeature[]).map(feature => ({ ...feature, iteration: number })),
    ),
    backlog: waiting.map(backlogItem),
  }
}

export const FeatureChoices = z.array(
  z.object({
    featureId: z.string().min(1),
    included: z.boolean(),
    movedToBacklog: z.boolean(),
    name: z.string().max(120),
    description: z.string().max(2000),
  }),
)

/** Choosing again replaces the earlier choice, also in the backlog. */
export async function chooseFeatures(tx: Tx, project: ProjectState, choices: FeatureChoice[]): Promise<void> {
  const features: ShippedFeature[] = choices
    .filter(choice => choice.included)
    .map(({ featureId, name, description }) => ({ id: featureId, name, description }))
  await tx
    .updateTable('iterations')
    .set({ features: JSON.stringify(features) })
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .execute()
  if (project.kind !== 'loop') return

  for (const choice of choices) {
    const status = choice.movedToBacklog ? 'open' : choice.included ? 'scheduled' : null
    if (!status) continue
    const target_iteration = status === 'scheduled' ? project.iteration : null
    const known = await tx
      .updateTable('backlog')
      .set({ title: choice.name, description: choice.description, status, target_iteration })
      // What is live stays done when the list is approved again after its release.
      .$if(status === 'scheduled', items => items.where('status', '<>', 'done'))
      .where('project_id', '=', project.id)
      .where('source_type', '=', 'feature_selection')
      .where('source_id', '=', choice.featureId)
      .returning('id')
      .execute()
    if (known.length || status !== 'open') continue
    await tx
      .insertInto('backlog')
      .values({
        id: newId('item'),
        project_id: project.id,
        kind: 'feature',
        title: choice.name,
        description: choice.description,
        status,
        source_type: 'feature_selection',
        source_id: choice.featureId,
        created_iteration: project.iteration,
        target_iteration,
      })
      .execute()
  }
}

export async function shipIteration(tx: Tx, project: ProjectState, at: string): Promise<void> {
  await tx
    .updateTable('iterations')
    .set({ shipped_at: at })
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .where('shipped_at', 'is', null)
    .execute()
  await tx
    .updateTable('backlog')
    .set({ status: 'done' })
    .where('project_id', '=', project.id)
    .where('status', '=', 'scheduled')
    .where('target_iteration', '=', project.iteration)
    .execute()
}

export async function openIteration(
  tx: Tx,
  project: Pick<ProjectState, 'id' | 'iteration'>,
  { memberId }: Pick<Caller, 'memberId'>,
  at: string,
): Promise<void> {
  await tx
    .insertInto('iterations')
    .values({
      id: newId('itr'),
      project_id: project.id,
      number: project.iteration,
      status: 'running',
      features: '[]',
      shipped_at: null,
      target_date: null,
      started_by: memberId,
      started_at: at,
      current_stage: null,
      stages_done: null,
      stages_total: null,
    })
    .execute()
}
