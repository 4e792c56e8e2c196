// Keeps the latest calls of other programs, for the user to see in Settings. Only who has called which tool and how it went is kept,
// and nothing of the contents.

import type { McpActivity } from '../records'

const MOST_CALLS = 50

let latestCalls: McpActivity[] = []

export function recordActivity(client: string, tool: string, outcome: McpActivity['outcome']): void {
  latestCalls = [{ client, tool, outcome, at: new Date().toISOString() }, ...latestCalls].slice(0, MOST_CALLS)
}

/** The newest call comes first. */
export const listActivity = (): McpActivity[] => latestCalls

/** To call when somebody else signs in, who mustn't see what was called in the name of the last user. */
export function forgetActivity(): void {
  latestCalls = []
}
