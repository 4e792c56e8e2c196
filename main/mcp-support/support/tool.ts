// Defines a support tool: something that a support person's assistant can ask of this computer during a session.

import type { SharedProject, SupportGroup } from '../records'

export type TextBlock = { type: 'text'; text: string }
type ImageBlock = { type: 'image'; mimeType: 'image/jpeg' | 'image/png'; data: string }
export type SupportBlock = TextBlock | ImageBlock

/** The arguments that the assistant has sent. They were checked against the tool's schema. */
export type SupportArgs = Record<string, unknown>

export interface SupportCall {
  /** Fires when the call is cancelled, when it takes too long, or when the user no longer allows it. */
  signal: AbortSignal
  isProjectAllowed(projectId: string): boolean
  allowedProjects(): SharedProject[]
}

export interface SupportTool {
  /** A name in lower snake case that no other tool has. */
  name: string
  group: SupportGroup
  description: string
  /** A JSON schema of type "object". */
  inputSchema: { type: 'object'; [key: string]: unknown }
  run(args: SupportArgs, call: SupportCall): SupportBlock[] | Promise<SupportBlock[]>
  /** The call in one line, for the user's list. Only tools that read project files have it. */
  summarize?(args: SupportArgs): string
}

export type SupportErrorCode =
  | 'invalid_args'
  | 'not_found'
  /** The user has not allowed it. */
  | 'permission_off'
  | 'outside_checkout'
  | 'blocked_path'
  | 'binary_file'
  | 'too_large'
  | 'timeout'
  | 'cancelled'
  | 'internal_error'
  | 'unknown_tool'

/** A failure whose message is sent to the support person. The messages of all other errors stay on this computer. */
export class SupportToolError extends Error {
  override name = 'SupportToolError'
  readonly code: SupportErrorCode

  constructor(code: SupportErrorCode, message: string) {
    super(message)
    this.code = code
  }
}
