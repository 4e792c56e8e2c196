// The connection to GitHub is kept with the settings for repositories, wherever the user has made it. This copies it into the
// workspace's list of tools, so that all screens say the same about it.

import type { GitHubStatus } from '../../../common/connections'
import { config } from '../../core/config'
import { OS } from '../../core/platform'
import { type GitHubMirror, github } from '../../git'
import { activeWorkspaceId, call } from '../../session'
import { get, recordCheck, recordPath } from '../service/workspace-records'

/** The list of tools is asked for often, but the connection is only copied again after this time. */
const SYNC_AGAIN_AFTER_MS = 60_000

/** The list has two tools for the one connection to GitHub. */
export type GitHubTool = 'github' | 'github_actions'

export const gitHubMirror: GitHubMirror = {
  async catchUp() {
    if (!(await isKnownToWorkspace())) await gitHubMirror.mirrorConnected(await github.status())
  },

  mirrorConnected: status => mirrorTool('github', status),

  async mirrorDisconnected() {
    for (const tool of ['github', 'github_actions']) {
      const storedRecord = await get(tool)
      if (storedRecord.ok && storedRecord.data.status !== 'disconnected') {
        await call('DELETE', recordPath(tool))
      }
    }
  },
}

/** Notes down in the workspace that one of the two tools is connected. */
export async function mirrorTool(tool: GitHubTool, status: GitHubStatus): Promise<void> {
  if (!status.valid) return
  await recordCheck(tool, { ok: true, latencyMs: null, message: describeGitHub(tool, status) })
  // GitHub’s tokens renew themselves, so there is no day on which the connection ends.
  const config = gitHubRows(tool, status)
  const record = { connectionType: 'api', status: 'connected', tokenExpiry: null, config }
  await call('PUT', recordPath(tool), record)
}

/** When each workspace was last told, by its id. Whoever asks meanwhile waits for the same work. */
const lastSyncs = new Map<string | null, { at: number; syncing: Promise<void> }>()

/** Puts GitHub back into the workspace's list, when it is missing there although it is connected on this computer. */
export function syncGitHub(): Promise<void> {
  const workspace = activeWorkspaceId()
  const lastSync = lastSyncs.get(workspace)
  if (lastSync && Date.now() - lastSync.at < SYNC_AGAIN_AFTER_MS) return lastSync.syncing
  const syncing = sync().catch(() => {})
  lastSyncs.set(workspace, { at: Date.now(), syncing })
  return syncing
}

/** Tells the workspace of a GitHub connection that it doesn't know yet. */
async function sync(): Promise<void> {
  if (await github.hasToken('github')) await gitHubMirror.catchUp()
}

/** True as well when the workspace can't be asked: then it couldn't be told anything either. */
async function isKnownToWorkspace(): Promise<boolean> {
  const record = await get('github')
  return record.ok ? record.data.status !== 'disconnected' : record.error.code !== 'not_found'
}

/** The state of the connection in a sentence: "GitHub accepted the token · 12 repositories". */
export function describeGitHub(
  tool: GitHubTool,
  { valid, connected, repoCount, error }: GitHubStatus,
): string {
  const isActions = tool === 'github_actions'
  if (valid) {
    const reach =
      repoCount === null
        ? 'its repositories'
        : `${repoCount} ${repoCount === 1 ? 'repository' : 'repositories'}`
    const accepted = isActions ? 'GitHub Actions can use the token' : 'GitHub accepted the token'
    return error ? `${accepted} · ${reach}. ${error}` : `${accepted} · ${reach}`
  }
  if (connected) return error ?? 'GitHub didn’t accept the stored token.'
  const where = isActions
    ? 'Connect GitHub Actions here — it uses the same token as Settings › Repository providers.'
    : 'Connect it here or in Settings › Repository providers.'
  return `GitHub isn’t connected on ${OS.thisDevice}. ${where}`
}

/** The rows of the tool's card, by their labels. */
export const gitHubRows = (
  tool: GitHubTool,
  { scopes, repoCount }: GitHubStatus,
): Record<string, string> => ({
  url: config().githubApiUrl,
  auth: 'OAuth App · device flow',
  ...(scopes.length > 0 && { scopes: scopes.join(', ') }),
  ...(repoCount !== null && { repositories: String(repoCount) }),
  ...(tool === 'github_actions' && { ci: 'workflow runs and jobs' }),
})
