// What a tool answers: one text of JSON, also for a failure, so that every client can read it.

import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type { Failure, Result } from '../../core/result'
import type { McpActivity } from '../records'

/** Some clients read the text as the answer's structure, which the protocol has as an object: they refuse a list or null. */
const jsonText = (value: unknown): CallToolResult['content'] => [
  { type: 'text', text: JSON.stringify(Array.isArray(value) ? { items: value } : (value ?? { ok: true })) },
]

const jsonResult = (value: unknown): CallToolResult => ({ content: jsonText(value) })

export const errorResult = (error: Failure): CallToolResult => ({
  content: jsonText({ error }),
  isError: true,
})

export async function fromApi(pending: Result<unknown> | Promise<Result<unknown>>): Promise<CallToolResult> {
  const answer = await pending
  return answer.ok ? jsonResult(answer.data) : errorResult(answer.error)
}

/** As the list of the latest calls tells it. */
export function outcomeOf({ isError, content: [first] }: CallToolResult): McpActivity['outcome'] {
  if (!isError) return 'ok'
  return first?.type === 'text' && first.text.includes('"denied_by_user"') ? 'denied' : 'error'
}
