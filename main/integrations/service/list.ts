// Lists the tools of the workspace.

import { setTimeout as wait } from 'node:timers/promises'
import { isTool, TOOLS, type ToolId } from '../../../common/tools'
import { getShellEnv } from '../../core/process'
import { ok, type Result } from '../../core/result'
import { call } from '../../session'
import { syncGitHub } from '../code-hosts/mirror'
import { laterAreas } from '../later-areas'
import type { IntegrationRecord, ListedIntegration } from '../records'

/** How long the list waits until GitHub's connection is copied into it. */
const GITHUB_SYNC_WAIT_MS = 3000

/** The workspace's records of its tools. */
export async function list(): Promise<Result<IntegrationRecord[]>> {
  // When this takes longer, it goes on in the background, and the next list has the result.
  await Promise.race([syncGitHub(), wait(GITHUB_SYNC_WAIT_MS, undefined, { ref: false })])
  return call('GET', '/integrations')
}

/** For the screens: every tool with its state on this computer, even if the workspace has no record of it. */
export async function listHere(): Promise<Result<ListedIntegration[]>> {
  const [listed, toolsHere] = await Promise.all([list(), getShellEnv().then(laterAreas().toolsHere)])
  if (!listed.ok) return listed
  const knownToolIds = new Set(listed.data.map(({ toolId }) => toolId))
  const otherToolIds = [...toolsHere.keys()].filter(isTool).filter(toolId => !knownToolIds.has(toolId))
  return ok(
    [...listed.data, ...otherToolIds.map(notConnected)].map(record => {
      const toolHere = toolsHere.get(record.toolId)
      return toolHere ? { ...record, here: toolHere } : record
    }),
  )
}

const notConnected = (toolId: ToolId): IntegrationRecord => ({
  toolId,
  name: TOOLS[toolId].name,
  status: 'disconnected',
  connectionType: TOOLS[toolId].connectionType,
  tokenExpiry: null,
  config: {},
  lastUsedAt: null,
  recentCalls: [],
})
