/** Texts and numbers that the screen shows of the build plan, and where a feature goes when it is moved. */
import { PRIORITY_LABELS } from '../../../common/features'
import type {
  CuratedPhase,
  CuratedPlan,
  PlanDecision,
  ScopeFeature,
  Stage05View,
} from '../../../main/stages/build/plan/records'
import { counted } from '../../ui/format'

export const phaseTitle = ({ number, name }: Pick<CuratedPhase, 'number' | 'name'>) =>
  `Phase ${number} · ${name}`

/** "Week 5"; "Weeks 2–4" */
export const weekRange = ({ startWeek, weeks }: Pick<CuratedPhase, 'startWeek' | 'weeks'>) =>
  weeks === 1 ? `Week ${startWeek}` : `Weeks ${startWeek}–${startWeek + weeks - 1}`

/** The theme has colors for so many phases. Further ones begin with the first color again. */
const PHASE_COLORS = 8

export const phaseColor = ({ number }: Pick<CuratedPhase, 'number'>) =>
  `var(--color-phase-${((number - 1) % PHASE_COLORS) + 1})`

/** The weeks that have a label in the timeline. In a long plan only every second or fourth has room for one. */
export function labeledWeeks(weeks: number): number[] {
  let step = 1
  if (weeks > 16) step = 2
  if (weeks > 32) step = 4
  return Array.from({ length: Math.ceil(weeks / step) }, (_, index) => 1 + index * step)
}

export const openAssumptions = (plan: CuratedPlan | null) =>
  plan?.assumptions.filter(({ confirmed }) => !confirmed) ?? []

type Inputs = Pick<Stage05View, 'product' | 'featuresDoc' | 'design' | 'spec'>

/** What the plan is made from: "PRODUCT.md v2", "DESIGN.md v1" */
export const inputsOf = ({ product, featuresDoc, design, spec }: Inputs): string[] =>
  [
    product && `${featuresDoc} v${product.currentVersion}`,
    design && `DESIGN.md v${design.currentVersion}`,
    spec && `SPEC.md v${spec.currentVersion}`,
  ].filter(input => input !== null)

export const inputNames = (view: Inputs) => inputsOf(view).join(' and ') || 'the approved inputs'

/** The features that have a phase, by priority: "5 (3 Must · 1 Could)" */
export function featureTally({
  phases,
  features,
}: {
  phases: readonly Pick<CuratedPhase, 'features'>[]
  features: readonly Pick<ScopeFeature, 'id' | 'priority'>[]
}): string {
  const plannedIds = phases.flatMap(phase => phase.features)
  const counts = new Map<string, number>()
  for (const id of plannedIds) {
    const priority = features.find(feature => feature.id === id)?.priority
    if (priority) counts.set(priority, (counts.get(priority) ?? 0) + 1)
  }
  const parts = [...counts]
    .toSorted(([a], [b]) => PRIORITY_LABELS.indexOf(a) - PRIORITY_LABELS.indexOf(b))
    .map(([priority, count]) => `${count}\u00a0${priority}`)
  return parts.length ? `${plannedIds.length} (${parts.join(' · ')})` : String(plannedIds.length)
}

/** "2 features aren’t in any phase yet" */
export const unplannedText = (count: number) =>
  count === 1 ? 'This feature isn’t in any phase yet' : `${counted(count, 'feature')} aren’t in any phase yet`

type Phases = readonly Pick<CuratedPhase, 'number' | 'features'>[]

/** A place in the plan: before the feature that has this index in the phase now, or at its end. */
export interface Place {
  /** The phase’s number. */
  phase: number
  index: number
}

/** The decision that moves the feature there. Null when it is there already. */
export function moveDecision(
  phases: Phases,
  featureId: string,
  { phase, index }: Place,
): PlanDecision | null {
  const oldIndex = phases.find(({ number }) => number === phase)?.features.indexOf(featureId) ?? -1
  // The feature is taken out first, so whatever comes after it in the same phase moves up by one.
  const newIndex = oldIndex >= 0 && oldIndex < index ? index - 1 : index
  return newIndex === oldIndex ? null : { kind: 'move', featureId, phase, index: newIndex }
}

/** Where an arrow key takes a feature: up or down in its phase, or at the same height into the next phase. Null: nowhere. */
export function placeByKey(phases: Phases, featureId: string, key: string): Place | null {
  const column = phases.findIndex(({ features }) => features.includes(featureId))
  const phase = phases[column]
  if (!phase) return null
  const index = phase.features.indexOf(featureId)
  if (key === 'ArrowUp') return index > 0 ? { phase: phase.number, index: index - 1 } : null
  if (key === 'ArrowDown') {
    // A place is in front of a feature: to get behind the next one, the place after that is needed.
    return index < phase.features.length - 1 ? { phase: phase.number, index: index + 2 } : null
  }
  const neighbour = phases[key === 'ArrowLeft' ? column - 1 : column + 1]
  return neighbour ? { phase: neighbour.number, index: Math.min(index, neighbour.features.length) } : null
}
