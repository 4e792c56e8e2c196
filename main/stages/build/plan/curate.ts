// The agent's plan with the user's edits on top.

import type { BasePlan, CuratedPhase, CuratedPlan, PlanDecision, ScopeFeature } from './records'

/** In the order in which they were made. `confirmed` are assumptions that were confirmed before the first of them. */
export function applyDecisions(
  base: BasePlan,
  decisions: readonly PlanDecision[],
  confirmed: ReadonlySet<string>,
  scope: readonly ScopeFeature[],
): CuratedPlan {
  const { summary, team, checkpoints, stack, estimates } = base
  const yes = confirmedAfter(decisions, confirmed)
  const phases = inWeeks(decisions.reduce(applyDecision, base.phases.map(asPlanned)))
  const planned = new Set(phases.flatMap(({ features }) => features))
  return {
    summary,
    team,
    checkpoints,
    stack,
    phases,
    assumptions: base.assumptions.map(({ id, text }) => ({ id, text, confirmed: yes.has(id) })),
    unplanned: scope.flatMap(({ id }) => (planned.has(id) ? [] : [id])),
    weeks: phases.reduce((weeks, phase) => weeks + phase.weeks, 0),
    ...(estimates.length && { estimates }),
  }
}

export function confirmedAfter(
  decisions: readonly PlanDecision[],
  confirmed: ReadonlySet<string>,
): Set<string> {
  const now = new Set(confirmed)
  for (const decision of decisions) {
    if (decision.kind !== 'assumption') continue
    if (decision.confirmed) now.add(decision.assumptionId)
    else now.delete(decision.assumptionId)
  }
  return now
}

const asPlanned = (phase: BasePlan['phases'][number]): CuratedPhase => ({
  ...phase,
  startWeek: 1,
  edited: false,
})

function applyDecision(phases: CuratedPhase[], decision: PlanDecision): CuratedPhase[] {
  if (decision.kind === 'assumption') return phases
  const isMeant = ({ number }: CuratedPhase) => number === decision.phase
  if (decision.kind === 'phase') {
    return phases.map(phase => (isMeant(phase) ? { ...phase, ...decision.fields, edited: true } : phase))
  }
  if (!phases.some(isMeant)) return phases
  return phases.map(phase => {
    const features = phase.features.filter(id => id !== decision.featureId)
    return {
      ...phase,
      features: isMeant(phase) ? features.toSpliced(decision.index, 0, decision.featureId) : features,
    }
  })
}

/** One phase after the other. */
function inWeeks(phases: readonly CuratedPhase[]): CuratedPhase[] {
  let startWeek = 1
  return phases.map(phase => {
    const placed = { ...phase, startWeek }
    startWeek += phase.weeks
    return placed
  })
}

/** A phase without features has nothing to build: its agent would find no task, and hold up those behind it. */
export function phasesToBuild<P extends { features: readonly unknown[] }>(phases: readonly P[]): P[] {
  const filled = phases.filter(({ features }) => features.length)
  return filled.length ? filled : [...phases]
}

/** What a commit says of an edit. */
export function describe(decision: PlanDecision, features: readonly ScopeFeature[]): string {
  if (decision.kind === 'assumption') return `${decision.confirmed ? 'confirm' : 'unconfirm'} an assumption`
  if (decision.kind === 'phase') return `edit phase ${decision.phase}`
  return `move ${nameOf(decision.featureId, features)} to phase ${decision.phase}`
}

export const nameOf = (id: string, features: readonly ScopeFeature[]): string =>
  features.find(feature => feature.id === id)?.name ?? id
