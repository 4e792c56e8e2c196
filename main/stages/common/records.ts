// What testing and validation find, as the pipeline service keeps it beside the run.

import type { Severity } from '../../../common/runs'

export type { Severity }
export type Resolution = 'open' | 'fixed' | 'dismissed'

/** What a check reports. */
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
  /** A newer run has closed it, and nobody has decided about it. Missing: an older service can't tell. */
  superseded?: boolean
}

/** One way through the product that validation walked. */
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
  /** The scenarios that show it. */
  evidenceScenarioIds: string[]
  note: string | null
}

/** Without a snippet of its own, it gets the line that it names. Null: it has none. */
export interface Found extends Omit<NewFinding, 'snippet'> {
  snippet?: string | null
}
