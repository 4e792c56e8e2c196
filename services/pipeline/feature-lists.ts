// What becomes of an iteration's features. A feature is its id, name and text. There is a list for each station: chosen,
// planned, built, shipped. It is copied from the station before when the work there is done, and nobody edits it
// later. So what is chosen or changed behind a plan isn't built, and whatever isn't shipped word for word is still open.

import type { ListedFeature, RunInputs, ShippedFeature } from '../../main/session/records'
import { liveDeployment } from '../delivery/deployment-records'
import type { Caller } from '../http/caller'
import type { Db, Tx } from '../storage/records'
import type { Row } from './rows'
import { type ProjectState, stageOf } from './rules/project-state'

/** The lists behind the chosen one, as the iteration's row keeps them. */
interface LaterLists {
  /** What the last approval has left out. */
  leftOut: ListedFeature[]
  /** What the phases are for. */
  planned: ListedFeature[]
  /** What is in the code, also when the list doesn't name it any more. */
  built: ListedFeature[]
  shipped: ListedFeature[]
}

export interface FeatureLists extends LaterLists {
  chosen: ListedFeature[]
}

type ListRow = Pick<Row<'iterations'>, 'features' | 'feature_lists'>

export const listsOf = ({ features, feature_lists }: ListRow): FeatureLists => ({
  leftOut: [],
  planned: [],
  built: [],
  shipped: [],
  ...(JSON.parse(feature_lists) as Partial<LaterLists>),
  chosen: JSON.parse(features),
})

const listColumns = ({ chosen, ...later }: FeatureLists): ListRow => ({
  features: JSON.stringify(chosen),
  feature_lists: JSON.stringify(later),
})

type Text = Pick<ShippedFeature, 'id' | 'name'> & { description: string | null }

/** Whether both say the same of the same feature, word for word. */
const isSame = (one: Text, other: Text): boolean =>
  one.id === other.id && one.name === other.name && (one.description ?? '') === (other.description ?? '')

export const includes = (list: readonly ListedFeature[], feature: Text): boolean =>
  list.some(listed => isSame(listed, feature))

/** The list once newer features are in it, too. They take the places of those with the same ids. */
export const withNewer = <Feature extends ListedFeature>(
  list: readonly Feature[],
  newer: readonly Feature[],
): Feature[] => [...list.filter(({ id }) => !newer.some(feature => feature.id === id)), ...newer]

export async function runningLists(db: Db, project: Pick<ProjectState, 'id' | 'iteration'>) {
  const row = await db
    .selectFrom('iterations')
    .select(['features', 'feature_lists'])
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .executeTakeFirst()
  return listsOf(row ?? { features: '[]', feature_lists: '{}' })
}

/** Changes the lists of the running iteration. */
export async function changeLists(
  tx: Tx,
  project: Pick<ProjectState, 'id' | 'iteration'>,
  change: (lists: FeatureLists) => Partial<FeatureLists>,
): Promise<void> {
  const lists = await runningLists(tx, project)
  await tx
    .updateTable('iterations')
    .set(listColumns({ ...lists, ...change(lists) }))
    .where('project_id', '=', project.id)
    .where('number', '=', project.iteration)
    .execute()
}

// ── From station to station ──────────────────────────────────────────────────────────────────────────────────────

/**
 * For a run that is queued, or that somebody begins to work on: its inputs. The run that makes the plan gets the features as
 * they are now, and the plan stays one for these, whatever is chosen meanwhile.
 */
export async function withFeatures(
  tx: Tx,
  project: ProjectState,
  stageNumber: number,
  inputs: RunInputs,
): Promise<RunInputs> {
  const stage = stageOf(project, stageNumber)
  const makesPlan = stage?.kind === 'phase_breakdown'
  const plansForItself = stage?.kind === 'implementation' && !plannerOf(project)
  if (!makesPlan && !plansForItself) return inputs
  const { chosen } = await runningLists(tx, project)
  if (makesPlan) return { ...inputs, features: chosen }

  // The build plans for itself only once: its later runs go on with the same plan.
  const phases = await planPhases(tx, project)
  const hasPlan = stage.completed_in === project.iteration || phases.some(({ task }) => task !== null)
  if (!hasPlan) await changeLists(tx, project, () => ({ planned: chosen }))
  return inputs
}

/** The stage that makes the iteration's plan. One that is carried over from an earlier iteration makes none. */
const plannerOf = ({ stages }: ProjectState) =>
  stages.find(({ kind, carried_from }) => kind === 'phase_breakdown' && carried_from === null)

/** The phases of the running iteration's plan: one row for each task, and one for a phase without any. */
const planPhases = (tx: Tx, { id, iteration }: ProjectState) =>
  tx
    .selectFrom('phases')
    .leftJoin('tasks', 'tasks.phase_id', 'phases.id')
    .select(['phases.status', 'tasks.id as task'])
    .where('phases.project_id', '=', id)
    .where('phases.iteration', '=', iteration)
    .where('phases.kind', 'is', null)
    .execute()

/**
 * The features that the plan is for: those that the run got which has made it. When the stage's gate opens by itself, `drive`
 * names that run. When the plan is approved, it is the newest run that has come to an end.
 */
