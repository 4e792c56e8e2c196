// What stage 02, from the SPEC to the features of a release, shows of itself, and what its screen sends.

import type { Effort, Priority } from '../../../../common/features'
import type { AuthoredView, Work } from '../../../core/bridge/stage-view'
import type { Artifact, BacklogItem } from '../../../session/records'

export type { Priority }

export interface FeatureFields {
  name: string
  description: string
  priority: Priority
  /** From 1 to 20. */
  phase: number | null
  effort: Effort | null
  /** Ids of features, or names of outside services and interfaces. */
  dependsOn: string[]
  rationale: string | null
  acceptance: string[]
}
export interface Feature extends FeatureFields {
  id: string
  /** Ids of the backlog items that it is made for. */
  answers?: string[]
}

/** A feature after the user's edits. */
export interface DecidedFeature extends Feature {
  /** In the release; else in the backlog. */
  included: boolean
  /** The agent's, changed by the user. */
  edited: boolean
  /** The user's own. */
  added: boolean
}

/** Built in an earlier iteration. */
export interface ShippedFeature {
  id: string
  name: string
  description: string | null
  iteration: number
}

/** One edit of the list, as the screen sends it. */
export type FeatureDecision =
  | { kind: 'include'; featureId: string; included: boolean }
  | { kind: 'edit'; featureId: string; fields: Partial<FeatureFields> }
  | { kind: 'add'; fields: FeatureFields }
  | { kind: 'remove'; featureId: string }

export interface Stage02Inputs {
  prioritization: 'MoSCoW'
  targetRelease: string
  instructions: string
}

export type Stage02Phase = 'locked' | 'not_started' | 'review' | 'approved'

export interface Stage02Working extends Work {
  /** There is a list already. */
  regenerating: boolean
  /** What the user wants of a regeneration. */
  feedback: string | null
}

export interface Stage02View extends AuthoredView {
  phase: Stage02Phase
  working: Stage02Working | null
  /** What the agent said and did in the run at work, or else in the newest; oldest first. */
  activity: string[]
  /** SPEC.md */
  spec: Artifact | null
  /** By a member; null at `by`: by the gate itself. */
  specApproval: { by: string | null; at: string | null } | null
  inputs: Stage02Inputs
  summary: string | null
  features: DecidedFeature[]
  /** The features document, and its file name even before there is one. */
  product: Artifact | null
  productName: string
  /** The document as it would be written now. */
  preview: string | null
  /** The preview differs from the document as it was last saved. */
  unsaved: boolean
  /** Somebody has uploaded a version of their own, and that one is up for approval in place of the preview. */
  uploaded: boolean
  /** What waited for this iteration when the newest run began. */
  backlog: BacklogItem[]
  /** From the second iteration of a loop on. */
  iteration: number | null
  shipped: ShippedFeature[]
}

/** A feature in scope. */
export interface ProductFeature {
  id: string
  name: string
  description: string | null
  /** As the document says it: "Must" */
  priority: string | null
}
