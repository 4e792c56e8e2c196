// Writes the plan's file in the repository, from which the next stage takes its phases. The agent writes the same file first,
// in a looser form.

import type { CuratedAssumption, CuratedPlan, Effort, PhaseFields, ScopeFeature } from './records'

export const PLAN_FILE = '.vask/specs/build-plan.json'

interface BuildPlan {
  summary: string | null
  team: string | null
  checkpoints: string | null
  stack: string[]
  weeks: number
  phases: BuildPlanPhase[]
  assumptions: CuratedAssumption[]
  /** Ids of the features that stand in no phase. */
  unplanned: string[]
  /** Missing when there are none. */
  estimates?: { stage: number; hours: number; basis: string | null }[]
}

interface BuildPlanPhase extends PhaseFields {
  number: number
  startWeek: number
  features: {
    id: string
    name: string
    effort: Effort | null
    /** The id of the built feature that it changes. */
    changes?: string
  }[]
}

/** The fields always have the same order, so that people can read what has changed between two commits. */
export function renderPlanJson(plan: CuratedPlan, features: readonly ScopeFeature[]): string {
  const { summary, team, checkpoints, stack, weeks, assumptions, unplanned, estimates } = plan
  const file: BuildPlan = {
    summary,
    team,
    checkpoints,
    stack,
    weeks,
    phases: plan.phases.map(phase => ({
      number: phase.number,
      name: phase.name,
      goal: phase.goal,
      weeks: phase.weeks,
      startWeek: phase.startWeek,
      features: phase.features.map(id => {
        const { name = id, effort = null, changes } = features.find(feature => feature.id === id) ?? {}
        return { id, name, effort, ...(changes && { changes: changes.id }) }
      }),
      exitCriteria: phase.exitCriteria,
      risks: phase.risks,
    })),
    assumptions,
    unplanned,
    ...(estimates && {
      estimates: estimates.map(({ stageNumber, hours, basis }) => ({ stage: stageNumber, hours, basis })),
    }),
  }
  return `${JSON.stringify(file, null, 2)}\n`
}
