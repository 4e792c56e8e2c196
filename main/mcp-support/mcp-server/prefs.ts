// What the user has chosen for the application's own MCP server.

import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { DEFAULT_MCP_PREFS } from '../../core/bridge/mcp-server'
import { settingsFile } from '../../core/settings-file'
import type { McpServerPrefs } from '../records'

const file = settingsFile<McpServerPrefs>('mcp-server.json')

let known: McpServerPrefs | null = null

export function getPrefs(): McpServerPrefs {
  known ??= cleanPrefs(file.read())
  return known
}

/** What can't be written counts until the application ends. */
export function setPrefs(patch: unknown): McpServerPrefs {
  known = cleanPrefs({ ...getPrefs(), ...(patch && typeof patch === 'object' ? patch : {}) })
  try {
    mkdirSync(dirname(file.path()), { recursive: true })
    replaceFile(file.path(), `${JSON.stringify(known, null, 2)}\n`)
  } catch (error) {
    console.warn('[plovin] The MCP server’s settings couldn’t be saved:', error)
  }
  return known
}

function cleanPrefs({ enabled, port, allowApprovals }: Record<string, unknown>): McpServerPrefs {
  const flag = (value: unknown, usual: boolean) => (typeof value === 'boolean' ? value : usual)
  const number = typeof port === 'string' ? Number(port) : port
  return {
    enabled: flag(enabled, DEFAULT_MCP_PREFS.enabled),
    port: isPort(number) ? number : DEFAULT_MCP_PREFS.port,
    allowApprovals: flag(allowApprovals, DEFAULT_MCP_PREFS.allowApprovals),
  }
}

const isPort = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= 65_535
