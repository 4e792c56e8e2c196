// Keeps begun phases as they are in every later plan. Begun means: built, or being built. A plan that changed them would let
// features vanish, or have them built twice.

import type { Phase } from '../../../session/records'
import { idOf, uniqueId } from '../../common/text'
import { openChangeOf } from './parse'
import type { BasePlan, BegunPhase, CuratedPlan, PlanDecision, PlanPhase, ScopeFeature } from './records'

/** Those of the service's phases that are begun. A phase gets its tasks when the coding agent has planned how to build it. */
export const begunOf = (phases: readonly Phase[]): BegunPhase[] =>
  phases
    .filter(({ kind, status, tasks }) => kind === null && (status === 'merged' || tasks.length))
    .map(({ number, name, features, formerNames, status }) => ({
      number,
      name,
      features,
      ...(formerNames && { formerNames }),
      isMerged: status === 'merged',
    }))

const title = ({ number, name }: Pick<BegunPhase, 'number' | 'name'>) => `Phase ${number} · ${name}`

const stateOf = ({ isMerged }: BegunPhase) => (isMerged ? 'built' : 'being built')

/** The names of a planned phase's features, which the plan only has by id. */
const namesOf = ({ features }: Pick<PlanPhase, 'features'>, allFeatures: readonly ScopeFeature[]) =>
  features.map(id => allFeatures.find(feature => feature.id === id)?.name ?? id)

/** Whether the planned phase is this begun one. It may have another name or other features, but not both. */
function isSame(phase: BegunPhase, planned: PlanPhase, allFeatures: readonly ScopeFeature[]): boolean {
  if (planned.number !== phase.number) return false
  const sorted = (names: readonly string[]) => JSON.stringify(names.toSorted())
  const hasSameFeatures =
    phase.features.length > 0 && sorted(namesOf(planned, allFeatures)) === sorted(phase.features)
  return planned.name === phase.name || hasSameFeatures
}

/**
 * Puts back what an agent has left out or changed of the begun phases, and gives the new ones the numbers that are left.
 * `earlierExtra` are features of the earlier plan that weren't in scope.
 */
export function keepBegun(
  plan: BasePlan,
  begun: readonly BegunPhase[],
  scope: readonly ScopeFeature[],
  earlierExtra: readonly ScopeFeature[] = [],
): BasePlan {
  if (!begun.length) return plan

  const extra = [...plan.extra]
  const allFeatures = () => [...scope, ...extra]
  /** The feature's id. One that nothing lists any more is added to `extra`. */
  const idFor = (name: string) => {
    const isNamed = (feature: ScopeFeature) => feature.name === name
    const listed = allFeatures().find(isNamed)
    if (listed) return listed.id
    const feature = earlierExtra.find(isNamed) ?? {
      id: idOf(name),
      name,
      description: null,
      priority: null,
      effort: null,
    }
    const id = uniqueId(feature.id, new Set(allFeatures().map(each => each.id)))
    extra.push({ ...feature, id })
    return id
  }

  const begunPhases = begun.map((phase): PlanPhase => {
    const { number, name, features } = phase
    const planned = plan.phases.find(each => isSame(phase, each, allFeatures()))
    const unplanned = { goal: null, weeks: 1, exitCriteria: [], risks: [] }
    // Features that the agent has moved out of the phase come back: in a later one, they would be built once more.
    const featureIds = new Set([...features.map(idFor), ...(planned?.features ?? [])])
    return { ...(planned ?? unplanned), number, name, features: [...featureIds] }
  })

  const begunIds = new Set(begunPhases.flatMap(({ features }) => features))
  const placedIds = new Set([...begunIds, ...plan.phases.flatMap(({ features }) => features)])
  const newPhases = plan.phases
    .filter(planned => !begun.some(phase => isSame(phase, planned, allFeatures())))
    .flatMap(planned => {
      // An agent that plans a begun feature once more means the change that it needs, if there is one.
      const features = planned.features.flatMap(id =>
        begunIds.has(id) ? (openChangeOf(id, scope, placedIds) ?? []) : id,
      )
      if (features.length) return { ...planned, features }
      // Nothing is left of it, unless the agent has planned it without features, and not as one that is begun.
      const wasEmpty = !planned.features.length
      return wasEmpty && !begun.some(({ name }) => name === planned.name) ? { ...planned, features } : []
    })

  const takenNumbers = new Set(begun.map(({ number }) => number))
  let number = 0
  const numberedPhases = newPhases.map(phase => {
    number++
    while (takenNumbers.has(number)) number++
    return { ...phase, number }
  })
  const phases = [...begunPhases, ...numberedPhases].sort((one, other) => one.number - other.number)
  return { ...plan, extra, phases }
}

/** Why the plan can't be approved as it is. What it asks of a begun phase would never be built, or built twice. */
export const problemsWithBegun = (
  { phases }: Pick<CuratedPlan, 'phases'>,
  begun: readonly BegunPhase[],
  allFeatures: readonly ScopeFeature[],
): string[] =>
  begun.flatMap(phase => {
    const planned = phases.find(({ number }) => number === phase.number)
    if (!planned || !isSame(phase, planned, allFeatures)) {
      const instead = planned ? `has ${title(planned)} in its place` : 'leaves it out'
      return `${title(phase)} is ${stateOf(phase)} already, and this plan ${instead}. Regenerate it: what is begun stays as it is.`
    }
    const added = namesOf(planned, allFeatures).filter(name => !phase.features.includes(name))
    if (!added.length) return []
    const them = added.length === 1 ? 'it' : 'them'
    const they = added.length === 1 ? 'it' : 'they'
    return `${title(phase)} is ${stateOf(phase)} already, without ${added.join(', ')}. Put ${them} into a later phase, or ${they} will never be built.`
  })

/** Why an edit of the plan is refused. Null: it touches no begun phase. */
export function whyLocked(
  decision: PlanDecision,
  { phases }: Pick<CuratedPlan, 'phases'>,
  begun: readonly BegunPhase[],
  allFeatures: readonly ScopeFeature[],
): string | null {
  if (decision.kind === 'assumption') return null
  const refusal = (phase: BegunPhase) => `${title(phase)} is ${stateOf(phase)} already, and stays as it is.`
  const target = begun.find(({ number }) => number === decision.phase)
  if (decision.kind === 'phase') return target ? refusal(target) : null

  // A feature may neither leave a begun phase nor come into one, unless it is being put back.
  const name = allFeatures.find(({ id }) => id === decision.featureId)?.name ?? decision.featureId
  const currentPhase = phases.find(({ features }) => features.includes(decision.featureId))
  const source = begun.find(
    ({ number, features }) => number === currentPhase?.number && features.includes(name),
  )
  if (source) return refusal(source)
  return target && !target.features.includes(name) ? refusal(target) : null
}
