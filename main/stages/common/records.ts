// The records of what testing and validation find. The pipeline service keeps them with the run.

import type { Severity } from '../../../common/runs'

export type { Severity }
export type Resolution = 'open' | 'fixed' | 'dismissed'

/** A finding as a check reports it. */
export interface NewFinding {
  severity: Severity
  title: string
  file: string | null
  line: number | null
  rule: string | null
  snippet: string | null
  fixHint: string | null
}

export interface FindingRecord extends NewFinding {
  id: string
  resolution: Resolution
  resolutionReason: string | null
  /** A member; null when it was resolved without one. */
  resolvedBy: string | null
  resolvedAt: string | null
  autoDismissed: boolean
  /** A newer run has closed the finding before anybody decided about it. */
  superseded: boolean
}

/** One way through the product that validation has tried in a browser. */
export interface ScenarioRecord {
  id: string
  key: string
  feature: string
  name: string
  status: 'passed' | 'flaky' | 'failed'
  passedOnRetry: boolean
  durationMs: number | null
  error: string | null
}

export interface RequirementCheck {
  id: string
  requirementId: string
  requirementText: string
  verified: boolean
  /** The scenarios that show that the requirement is met. */
  evidenceScenarioIds: string[]
  note: string | null
}

/**
 * A finding before it is uploaded. Without a snippet, it gets the line of code that it names as one. Null: no code is to be
 * shown with it.
 */
export interface Found extends Omit<NewFinding, 'snippet'> {
  snippet?: string | null
}
