// The design file that is open in Figma, for agents to read.

import type { ConnectorStatus } from '../../../common/connections'
import { OS } from '../../core/platform'
import { fail } from '../../core/result'
import { appStatus, figma as figmaApp } from '../../integrations'
import { mcpTools, type Offered, offer } from './offer'

/** Whether a tool of Figma's MCP server only reads the design. */
export const readsFigma = (tool: string): boolean => tool.startsWith('get_') || tool === 'whoami'

/**
 * Gives the first obstacle to reading the design, or null when there is none. The order matters:
 * each check assumes that the ones before it passed, so a missing app is told as such and not as a
 * server that is off. A missing `app` counts as not installed, and an error from the status goes
 * before the question whether Figma is open.
 */
function whyUnavailable(
  { app, error, authorized }: ConnectorStatus,
  readTools: readonly string[],
): string | null {
  if (!app?.installed) return `Figma isn’t installed on ${OS.thisDevice}`
  if (error !== null) return error
  if (!app.running) return 'Figma isn’t open'
  if (!authorized) return 'Figma’s desktop MCP server is off (Dev Mode → “Enable desktop MCP server”)'
  return readTools.length ? null : 'Figma’s MCP server has no read tools'
}

export async function figma(): Offered {
  const status = await appStatus(figmaApp)
  const names = status.tools.map(({ name }) => name)
  // The server's own list is split by `readsFigma`: "get_screenshot" ends up in `allowed`, and a
  // name that neither begins with "get_" nor is "whoami" in `blocked`. A new tool of the server is
  // thus blocked unless its name fits.
  const readTools = names.filter(readsFigma)
  const reason = whyUnavailable(status, readTools)
  if (reason) return fail('not_available', reason)

  return offer('figma', 'Figma', {
    server: { type: 'http', url: status.serverUrl },
    allowed: mcpTools('figma', readTools),
    blocked: mcpTools(
      'figma',
      names.filter(name => !readsFigma(name)),
    ),
    instructions: [
      `Figma — the design file open in the Figma desktop app, read-only (MCP server figma: ${readTools.join(', ')}):`,
      '- First make sure it is this product’s design: get_metadata (no nodeId = the current selection, or the page) lists the frames and their node ids. If it shows another product, or nothing that matches the specs’ screens, don’t use Figma.',
      '- Tools take a nodeId such as "123:456" (a figma.com link’s node-id=123-456 is the same node).',
      '- get_design_context gives a frame’s structure, styles and a code sketch: adapt it to this codebase’s stack and components instead of pasting it. get_variable_defs gives its tokens; get_screenshot shows it.',
    ],
  })
}
