// What an iteration brings to production: the features chosen for it, and the part of the backlog that it takes in.

import { z } from 'zod'
import type { BacklogItem, FeatureChoice, RunInputs, ShippedFeature } from '../../main/session/records'
import { newId } from '../house'
import type { Caller } from '../http/caller'
import type { Db, Tx } from '../storage/records'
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

/** A feature that was chosen for an iteration, as the iteration's row keeps it. */
interface ChosenFeature extends ShippedFeature {
  /** Ids of the backlog items that ask for it. */
  answers?: string[]
  /**
   * Set when it was chosen after the code was built or released: the id of the run that has built the product without
   * it, or "none" when there was no such run.
   */
  missedBy?: string
}

type IterationRow = Pick<Row<'iterations'>, 'features' | 'shipped_at'>

const chosenFeatures = ({ features }: Pick<IterationRow, 'features'>): ChosenFeature[] => JSON.parse(features)

export const featuresOf = (row: Pick<IterationRow, 'features'>): ShippedFeature[] =>
  chosenFeatures(row).map(({ id, name, description }) => ({ id, name, description }))

const isShipped = ({ shipped_at }: IterationRow, { missedBy }: ChosenFeature) =>
  shipped_at !== null && !missedBy

/** What the agent that chooses the features has to know: what is live already, and what people have asked for. */
export async function featureInputs(
  db: Db,
  project: ProjectState,
): Promise<Pick<RunInputs, 'shipped' | 'backlog'>> {
  const earlierIterations = await db
    .selectFrom('iterations')
    .select(['number', 'features', 'shipped_at'])
    .where('project_id', '=', project.id)
    .where('number', '<', project.iteration)
    .orderBy('number')
    .execute()
  const openItems = await db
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
    shipped: earlierIterations.flatMap(row =>
      chosenFeatures(row)
        .filter(feature => isShipped(row, feature))
        .map(({ id, name, description }) => ({ id, name, description, iteration: row.number })),
    ),
    backlog: openItems.map(backlogItem),
  }
}

export const FeatureChoices = z.array(
  z.object({
    featureId: z.string().min(1),
    included: z.boolean(),
    movedToBacklog: z.boolean(),
    name: z.string().max(120),
    description: z.string().max(2000),
    answers: z.array(z.string()).optional(),
  }),
)

/** Sets what the running iteration is to bring. Choosing again replaces the earlier choice, also in the backlog. */
export async function chooseFeatures(tx: Tx, project: ProjectState, choices: FeatureChoice[]): Promise<void> {
  const iteration = await runningIteration(tx, project)
  const build = implementationOf(project)
  // When the code is built already, a feature that is chosen only now isn't in it.
  const isBuilt = iteration.shipped_at !== null || build?.status === 'done'
  const buildWithoutIt = isBuilt ? (build?.last_run_id ?? 'none') : null

  const earlierChoice = chosenFeatures(iteration)
  const features = choices
    .filter(choice => choice.included)
    .map(({ featureId: id, name, description, answers }): ChosenFeature => {
      const earlier = earlierChoice.find(feature => feature.id === id)
      const missedBy = earlier ? earlier.missedBy : buildWithoutIt
      return { id, name, description, ...(answers && { answers }), ...(missedBy && { missedBy }) }
    })
  await keepFeatures(tx, project, features)

  for (const choice of choices) {
    const status = backlogStatus(choice)
    if (!status) continue
    const target_iteration = status === 'scheduled' ? project.iteration : null
    const changedItems = await tx
      .updateTable('backlog')
      .set({ title: choice.name, description: choice.description, status, target_iteration })
      // What is live stays done when the list is approved again after its release.
      .$if(status === 'scheduled', items => items.where('status', '<>', 'done'))
      .where('project_id', '=', project.id)
      .where('source_type', '=', 'feature_selection')
      .where('source_id', '=', choice.featureId)
      .returning('id')
      .execute()
    if (!changedItems.length && status === 'open') {
      await addToBacklog(tx, project, { ...choice, id: choice.featureId })
    }
  }
}

