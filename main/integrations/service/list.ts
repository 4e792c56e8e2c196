// All tools of the workspace, GitHub among them.

import { setTimeout as wait } from 'node:timers/promises'
import { isTool, TOOLS, type ToolId } from '../../../common/tools'
import { getShellEnv } from '../../core/process'
import { ok, type Result } from '../../core/result'
import { call } from '../../session'
import { syncGitHub } from '../code-hosts/mirror'
import { laterAreas } from '../later-areas'
import type { IntegrationRecord, ListedIntegration } from '../records'

const GITHUB_SYNC_WAIT_MS = 3000

export async function list(): Promise<Result<IntegrationRecord[]>> {
  // A look at GitHub that takes longer goes on.
  await Promise.race([syncGitHub(), wait(GITHUB_SYNC_WAIT_MS, undefined, { ref: false })])
  return call('GET', '/integrations')
}

/** For the screens: with what this computer has of them, also where the workspace has no record. */
export async function listHere(): Promise<Result<ListedIntegration[]>> {
  const [listed, here] = await Promise.all([list(), getShellEnv().then(laterAreas().toolsHere)])
  if (!listed.ok) return listed
  const known = new Set(listed.data.map(({ toolId }) => toolId))
  const others = [...here.keys()].filter(isTool).filter(toolId => !known.has(toolId))
  return ok(
    [...listed.data, ...others.map(notConnected)].map(record => {
      const stands = here.get(record.toolId)
      return stands ? { ...record, here: stands } : record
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
