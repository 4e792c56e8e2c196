// What the screens are told about remote support and about the application's own MCP server. Times are ISO 8601 in UTC.

import type { SupportGroup } from '../../common/support'

// ── Remote support ───────────────────────────────────────────────────────────────────────────────────────────────

export type SupportPhase =
  | 'off'
  | 'connecting'
  /** The user has a code, but no support person has used it yet. */
  | 'waiting'
  | 'attached'
  | 'reconnecting'
  | 'ended'
  /** The service has refused to begin a session. */
  | 'unavailable'

/** One of the groups of tools that the user can switch on for support. */
export type { SupportGroup }

export interface RemoteSupportStatus {
  phase: SupportPhase
  /** The code that the user reads out to the support person: "PLV-XXXX-XXXX". */
  code: string | null
  expiresAt: string | null
  staff: { name: string; email: string; at: string } | null
  groups: Record<SupportGroup, boolean>
  codeProjects: SharedProject[]
  /** The newest entry comes first. */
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

// ── The MCP server, through which other programs on this computer read and drive projects ────────────────────────

export interface McpServerPrefs {
  enabled: boolean
  port: number
  /** Whether other programs may ask the user to approve a stage. */
  allowApprovals: boolean
}

/** The command that a program which can't speak HTTP has to start. The user copies it into that program's settings. */
export interface StdioCommand {
  command: string
  args: string[]
  env: Record<string, string>
}

export interface McpServerStatus extends McpServerPrefs {
  running: boolean
  /** This field and those below are null while the server doesn't run. */
  listenPort: number | null
  url: string | null
  token: string | null
  stdio: StdioCommand | null
}

/** A call of another program. Its arguments and its answer aren't kept. */
export interface McpActivity {
  at: string
  client: string
  tool: string
  outcome: 'ok' | 'denied' | 'error'
}
