// What the screens are shown of each stage: a part that all stages have, and a type of its own for each that is built.

import type { FailureKind } from '../../../common/runs'
import type { Run, Stage, StageKind } from '../../session/records'
import type { Stage06View } from '../../stages/build/phases/records'
import type { Stage05View } from '../../stages/build/plan/records'
import type { Stage07View } from '../../stages/checks/records'
import type { Stage02View } from '../../stages/definition/features/records'
import type { Stage01View } from '../../stages/definition/premise/records'
import type { Stage03View } from '../../stages/design/identity/records'
import type { Stage04View } from '../../stages/design/screen-flow/records'
import type { Stage10View } from '../../stages/release/records'
import type { Stage08View } from '../../stages/test-deploy/records'
import type { Stage09View } from '../../stages/validation/records'
import type { WayOn } from '../result'

/** A piece of work under way. */
export interface Work {
  since: string
  /** One line: "Cloning acme/shop…" */
  activity: string
  /** What it is as a whole, for the question at quit: the activity may only tell of a detail. */
  whole?: string
  /** How long its stop may take when something must be put in order first. Without it, a few seconds. */
  windDownMs?: number
  /** Nothing is lost when the application ends meanwhile: nobody is asked because of it. */
  harmless?: true
}

export interface StageView {
  projectId: string
  stage: Stage
  /** The newest. */
  run: Run | null
  working: Work | null
  /** Another computer that works on the newest run, and when it was last heard of. */
  elsewhere: Run['drive'] | null
  /** Where the user can mend what has gone wrong in the stage's work. */
  way: WayOn | null
  /** What the stage waits for from a person: "Your answers" */
  waits: string | null
  /** What a click on "Approve" would approve. The mark goes back with the click, so that nothing newer is approved. */
  approves: { what: string; mark: string } | null
}

/** Of a stage whose agent makes documents. */
export interface AuthoredView extends StageView {
  projectName: string
  /** Newest first. */
  runs: Run[]
  /** Of the agent's last session, as people are shown it. */
  model: string | null
  /** In US dollars, of the newest run. */
  costUsd: number
  /** As people read it: "~/Plovin/shop" */
  checkout: string | null
  /** "owner/name" */
  repository: string | null
  error: string | null
  /** "interrupted": the application ended during the run. */
  failure: FailureKind | 'interrupted' | null
  /** "owner/name" of a repository that GitHub doesn't have. */
  missingRepository: string | null
}

export interface StageViews extends Record<StageKind, StageView> {
  premise: Stage01View
  features: Stage02View
  visual_identity: Stage03View
  screen_flow: Stage04View
  phase_breakdown: Stage05View
  implementation: Stage06View
  testing: Stage07View
  deploy_test: Stage08View
  validation: Stage09View
  deploy_production: Stage10View
}
