// The records of stage 02: its features, what its screen is shown, and what that sends.

import type { Effort, Priority } from '../../../../common/features'
import type { AuthoredView, Work } from '../../../core/bridge/stage-view'
import type { Artifact, BacklogItem } from '../../../session/records'

export type { Priority }

export interface FeatureFields {
  name: string
  description: string
  priority: Priority
  /** The delivery phase in which it is built, from 1 to 20. Null: it has none. */
  phase: number | null
  effort: Effort | null
  /** Ids of features, or names of outside services and interfaces. */
  dependsOn: string[]
  /** Why it has this priority. */
  rationale: string | null
  /** The acceptance criteria. */
  acceptance: string[]
}

/** A feature as the agent has written it. */
export interface Feature extends FeatureFields {
  id: string
  /** Ids of the backlog items that the feature is made for. */
  answers?: string[]
}

/** A feature after the user's edits. */
export interface DecidedFeature extends Feature {
  /** The release brings it. False: it goes to the backlog. */
  included: boolean
  /** The agent has written it, and the user has changed it. */
  edited: boolean
  /** The user has added it. */
  added: boolean
}

/** A feature that an earlier iteration has released, or only built. */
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
  /** There is a list already, and the agent writes it anew. */
  regenerating: boolean
  /** What the user wants to be different in the new list. */
  feedback: string | null
}

export interface Stage02View extends AuthoredView {
  phase: Stage02Phase
  working: Stage02Working | null
  /** What the agent said and did in the run at work, or else in the newest; oldest first. */
  activity: string[]
  /** SPEC.md */
  spec: Artifact | null
  /** Who has approved SPEC.md, as a member id. Null at `by`: the gate has opened by itself. */
  specApproval: { by: string | null; at: string | null } | null
  inputs: Stage02Inputs
  summary: string | null
  features: DecidedFeature[]
  /** The features document. Null: there is none yet. */
  product: Artifact | null
  /** The document's file name, also before there is one. */
  productName: string
  /** The document as it would be written now. */
  preview: string | null
  /** The preview differs from the document as it was last saved. */
  unsaved: boolean
  /** Somebody has uploaded a version of their own, and that one is up for approval in place of the preview. */
  uploaded: boolean
  /** The items of the backlog that the newest run was given, or that the first run will be given. */
  backlog: BacklogItem[]
  /** The number of the project's iteration. Null in the first one. */
  iteration: number | null
  shipped: ShippedFeature[]
  /** What earlier iterations have built and never released. */
  built: ShippedFeature[]
}

/** A feature in scope, as it is read from the features document. */
export interface ProductFeature {
  id: string
  name: string
  description: string | null
  /** In the document's own words: "Must" */
  priority: string | null
}
