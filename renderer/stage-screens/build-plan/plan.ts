/** How the build plan is worded and counted, and what moving a feature in it means. */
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

const PHASE_COLORS = 8

export const phaseColor = ({ number }: Pick<CuratedPhase, 'number'>) =>
  `var(--color-phase-${((number - 1) % PHASE_COLORS) + 1})`

/** The weeks that are named in the timeline: all, or every second or fourth when there is no room. */
export function labeledWeeks(weeks: number): number[] {
  const step = weeks > 32 ? 4 : weeks > 16 ? 2 : 1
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
  const planned = phases.flatMap(phase => phase.features)
  const counts = new Map<string, number>()
  for (const id of planned) {
    const priority = features.find(feature => feature.id === id)?.priority
    if (priority) counts.set(priority, (counts.get(priority) ?? 0) + 1)
  }
  const parts = [...counts]
    .toSorted(([a], [b]) => PRIORITY_LABELS.indexOf(a) - PRIORITY_LABELS.indexOf(b))
    .map(([priority, count]) => `${count}\u00a0${priority}`)
  return parts.length ? `${planned.length} (${parts.join(' · ')})` : String(planned.length)
}

/** "2 features aren’t in any phase" */
export const unplannedWords = (count: number) =>
  count === 1 ? 'This feature isn’t in any phase yet' : `${counted(count, 'feature')} aren’t in any phase yet`

type Phases = readonly Pick<CuratedPhase, 'number' | 'features'>[]

/** A place between the features of a phase, as they stand now. */
export interface Place {
  phase: number
  index: number
}

/** Null: the feature stands there already. */
export function moveTo(phases: Phases, featureId: string, { phase, index }: Place): PlanDecision | null {
  const from = phases.find(({ number }) => number === phase)?.features.indexOf(featureId) ?? -1
  // The feature leaves its old place first.
  const place = from >= 0 && from < index ? index - 1 : index
  return place === from ? null : { kind: 'move', featureId, phase, index: place }
}

/** Where an arrow key takes a feature: up and down in its phase, or at the same height into the phase beside it. */
export function placeByKey(phases: Phases, featureId: string, key: string): Place | null {
  const column = phases.findIndex(({ features }) => features.includes(featureId))
  const from = phases[column]
  if (!from) return null
  const index = from.features.indexOf(featureId)
  if (key === 'ArrowUp') return index > 0 ? { phase: from.number, index: index - 1 } : null
  if (key === 'ArrowDown') {
    return index < from.features.length - 1 ? { phase: from.number, index: index + 2 } : null
  }
  const beside = phases[column + (key === 'ArrowLeft' ? -1 : 1)]
  return beside ? { phase: beside.number, index: Math.min(index, beside.features.length) } : null
}
