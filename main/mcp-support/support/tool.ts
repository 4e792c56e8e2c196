// What a support tool is: something that a support person's assistant may ask of this computer during a session.

import type { SharedProject, SupportGroup } from '../records'

export type TextBlock = { type: 'text'; text: string }
type ImageBlock = { type: 'image'; mimeType: 'image/jpeg' | 'image/png'; data: string }
export type SupportBlock = TextBlock | ImageBlock

/** As the assistant sent them, checked against the tool's schema. */
export type SupportArgs = Record<string, unknown>

export interface SupportCall {
  /** Fires when the call is taken back, takes too long, or may no longer be answered. */
  signal: AbortSignal
  isProjectAllowed(projectId: string): boolean
  allowedProjects(): SharedProject[]
}

export interface SupportTool {
  /** Lower snake case, and no other tool's. */
  name: string
  group: SupportGroup
  description: string
  /** A JSON schema of type "object". */
  inputSchema: { type: 'object'; [key: string]: unknown }
  run(args: SupportArgs, call: SupportCall): SupportBlock[] | Promise<SupportBlock[]>
  /** What is asked for, in one line for the user. Only the tools that read project files have it. */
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

/** An expected refusal. Whatever else a tool throws is told to nobody outside. */
export class SupportToolError extends Error {
  override name = 'SupportToolError'
  readonly code: SupportErrorCode

  constructor(code: SupportErrorCode, message: string) {
    super(message)
    this.code = code
  }
}
