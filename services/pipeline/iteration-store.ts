// What an iteration brings to production: the features chosen for it, and the part of the backlog that it takes in.

import { z } from 'zod'
import type { BacklogItem, FeatureChoice, ListedFeature, RunInputs } from '../../main/session/records'
import { newId } from '../house'
import type { Caller } from '../http/caller'
import type { Db, Tx } from '../storage/records'
import {
  changeLists,
  includes,
  productFeatures,
  runningLists,
  shipFeatures,
  withNewer,
} from './feature-lists'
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

/** What the agent that chooses the features has to know: what the product has already, and what people have asked for. */
export async function featureInputs(
  db: Db,
  project: ProjectState,
): Promise<Required<Pick<RunInputs, 'shipped' | 'built' | 'backlog'>>> {
  // What the running iteration has built itself is its own list, which the agent has.
  const { live, waiting } = await productFeatures(db, { id: project.id, iteration: project.iteration - 1 })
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
    shipped: live.map(datedFeature),
    built: waiting.map(datedFeature),
    // What waits for a release needs no other feature.
    backlog: openItems.filter(item => !isAnswered(item, waiting)).map(backlogItem),
  }
}

const datedFeature = ({ id, name, description, iteration }: ListedFeature & { iteration: number }) => ({
  id,
  name,
  description,
  iteration,
})

/** Whether one of the features does what the item asks for. An item that was a feature itself has to be there word for word. */
function isAnswered(
  item: Row<'backlog'>,
  features: readonly ListedFeature[],
  wanted = featureOf(item),
): boolean {
  return (
    features.some(({ answers }) => answers?.includes(item.id)) ||
    (wanted !== null && includes(features, wanted))
  )
}

/** The feature that the item was. Null: it was none. */
const featureOf = ({ source_type, source_id, title, description }: Row<'backlog'>): ListedFeature | null =>
  source_type === 'feature_selection' && source_id
    ? { id: source_id, name: title, description: description ?? '' }
    : null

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
  const before = await runningLists(tx, project)
  const { live } = await productFeatures(tx, project)
  const listed = (choice: FeatureChoice): ListedFeature => ({
    id: choice.featureId,
    name: choice.name,
    description: choice.description,
    ...(choice.answers && { answers: choice.answers }),
  })
  const chosen = choices.filter(({ included }) => included).map(listed)
  const leftOut = choices.filter(({ movedToBacklog }) => movedToBacklog).map(listed)
  await changeLists(tx, project, () => ({ chosen, leftOut }))

  // People may have settled an item in the backlog since: it only changes when its feature does.
  for (const feature of chosen) {
    if (includes(before.chosen, feature)) continue
    const status = includes(live, feature) ? 'done' : 'scheduled'
    await changeItem(tx, project, feature, status)
  }
  for (const feature of leftOut) {
    if (includes(before.leftOut, feature)) continue
    // What is live stays in the product, and needn't be built once more.
    const status = includes(live, feature) ? 'done' : 'open'
    const isInBacklog = await changeItem(tx, project, feature, status)
    if (!isInBacklog) await addToBacklog(tx, project, feature, status)
  }
}

/** Changes the backlog item of a feature to what the feature is now. Answers whether there is one. */
async function changeItem(
  tx: Tx,
  project: ProjectState,
  { id, name, description }: ListedFeature,
  status: 'open' | 'scheduled' | 'done',
): Promise<boolean> {
  const changedItems = await tx
    .updateTable('backlog')
    .set({ title: name, description, status })
    .$if(status !== 'done', items =>
      items.set({ target_iteration: status === 'scheduled' ? project.iteration : null }),
    )
    .where('project_id', '=', project.id)
    .where('source_type', '=', 'feature_selection')
    .where('source_id', '=', id)
    .returning('id')
    .execute()
  return changedItems.length > 0
}

const addToBacklog = (
  tx: Tx,
  project: ProjectState,
  { id, name, description }: ListedFeature,
  status: 'open' | 'done',
) =>
  tx
    .insertInto('backlog')
    .values({
      id: newId('item'),
      project_id: project.id,
      kind: 'feature',
      title: name,
      description,
      status,
      source_type: 'feature_selection',
      source_id: id,
      created_iteration: project.iteration,
      target_iteration: null,
    })
    .execute()

/**
 * What was live when people chose it, or left it out, counts as done. A plan that was under way may have given the product
 * other words for it since: then it is open again. `before` is what was live until now.
 */
async function reopenReplaced(
  tx: Tx,
  project: ProjectState,
  before: readonly ListedFeature[],
): Promise<void> {
  const { live, waiting } = await productFeatures(tx, project)
  const inCode = withNewer<ListedFeature>(live, waiting)
  const isReplaced = (feature: ListedFeature) =>
    inCode.some(({ id }) => id === feature.id) && !includes(inCode, feature)
  const replaced = before.filter(isReplaced)

  const doneItems = await tx
    .selectFrom('backlog')
    .selectAll()
    .where('project_id', '=', project.id)
    .where('source_type', '=', 'feature_selection')
    .where('status', '=', 'done')
    .execute()
  for (const item of doneItems) {
    const feature = featureOf(item)
    if (feature && includes(replaced, feature)) {
      await setItem(tx, item, { status: 'open', target_iteration: null })
    }
  }
}

/** For an iteration that ends: what it was to bring and hasn't built goes back to the backlog. */
export async function returnFeaturesToBacklog(tx: Tx, project: ProjectState): Promise<void> {
  await reopenReplaced(tx, project, (await productFeatures(tx, project)).live)
  const { chosen, built } = await runningLists(tx, project)
  const backlogItems = await tx
    .selectFrom('backlog')
    .select('source_id')
    .where('project_id', '=', project.id)
    .where('source_type', '=', 'feature_selection')
    .execute()
  for (const feature of chosen) {
    const isInBacklog = backlogItems.some(({ source_id }) => source_id === feature.id)
    if (!isInBacklog && !includes(built, feature)) await addToBacklog(tx, project, feature, 'open')
  }
}

/**
 * Notes that the running iteration is live, and closes the backlog items that it has answered. Those that were to come with
 * it and haven't are open again.
 */
export async function shipIteration(tx: Tx, project: ProjectState, shippedAt: string): Promise<void> {
  await tx
    .updateTable('iterations')
    .set({ shipped_at: shippedAt })
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .where('shipped_at', 'is', null)
    .execute()

  const { live } = await productFeatures(tx, project)
  const released = await shipFeatures(tx, project)
  await reopenReplaced(tx, project, live)
  const { chosen, leftOut } = await runningLists(tx, project)
  const pendingItems = await tx
    .selectFrom('backlog')
    .selectAll()
    .where('project_id', '=', project.id)
    .where('status', 'in', ['open', 'scheduled'])
    .execute()
  for (const item of pendingItems) {
    const wasToCome = item.status === 'scheduled' && item.target_iteration === project.iteration
    // The item's own words may have been changed by hand since its feature was chosen.
    const wanted = [...chosen, ...leftOut].find(({ id }) => id === featureOf(item)?.id)
    if (isAnswered(item, released, wanted)) {
      await setItem(tx, item, { status: 'done', target_iteration: project.iteration })
    } else if (wasToCome) {
      await setItem(tx, item, { status: 'open', target_iteration: null })
    }
  }
}

const setItem = (tx: Tx, { id }: Row<'backlog'>, change: Partial<Row<'backlog'>>) =>
  tx.updateTable('backlog').set(change).where('id', '=', id).execute()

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
      feature_lists: '{}',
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