async function featuresOfPlan(
  tx: Tx,
  project: ProjectState,
  drive: Caller['drive'] = null,
): Promise<ListedFeature[]> {
  const { planned, chosen } = await runningLists(tx, project)
  const planner = plannerOf(project)
  if (!planner) return planned
  const runs = await tx
    .selectFrom('runs')
    .select(['id', 'status', 'inputs'])
    .where('project_id', '=', project.id)
    .where('stage_number', '=', planner.number)
    .where('iteration', '=', project.iteration)
    .orderBy('serial', 'desc')
    .execute()
  const run =
    runs.find(({ id }) => id === drive?.run) ??
    runs.find(({ status }) => status === 'needs_review' || status === 'done')
  const inputs: Partial<RunInputs> = run ? JSON.parse(run.inputs) : {}
  return inputs.features ?? chosen
}

/** The phases have come that the plan has made of its features. Answers the features. */
export async function finishPlan(tx: Tx, project: ProjectState, drive: Caller['drive']) {
  const features = await featuresOfPlan(tx, project, drive)
  await changeLists(tx, project, () => ({ planned: features }))
  return features
}

/** The build is done, or has nothing to do for a new plan. Until all phases are merged, it isn't. */
export async function finishBuild(tx: Tx, project: ProjectState): Promise<void> {
  const phases = await planPhases(tx, project)
  if (phases.some(({ status }) => status !== 'merged')) return
  const planned = phases.length
    ? (await runningLists(tx, project)).planned
    : await featuresOfPlan(tx, project)
  await changeLists(tx, project, ({ built }) => ({ built: withNewer(built, planned) }))
}

/** What is built, by the ids of the iterations: a version keeps it in this form, wherever it is deployed later. */
export async function builtFeatures(db: Db, project: ProjectState): Promise<string> {
  const iterations = await iterationLists(db, project)
  const features = iterations.map(({ id, number, lists: { built, chosen } }) => {
    // Without a stage for the build, the code comes from elsewhere, and nobody knows more of it than what was chosen.
    const isRunning = number === project.iteration
    return [id, isRunning && !isBuiltHere(project) ? withNewer(built, chosen) : built]
  })
  return JSON.stringify(Object.fromEntries(features))
}

const isBuiltHere = ({ stages }: ProjectState) => stages.some(({ kind }) => kind === 'implementation')

/**
 * The released version is live, with all that it has, also from iterations that had no release. That may be less than
 * what is built: people may have gone back to an older version before. Answers what wasn't live before in just these
 * words.
 */
export async function shipFeatures(tx: Tx, project: ProjectState): Promise<ListedFeature[]> {
  const release = await liveDeployment(tx, project.id, 'production')
  const live_features = release?.live_features ?? (await builtFeatures(tx, project))
  if (release) {
    await tx.updateTable('deployments').set({ live_features }).where('id', '=', release.id).execute()
  }

  const before = await iterationLists(tx, project)
  await setLiveFeatures(tx, project.id, live_features)
  if (!isBuiltHere(project)) {
    await changeLists(tx, project, ({ built, shipped }) => ({ built: withNewer(built, shipped) }))
  }
  const now = await iterationLists(tx, project)
  // A later iteration may have built the same feature in other words, and only these are live.
  const { live } = await productFeatures(tx, project)
  return now.flatMap(({ lists: { shipped } }, index) =>
    shipped.filter(
      feature => !includes(before[index]?.lists.shipped ?? [], feature) && includes(live, feature),
    ),
  )
}

/** Production has another version, with these features. Whatever else is built waits for a release. */
export async function setLiveFeatures(tx: Tx, projectId: string, liveFeatures: string): Promise<void> {
  const listsByIteration: Record<string, ListedFeature[]> = JSON.parse(liveFeatures)
  const rows = await tx.selectFrom('iterations').selectAll().where('project_id', '=', projectId).execute()
  for (const row of rows) {
    const shipped = listsByIteration[row.id] ?? []
    await tx
      .updateTable('iterations')
      .set(listColumns({ ...listsOf(row), shipped }))
      .where('id', '=', row.id)
      .execute()
  }
}

// ── What the product has ─────────────────────────────────────────────────────────────────────────────────────────

interface DatedFeature extends ListedFeature {
  iteration: number
}

/** The lists of all iterations so far, oldest first. */
async function iterationLists(db: Db, project: Pick<ProjectState, 'id' | 'iteration'>) {
  const rows = await db
    .selectFrom('iterations')
    .select(['id', 'number', 'features', 'feature_lists'])
    .where('project_id', '=', project.id)
    .where('number', '<=', project.iteration)
    .orderBy('number')
    .execute()
  return rows.map(row => ({ id: row.id, number: row.number, lists: listsOf(row) }))
}

/** What is live, and what is built and waits for a release: each feature as the newest iteration has it. */
export async function productFeatures(
  db: Db,
  project: Pick<ProjectState, 'id' | 'iteration'>,
): Promise<{ live: DatedFeature[]; waiting: DatedFeature[] }> {
  let live: DatedFeature[] = []
  let built: DatedFeature[] = []
  for (const { number: iteration, lists } of await iterationLists(db, project)) {
    const dated = (list: ListedFeature[]) => list.map(feature => ({ ...feature, iteration }))
    live = withNewer(live, dated(lists.shipped))
    built = withNewer(built, dated(lists.built))
  }
  return { live, waiting: built.filter(feature => !includes(live, feature)) }
}
