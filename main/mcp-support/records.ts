import type { SupportGroup } from '../../common/support'
// What the screens are told of the ways into the application from outside. Times are ISO 8601 in UTC.

// A remote support session.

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
export type { SupportGroup }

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

// The application's own MCP server, through which other programs on this computer read and drive projects.

export interface McpServerPrefs {
  enabled: boolean
  port: number
  /** Whether other programs may ask the user to approve a stage. */
  allowApprovals: boolean
}

/** How a program that can't speak HTTP is connected: what its own settings have it start. */
export interface StdioCommand {
  command: string
  args: string[]
  env: Record<string, string>
}

export interface McpServerStatus extends McpServerPrefs {
  running: boolean
  /** These are there only while the server runs. */
  listenPort: number | null
  url: string | null
  token: string | null
  stdio: StdioCommand | null
}

/** A call of another program. What it asked for isn't kept. */
export interface McpActivity {
  at: string
  client: string
  tool: string
  outcome: 'ok' | 'denied' | 'error'
}
