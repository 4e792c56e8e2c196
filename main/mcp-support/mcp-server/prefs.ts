// The user's settings for the application's own MCP server.

import { DEFAULT_MCP_PREFS } from '../../core/bridge/mcp-server'
import { heldSetting } from '../../core/settings-file'
import type { McpServerPrefs } from '../records'

const prefsSetting = heldSetting('mcp-server.json', cleanPrefs)

export const getPrefs = (): McpServerPrefs => prefsSetting.get()

/**
 * Fields missing from the patch keep their value, and a null patch changes nothing. An invalid
 * value falls back to the default, not to the value before.
 */
export const setPrefs = (patch: unknown): McpServerPrefs =>
  prefsSetting.set(cleanPrefs({ ...getPrefs(), ...Object(patch) }))

function cleanPrefs(source: unknown): McpServerPrefs {
  const { enabled, port, allowApprovals } = Object(source) as Partial<Record<keyof McpServerPrefs, unknown>>
  const flag = (value: unknown, defaultValue: boolean) => (typeof value === 'boolean' ? value : defaultValue)
  // Text that is no number becomes NaN, and an empty one 0. `isPort` refuses both.
  const number = typeof port === 'string' ? Number(port) : port
  return {
    enabled: flag(enabled, DEFAULT_MCP_PREFS.enabled),
    port: isPort(number) ? number : DEFAULT_MCP_PREFS.port,
    allowApprovals: flag(allowApprovals, DEFAULT_MCP_PREFS.allowApprovals),
  }
}

/**
 * 0 is excluded because the system would then choose a port at each start.
 */
const isPort = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= 65_535
