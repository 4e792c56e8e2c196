// One list said both which features are wanted and which are live, with marks on those that a build had missed. Each
// station has a list of its own now, and a phase knows its features by their ids. What was built and released so far is
// taken from the marks.

import type { FeatureChoice, ListedFeature } from '../../../main/session/records'
import type { Migration, Tx } from '../records'

/** As the column of an iteration had it. */
type MarkedFeature = ListedFeature & { missedBy?: string }

export const featureLists: Migration = {
  number: 24,
  name: 'a list of features for each station',
  async up(tx) {
    await tx.schema
      .alterTable('iterations')
      .addColumn('feature_lists', 'text', column => column.notNull().defaultTo('{}'))
      .execute()
    await tx.schema
      .alterTable('phases')
      .addColumn('effect', 'text', column =>
        column.notNull().defaultTo(JSON.stringify({ ids: {}, brings: [], takesOut: [] })),
      )
      .execute()

    const iterations = await tx
      .selectFrom('iterations')
      .select(['id', 'project_id', 'number', 'features', 'status', 'shipped_at'])
      .execute()
    for (const iteration of iterations) await fillIteration(tx, iteration)
  },
}

interface OldIteration {
  id: string
  project_id: string
  number: number
  features: string
  status: string
  shipped_at: string | null
}

async function fillIteration(
  tx: Tx,
  { id, project_id, number, features, status, shipped_at }: OldIteration,
): Promise<void> {
  const marked: MarkedFeature[] = JSON.parse(features)
  const withoutMark = ({ missedBy: _, ...feature }: MarkedFeature): ListedFeature => feature
  const chosen = marked.map(withoutMark)
  const inBuild = marked.filter(({ missedBy }) => !missedBy).map(withoutMark)
  // Only late features had a mark, and none that was changed late. What approvals said before the work tells what was built.
  const builtAt = await newestRunOf(tx, { project_id, number, kind: 'implementation' })
  const planOf = (before: string | null) =>
    newestRunOf(tx, { project_id, number, kind: 'phase_breakdown', before })
  const planned = await asApproved(tx, { project_id, number }, inBuild, (await planOf(null)) ?? builtAt)
  const built = await asApproved(tx, { project_id, number }, inBuild, (await planOf(builtAt)) ?? builtAt)

  const phases = await tx
    .selectFrom('phases')
    .select(['id', 'features', 'status'])
    .where('project_id', '=', project_id)
    .where('iteration', '=', number)
    .where('kind', 'is', null)
    .execute()
  const featuresOf = (phase: { features: string }) => {
    const names: string[] = JSON.parse(phase.features)
    const asPlanned = chosen.map(feature => planned.find(({ id }) => id === feature.id) ?? feature)
    return asPlanned.filter(({ name }) => names.includes(name))
  }
  for (const phase of phases) {
    const brings = featuresOf(phase)
    const ids = Object.fromEntries(brings.map(feature => [feature.name, feature.id]))
    await tx
      .updateTable('phases')
      .set({ effect: JSON.stringify({ ids, brings, takesOut: [] }) })
      .where('id', '=', phase.id)
      .execute()
  }

  const build = await tx
    .selectFrom('stages')
    .select('status')
    .where('project_id', '=', project_id)
    .where('kind', '=', 'implementation')
    .where('completed_in', '=', number)
    .executeTakeFirst()
  const isBuilt = shipped_at !== null || (status === 'running' && build !== undefined)
  const merged = phases.filter(phase => phase.status === 'merged').flatMap(featuresOf)
  // What an iteration without a release was to bring is in the backlog already.
  const inCode = status === 'closed' ? [] : merged
  const feature_lists = JSON.stringify({
    leftOut: status === 'running' ? await leftOutOf(tx, project_id, chosen) : [],
    planned: phases.length || isBuilt ? planned : [],
    built: isBuilt ? built : inCode,
    shipped: shipped_at === null ? [] : built,
  })
  await tx
    .updateTable('iterations')
    .set({ features: JSON.stringify(chosen), feature_lists })
    .where('id', '=', id)
    .execute()
}

interface Work {
  project_id: string
  /** The iteration's number. */
  number: number
  kind: 'phase_breakdown' | 'implementation'
  before?: string | null
}

/** When the newest finished run of the iteration's stage of this kind began, of those that began before a time. Null: none did. */
async function newestRunOf(
  tx: Tx,
  { project_id, number, kind, before = null }: Work,
): Promise<string | null> {
  const run = await tx
    .selectFrom('runs')
    .innerJoin('stages', join =>
      join
        .onRef('stages.project_id', '=', 'runs.project_id')
        .onRef('stages.number', '=', 'runs.stage_number'),
    )
    .select('runs.started_at')
    .where('runs.project_id', '=', project_id)
    .where('runs.iteration', '=', number)
    .where('runs.status', '=', 'done')
    .where('stages.kind', '=', kind)
    .$if(before !== null, runs => runs.where('runs.started_at', '<=', before))
    .orderBy('runs.serial', 'desc')
    .executeTakeFirst()
  return run?.started_at ?? null
}

/** The features with the words that they had in the newest approval before the time. */
async function asApproved(
  tx: Tx,
  { project_id, number }: Pick<Work, 'project_id' | 'number'>,
  features: ListedFeature[],
  time: string | null,
): Promise<ListedFeature[]> {
  if (time === null) return features
  const approvals = await tx
    .selectFrom('approvals')
    .select('body')
    .where('project_id', '=', project_id)
    .where('iteration', '=', number)
    .where('approved_at', '<=', time)
    .orderBy('approved_at', 'desc')
    .execute()
  const selections = approvals.map(({ body }): FeatureChoice[] => JSON.parse(body).featureSelection ?? [])
  const choices = selections.find(({ length }) => length) ?? []
  return features.map(feature => {
    const choice = choices.find(({ featureId }) => featureId === feature.id)
    return choice ? { ...feature, name: choice.name, description: choice.description } : feature
  })
}

/** The features that people have left out, as the backlog has them. Those that are scheduled still have to be decided on. */
async function leftOutOf(tx: Tx, projectId: string, chosen: ListedFeature[]): Promise<ListedFeature[]> {
  const items = await tx
    .selectFrom('backlog')
    .select(['source_id', 'title', 'description'])
    .where('project_id', '=', projectId)
    .where('source_type', '=', 'feature_selection')
    .where('status', '<>', 'scheduled')
    .execute()
  return items
    .map(item => ({ id: item.source_id ?? '', name: item.title, description: item.description ?? '' }))
    .filter(({ id }) => id && !chosen.some(feature => feature.id === id))
}
