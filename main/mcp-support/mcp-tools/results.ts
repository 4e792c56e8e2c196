// Makes the answer of a tool: one text of JSON, for failures as well, so that every client can read it.

import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type { Failure, Result } from '../../core/result'
import type { McpActivity } from '../records'

/** The JSON is always an object. Some clients read it as structured content, and refuse a list or null. */
const jsonText = (value: unknown): CallToolResult['content'] => [
  { type: 'text', text: JSON.stringify(Array.isArray(value) ? { items: value } : (value ?? { ok: true })) },
]

const jsonResult = (value: unknown): CallToolResult => ({ content: jsonText(value) })

export const errorResult = (error: Failure): CallToolResult => ({
  content: jsonText({ error }),
  isError: true,
})

export async function fromApi(result: Result<unknown> | Promise<Result<unknown>>): Promise<CallToolResult> {
  const answer = await result
  return answer.ok ? jsonResult(answer.data) : errorResult(answer.error)
}

/** How the call went, for the user's list of the latest calls. */
export function outcomeOf({ isError, content: [first] }: CallToolResult): McpActivity['outcome'] {
  if (!isError) return 'ok'
  return first?.type === 'text' && first.text.includes('"denied_by_user"') ? 'denied' : 'error'
}
