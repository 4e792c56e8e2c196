// What the screens are told of a remote support session. Times are ISO 8601 in UTC.

export type SupportPhase =
  | 'off'
  | 'connecting'
  /** The code is there, nobody is connected yet. */
  | 'waiting'
  | 'attached'
  | 'reconnecting'
  | 'ended'
  /** The service refused to start one. */
  | 'unavailable'

/** What the support staff's tools may look at. */
export type SupportGroup = 'diagnostics' | 'pipeline' | 'screenshot' | 'code'

export interface RemoteSupportStatus {
  phase: SupportPhase
  /** As the user reads it out. */
  code: string | null
  expiresAt: string | null
  staff: { name: string; email: string; at: string } | null
  groups: Record<SupportGroup, boolean>
  codeProjects: SharedProject[]
  /** Newest first. */
  activity: SupportActivity[]
  lastError: { code: string; message: string } | null
  endedReason: string | null
}

export interface SharedProject {
  projectId: string
  name: string
  /** The folder as the user knows it, with "~" for the home folder. */
  root: string
}

/** A project whose files may be shared, once the user agrees. */
export type CodeCandidate = SharedProject

export interface SupportActivity {
  at: string
  tool: string
  group: SupportGroup
  outcome: 'ok' | 'denied' | 'error'
  summary?: string
  error?: string
}
