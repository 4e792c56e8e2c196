// What a phase does to the features of the product. Its plan calls them by their names, and these may change: so the phase
// keeps which features they are, and what was to be built of them.

import type { ListedFeature, Phase } from '../../main/session/records'
import type { Tx } from '../storage/records'
import { changeLists, type FeatureLists, runningLists, withNewer } from './feature-lists'
import type { Row } from './rows'

interface PhaseEffect {
  /** The ids of the phase's features, by the names that the plan has for them. */
  ids: Record<string, string>
  /** The features that are in the product once the phase is merged, as they were planned. */
  brings: ListedFeature[]
  /** The ids of those that aren't any more. */
  takesOut: string[]
  /** The ids of built features, by the names of the work in this phase that changes them or takes them out. */
  changed: Record<string, string>
}

const NOTHING: PhaseEffect = { ids: {}, brings: [], takesOut: [], changed: {} }

export const NO_EFFECT = JSON.stringify(NOTHING)

export const effectIn = ({ effect }: Pick<Row<'phases'>, 'effect'>): PhaseEffect => ({
  ...NOTHING,
  ...JSON.parse(effect),
})

/** What the names in a plan stand for. */
export interface PlanNames {
  /** The features that the plan is for. */
  features: readonly ListedFeature[]
  /** The ids of the features that phases have already, by the names that `namedFeatures` gives them. */
  idsInPhases: ReadonlyMap<string, string>
}

export const idsInPhasesOf = (
  phases: readonly Row<'phases'>[],
  { chosen }: Pick<FeatureLists, 'chosen'>,
): PlanNames['idsInPhases'] =>
  new Map(
    phases.flatMap(phase =>
      Object.entries(effectIn(phase).ids).map(([name, id]) => [nameNow(chosen, id) ?? name, id] as const),
    ),
  )

const nameNow = (list: readonly ListedFeature[], id: string | undefined) =>
  list.find(feature => feature.id === id)?.name

/**
 * What the phase does to the features, as it is planned. A phase with tasks keeps what an earlier plan had for it (`earlier`):
 * its tasks were planned for that.
 */
export function effectOf(
  phase: { features: string[]; changes: Record<string, string>; takesOut: Record<string, string> },
  { features, idsInPhases }: PlanNames,
  earlier: PhaseEffect = NOTHING,
): PhaseEffect {
  const featuresNamed = (names: string[]) => features.filter(({ name }) => names.includes(name))
  const ids = Object.fromEntries(featuresNamed(phase.features).map(({ id, name }) => [name, id]))
  const idOf = (name: string) => featuresNamed([name])[0]?.id ?? idsInPhases.get(name)
  const changed = Object.entries({ ...phase.changes, ...phase.takesOut }).flatMap(([work, name]) => {
    const id = idOf(name)
    return id === undefined ? [] : [[work, id] as const]
  })
  return {
    ids: { ...earlier.ids, ...ids },
    brings: withNewer(featuresNamed([...phase.features, ...Object.values(phase.changes)]), earlier.brings),
    takesOut: Object.values(phase.takesOut).flatMap(name => idsInPhases.get(name) ?? []),
    changed: { ...earlier.changed, ...Object.fromEntries(changed) },
  }
}

/**
 * The phase is merged: what it was planned for is in the code. `skipped` are names of its features, or of work on them, of which
 * people have skipped every task. These are still to be planned.
 */
export async function finishPhase(
  tx: Tx,
  phase: Row<'phases'>,
  skipped: readonly string[] = [],
): Promise<void> {
  const effect = effectIn(phase)
  const names: string[] = JSON.parse(phase.features)
  const project = { id: phase.project_id, iteration: phase.iteration }
  const { chosen } = await runningLists(tx, project)
  // People may know a feature by a newer name than the plan has for it.
  const isSkipped = (name: string) =>
    skipped.includes(name) || skipped.includes(nameNow(chosen, effect.ids[name]) ?? name)
  const skippedNames = names.filter(isSkipped)
  const skippedIds = skippedNames.map(name => effect.ids[name] ?? effect.changed[name])
  const isDone = ({ id }: Pick<ListedFeature, 'id'>) => !skippedIds.includes(id)

  if (skippedNames.length) {
    const features = JSON.stringify(names.filter(name => !isSkipped(name)))
    await tx.updateTable('phases').set({ features }).where('id', '=', phase.id).execute()
  }

  const takesOut = effect.takesOut.filter(id => isDone({ id }))
  await changeLists(tx, project, ({ planned, built }) => ({
    planned: planned.filter(isDone),
    built: withNewer(built, effect.brings.filter(isDone)).filter(({ id }) => !takesOut.includes(id)),
  }))
}

/** The phase's features by the names that they have now, and what the newest plan calls those that have got another one. */
export function namedFeatures(
  phase: Row<'phases'>,
  { chosen, planned }: Pick<FeatureLists, 'chosen' | 'planned'>,
): Pick<Phase, 'features' | 'formerNames'> {
  const { ids } = effectIn(phase)
  const nameIn = (list: readonly ListedFeature[], name: string) => nameNow(list, ids[name]) ?? name
  const names: string[] = JSON.parse(phase.features)
  const renamed = names
    .map(name => [nameIn(chosen, name), nameIn(planned, name)] as const)
    .filter(([now, before]) => now !== before)
  return {
    features: names.map(name => nameIn(chosen, name)),
    ...(renamed.length && { formerNames: Object.fromEntries(renamed) }),
  }
}
