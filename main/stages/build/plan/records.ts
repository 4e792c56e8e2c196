// The records of the build plan, what stage 05 shows of it, and what its screen sends.

import type { AuthoredView, Work } from '../../../core/bridge/stage-view'
import type { Artifact } from '../../../session/records'

export type Effort = 'S' | 'M' | 'L' | 'XL'

/** A feature that is to be planned, or one that the agent introduced itself. */
export interface ScopeFeature {
  id: string
  name: string
  description: string | null
  /** As the features document writes it: "Must", "Won’t" */
  priority: string | null
  effort: Effort | null
  /** The feature is built and was changed since: this is the work that it needs. */
  changes?: ChangedFeature
}

interface ChangedFeature {
  id: string
  name: string
  /** What it was called when it was planned. Missing: the same as now. */
  formerName?: string
  /** What the features document said of it when it was planned; null: the same as now. */
  before: string | null
  /** The feature isn't in scope anymore. */
  dropped: boolean
}

export type Change = ScopeFeature & Required<Pick<ScopeFeature, 'changes'>>

export interface PhaseFields {
  name: string
  goal: string | null
  /** From 1 to 26. */
  weeks: number
  exitCriteria: string[]
  risks: string[]
}

export interface PlanPhase extends PhaseFields {
  /** From 1, in the order in which they are built. */
  number: number
  /** Ids, in the order in which they are built. */
  features: string[]
}

/** The hours that a team of people would usually need for one stage. */
export interface StageEstimate {
  stageNumber: number
  hours: number
  basis: string | null
}

export interface Assumption {
  id: string
  text: string
}

/** The plan as the agent has made it. */
export interface BasePlan {
  summary: string | null
  team: string | null
  checkpoints: string | null
  stack: string[]
  phases: PlanPhase[]
  assumptions: Assumption[]
  estimates: StageEstimate[]
  /**
   * Features of the plan that aren't in scope: the agent has named them itself, or they change what is built, or they were
   * dropped since.
   */
  extra: ScopeFeature[]
}

/** One edit of the plan, as the screen sends it. */
export type PlanDecision =
  | { kind: 'move'; featureId: string; phase: number; index: number }
  | { kind: 'assumption'; assumptionId: string; confirmed: boolean }
  | { kind: 'phase'; phase: number; fields: Partial<PhaseFields> }

export interface CuratedPhase extends PlanPhase {
  /** The week in which it begins, from 1. */
  startWeek: number
  /** The user has changed its fields. */
  edited: boolean
}

export interface CuratedAssumption extends Assumption {
  confirmed: boolean
}

/** A phase that is built, or being built. It may come from an earlier plan. */
export interface BegunPhase {
  number: number
  name: string
  /** The names of its features. */
  features: string[]
  /** What the newest plan calls those features that have got another name since, by that name. */
  formerNames?: Record<string, string>
  isMerged: boolean
}

/** The agent's plan with the user's edits. */
export interface CuratedPlan extends Pick<BasePlan, 'summary' | 'team' | 'checkpoints' | 'stack'> {
  phases: CuratedPhase[]
  assumptions: CuratedAssumption[]
  /** Ids of features that stand in no phase. */
  unplanned: string[]
  /** How many weeks all phases take together. */
  weeks: number
  /** Missing when there are none. */
  estimates?: StageEstimate[]
}

export interface PlanApproval {
  /** The user approves the plan although assumptions aren't confirmed. */
  acknowledge?: boolean
  note?: string | null
}

export type Stage05Phase = 'locked' | 'not_started' | 'review' | 'approved'

export interface Stage05Working extends Work {
  /** The agent makes another plan in place of one that is there. */
  regenerating: boolean
  /** What the user wants of a regeneration. */
  feedback: string | null
}

export interface Stage05View extends AuthoredView {
  phase: Stage05Phase
  /** The first earlier stage that isn't done. */
  pendingStage: { number: number; name: string } | null
  working: Stage05Working | null
  /** What the agent said and did in the newest run, oldest first. */
  activity: string[]
  /** The features document. */
  product: Artifact | null
  /** Its file name, even before there is one. */
  featuresDoc: string
  /** DESIGN.md */
  design: Artifact | null
  /** SPEC.md, where there is no features document. */
  spec: Artifact | null
  features: ScopeFeature[]
  plan: CuratedPlan | null
  /** These phases can't be changed anymore. */
  begun: BegunPhase[]
  /** Build-plan.md */
  buildPlan: Artifact | null
  /** The document as it would be written now. */
  preview: string | null
  /** The preview differs from the document as it was last saved. */
  unsaved: boolean
}
