// Applies the user's edits to the agent's plan.

import type { BasePlan, CuratedPhase, CuratedPlan, PlanDecision, ScopeFeature } from './records'

/**
 * Applies the edits in the order in which they were made. `confirmed` are the ids of assumptions that were confirmed before the
 * first of them.
 */
export function applyDecisions(
  base: BasePlan,
  decisions: readonly PlanDecision[],
  confirmed: ReadonlySet<string>,
  scope: readonly ScopeFeature[],
): CuratedPlan {
  const { summary, team, checkpoints, stack, estimates } = base
  const confirmedIds = confirmedAfter(decisions, confirmed)
  const phases = withStartWeeks(decisions.reduce(applyDecision, base.phases.map(asUnedited)))
  const plannedIds = new Set(phases.flatMap(({ features }) => features))
  return {
    summary,
    team,
    checkpoints,
    stack,
    phases,
    assumptions: base.assumptions.map(({ id, text }) => ({ id, text, confirmed: confirmedIds.has(id) })),
    unplanned: scope.flatMap(({ id }) => (plannedIds.has(id) ? [] : [id])),
    weeks: phases.reduce((weeks, phase) => weeks + phase.weeks, 0),
    ...(estimates.length && { estimates }),
  }
}

/** Ids of the assumptions that are confirmed after these edits. */
export function confirmedAfter(
  decisions: readonly PlanDecision[],
  confirmed: ReadonlySet<string>,
): Set<string> {
  const confirmedIds = new Set(confirmed)
  for (const decision of decisions) {
    if (decision.kind !== 'assumption') continue
    if (decision.confirmed) confirmedIds.add(decision.assumptionId)
    else confirmedIds.delete(decision.assumptionId)
  }
  return confirmedIds
}

const asUnedited = (phase: BasePlan['phases'][number]): CuratedPhase => ({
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

/** Has each phase begin when the one before ends. */
function withStartWeeks(phases: readonly CuratedPhase[]): CuratedPhase[] {
  let startWeek = 1
  return phases.map(phase => {
    const placed = { ...phase, startWeek }
    startWeek += phase.weeks
    return placed
  })
}

/**
 * Leaves out phases without features, unless all are. There is nothing to build in them: their agent would find no task, and
 * hold up the phases behind.
 */
export function phasesToBuild<Phase extends { features: readonly unknown[] }>(
  phases: readonly Phase[],
): Phase[] {
  const withFeatures = phases.filter(({ features }) => features.length)
  return withFeatures.length ? withFeatures : [...phases]
}

/** Names an edit in a commit's message: "move Cart to phase 2" */
export function describe(decision: PlanDecision, features: readonly ScopeFeature[]): string {
  if (decision.kind === 'assumption') return `${decision.confirmed ? 'confirm' : 'unconfirm'} an assumption`
  if (decision.kind === 'phase') return `edit phase ${decision.phase}`
  return `move ${nameOf(decision.featureId, features)} to phase ${decision.phase}`
}

/** The feature's name, or its id when nothing lists it. */
export const nameOf = (id: string, features: readonly ScopeFeature[]): string =>
  features.find(feature => feature.id === id)?.name ?? id
