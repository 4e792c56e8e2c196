// The latest calls of other programs, for the user to see: who called what and how it went, and nothing of what it was about.

import type { McpActivity } from '../records'

const MOST = 50

let newest: McpActivity[] = []

export function recordActivity(client: string, tool: string, outcome: McpActivity['outcome']): void {
  newest = [{ client, tool, outcome, at: new Date().toISOString() }, ...newest].slice(0, MOST)
}

/** Newest first. */
export const listActivity = (): McpActivity[] => newest

/** The next user doesn't see what was called for the one before. */
export function forgetActivity(): void {
  newest = []
}