/** Null: the choice leaves the backlog as it is. */
function backlogStatus({ movedToBacklog, included }: FeatureChoice): 'open' | 'scheduled' | null {
  if (movedToBacklog) return 'open'
  return included ? 'scheduled' : null
}

const addToBacklog = (tx: Tx, project: ProjectState, { id, name, description }: ShippedFeature) =>
  tx
    .insertInto('backlog')
    .values({
      id: newId('item'),
      project_id: project.id,
      kind: 'feature',
      title: name,
      description,
      status: 'open',
      source_type: 'feature_selection',
      source_id: id,
      created_iteration: project.iteration,
      target_iteration: null,
    })
    .execute()

const implementationOf = ({ stages }: ProjectState) => stages.find(({ kind }) => kind === 'implementation')

async function runningIteration(tx: Tx, project: ProjectState): Promise<IterationRow> {
  const row = await tx
    .selectFrom('iterations')
    .select(['features', 'shipped_at'])
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .executeTakeFirst()
  return row ?? { features: '[]', shipped_at: null }
}

const keepFeatures = (tx: Tx, project: ProjectState, features: ChosenFeature[]) =>
  tx
    .updateTable('iterations')
    .set({ features: JSON.stringify(features) })
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .execute()

/** For an iteration that ends: what it was to bring and has never released goes back to the backlog. */
export async function returnFeaturesToBacklog(tx: Tx, project: ProjectState): Promise<void> {
  const row = await runningIteration(tx, project)
  const backlogItems = await tx
    .selectFrom('backlog')
    .select('source_id')
    .where('project_id', '=', project.id)
    .where('source_type', '=', 'feature_selection')
    .execute()
  for (const feature of chosenFeatures(row)) {
    const isInBacklog = backlogItems.some(({ source_id }) => source_id === feature.id)
    if (!isInBacklog && !isShipped(row, feature)) await addToBacklog(tx, project, feature)
  }
}

/**
 * Notes that the running iteration is live, and closes the backlog items that it has
 * answered. The others are open again.
 */
export async function shipIteration(tx: Tx, project: ProjectState, shippedAt: string): Promise<void> {
  await tx
    .updateTable('iterations')
    .set({ shipped_at: shippedAt })
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .where('shipped_at', 'is', null)
    .execute()

  const chosen = chosenFeatures(await runningIteration(tx, project))
  // A feature that was chosen after the newest build isn't in the product.
  const build = implementationOf(project)
  const isMissing = ({ missedBy }: ChosenFeature) => missedBy !== undefined && missedBy === build?.last_run_id
  await keepFeatures(
    tx,
    project,
    chosen.map(feature => {
      const { missedBy: _, ...released } = feature
      return isMissing(feature) ? feature : released
    }),
  )

  const shippedFeatures = chosen.filter(feature => !isMissing(feature))
  const scheduledItems = await tx
    .selectFrom('backlog')
    .select(['id', 'source_type', 'source_id'])
    .where('project_id', '=', project.id)
    .where('status', '=', 'scheduled')
    .where('target_iteration', '=', project.iteration)
    .execute()
  for (const { id, source_type, source_id } of scheduledItems) {
    const isBuilt = shippedFeatures.some(
      feature =>
        feature.answers?.includes(id) || (source_type === 'feature_selection' && source_id === feature.id),
    )
    await tx
      .updateTable('backlog')
      .set(isBuilt ? { status: 'done' } : { status: 'open', target_iteration: null })
      .where('id', '=', id)
      .execute()
  }
}

export async function openIteration(
  tx: Tx,
  project: Pick<ProjectState, 'id' | 'iteration'>,
  { memberId }: Pick<Caller, 'memberId'>,
  startedAt: string,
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
      started_at: startedAt,
      current_stage: null,
      stages_done: null,
      stages_total: null,
    })
    .execute()
}
