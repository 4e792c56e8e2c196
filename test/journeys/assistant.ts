// A coding assistant on the user's computer, connected with what its user has copied from the settings.

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { PATIENCE_MS } from '../patience.mjs'

/** Calls a tool and gives its answer: of a list its items, of a refusal `{ error }`. */
// biome-ignore lint/suspicious/noExplicitAny: each tool answers something else
export type Ask = (tool: string, input?: Record<string, unknown>) => Promise<any>

export async function connectAssistant(page: Page): Promise<Ask> {
  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('link', { name: 'MCP server' }).click()
  await page.getByRole('switch', { name: 'Listen on this computer' }).click()
  const settingsForCursor = page.getByRole('region', { name: 'Cursor (mcp.json)' }).locator('pre')
  const { url, headers } = JSON.parse(await settingsForCursor.innerText()).mcpServers['plovin-sdlc']

  const client = new Client({ name: 'Cursor', version: '1' })
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  onTestFinished(() => client.close())

  return async (name, input = {}) => {
    const { content } = await client.callTool({ name, arguments: input }, undefined, { timeout: PATIENCE_MS })
    const answer = JSON.parse((content as { text: string }[])[0]!.text)
    return answer.items ?? answer
  }
}
