// What is built of an earlier plan, or being built, stays as it is in every later one: it would vanish, or be built twice.

import type { Phase } from '../../../session/records'
import { idOf, uniqueId } from '../../common/text'
import { openChangeOf } from './parse'
import type { BasePlan, BegunPhase, CuratedPlan, PlanDecision, PlanPhase, ScopeFeature } from './records'

export const begunOf = (phases: readonly Phase[]): BegunPhase[] =>
  phases
    .filter(({ kind, status, tasks }) => kind === null && (status === 'merged' || tasks.length))
    .map(({ number, name, features, status }) => ({ number, name, features, isMerged: status === 'merged' }))

const title = ({ number, name }: Pick<BegunPhase, 'number' | 'name'>) => `Phase ${number} · ${name}`

const stateOf = ({ isMerged }: BegunPhase) => (isMerged ? 'built' : 'being built')

const namesOf = ({ features }: Pick<PlanPhase, 'features'>, known: readonly ScopeFeature[]) =>
  features.map(id => known.find(feature => feature.id === id)?.name ?? id)

/** Renamed, or with other features, a phase is still the same; with both it's another. */
function isSame(phase: BegunPhase, planned: PlanPhase, known: readonly ScopeFeature[]): boolean {
  if (planned.number !== phase.number) return false
  const inOrder = (names: readonly string[]) => JSON.stringify(names.toSorted())
  const hasSameFeatures =
    phase.features.length > 0 && inOrder(namesOf(planned, known)) === inOrder(phase.features)
  return planned.name === phase.name || hasSameFeatures
}

/** Puts back what an agent has left out or changed into another phase. `before`: features of the earlier plan that had no scope. */
export function keepBegun(
  plan: BasePlan,
  begun: readonly BegunPhase[],
  scope: readonly ScopeFeature[],
  before: readonly ScopeFeature[] = [],
): BasePlan {
  if (!begun.length) return plan
  const extra = [...plan.extra]
  const known = () => [...scope, ...extra]
  const idFor = (name: string) => {
    const isNamed = (feature: ScopeFeature) => feature.name === name
    const listed = known().find(isNamed)
    if (listed) return listed.id
    const facts = before.find(isNamed) ?? {
      id: idOf(name),
      name,
      description: null,
      priority: null,
      effort: null,
    }
    const id = uniqueId(facts.id, new Set(known().map(feature => feature.id)))
    extra.push({ ...facts, id })
    return id
  }
  const kept = begun.map((phase): PlanPhase => {
    const { number, name, features } = phase
    const same = plan.phases.find(planned => isSame(phase, planned, known()))
    const lost = { goal: null, weeks: 1, exitCriteria: [], risks: [] }
    // What has been moved to a later phase would be built there once more.
    const all = new Set([...features.map(idFor), ...(same?.features ?? [])])
    return { ...(same ?? lost), number, name, features: [...all] }
  })
  const held = new Set(kept.flatMap(({ features }) => features))
  const placed = new Set([...held, ...plan.phases.flatMap(({ features }) => features)])
  const rest = plan.phases
    .filter(planned => !begun.some(phase => isSame(phase, planned, known())))
    .map(planned => ({ ...planned, before: planned.features.length }))
    .map(planned => ({
      ...planned,
      features: planned.features.flatMap(id => (held.has(id) ? (openChangeOf(id, scope, placed) ?? []) : id)),
    }))
    .filter(({ features, before, name }) =>
      features.length ? true : !before && !begun.some(phase => phase.name === name),
    )
  const taken = new Set(begun.map(({ number }) => number))
  let number = 0
  const behind = rest.map(({ before: _, ...planned }) => {
    do number++
    while (taken.has(number))
    return { ...planned, number }
  })
  return { ...plan, extra, phases: [...kept, ...behind].sort((one, other) => one.number - other.number) }
}

/** Why the plan can't be approved as it is: what it asks of such a phase would never be built, or built twice. */
export const problemsWithBegun = (
  { phases }: Pick<CuratedPlan, 'phases'>,
  begun: readonly BegunPhase[],
  known: readonly ScopeFeature[],
): string[] =>
  begun.flatMap(phase => {
    const planned = phases.find(({ number }) => number === phase.number)
    if (!planned || !isSame(phase, planned, known)) {
      const instead = planned ? `has ${title(planned)} in its place` : 'leaves it out'
      return `${title(phase)} is ${stateOf(phase)} already, and this plan ${instead}. Regenerate it: what is begun stays as it is.`
    }
    const added = namesOf(planned, known).filter(name => !phase.features.includes(name))
    if (!added.length) return []
    const [them, they] = added.length === 1 ? ['it', 'it'] : ['them', 'they']
    return `${title(phase)} is ${stateOf(phase)} already, without ${added.join(', ')}. Put ${them} into a later phase, or ${they} will never be built.`
  })

/** Why such an edit is refused; null: it touches nothing that is begun. */
export function whyLocked(
  decision: PlanDecision,
  { phases }: Pick<CuratedPlan, 'phases'>,
  begun: readonly BegunPhase[],
  known: readonly ScopeFeature[],
): string | null {
  if (decision.kind === 'assumption') return null
  const stays = (phase: BegunPhase) => `${title(phase)} is ${stateOf(phase)} already, and stays as it is.`
  const target = begun.find(({ number }) => number === decision.phase)
  if (decision.kind === 'phase') return target ? stays(target) : null
  const name = known.find(({ id }) => id === decision.featureId)?.name ?? decision.featureId
  const from = phases.find(({ features }) => features.includes(decision.featureId))
  const source = begun.find(({ number, features }) => number === from?.number && features.includes(name))
  const locked = source ?? (target?.features.includes(name) ? null : target)
  return locked ? stays(locked) : null
}
