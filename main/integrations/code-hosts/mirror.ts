// GitHub is connected in Settings. The workspace hears of it as of every other tool, so that all screens say the same.

import type { GitHubStatus } from '../../../common/connections'
import { config } from '../../core/config'
import { OS } from '../../core/platform'
import { type GitHubMirror, github } from '../../git'
import { activeWorkspaceId, call } from '../../session'
import { getRecord, recordCheck, recordPath } from '../service/workspace-records'

/** How often GitHub is asked about a connection that the workspace can't be told of. */
const SYNC_AGAIN_AFTER_MS = 60_000

/** Both are one connection. */
export type GitHubTool = 'github' | 'github_actions'

export const gitHubMirror: GitHubMirror = {
  async catchUp() {
    if (!(await isKnownToWorkspace())) await gitHubMirror.mirrorConnected(await github.status())
  },

  mirrorConnected: status => mirrorTool('github', status),

  async mirrorDisconnected() {
    for (const tool of ['github', 'github_actions']) {
      const storedRecord = await getRecord(tool)
      if (storedRecord.ok && storedRecord.data.status !== 'disconnected') {
        await call('DELETE', recordPath(tool))
      }
    }
  },
}

/** Tells the workspace of one of the two. */
export async function mirrorTool(tool: GitHubTool, status: GitHubStatus): Promise<void> {
  if (!status.valid) return
  await recordCheck(tool, { ok: true, latencyMs: null, message: describeGitHub(tool, status) })
  // GitHub’s tokens renew themselves: none is known to end.
  const config = gitHubRows(tool, status)
  const record = { connectionType: 'api', status: 'connected', tokenExpiry: null, config }
  await call('PUT', recordPath(tool), record)
}

const lastSyncs = new Map<string | null, { at: number; syncing: Promise<void> }>()

/** For a connection that is older than the workspace's list, or that a colleague has taken off it. */
export function syncGitHub(): Promise<void> {
  const workspace = activeWorkspaceId()
  const lastSync = lastSyncs.get(workspace)
  if (lastSync && Date.now() - lastSync.at < SYNC_AGAIN_AFTER_MS) return lastSync.syncing
  const syncing = tellWorkspaceIfConnected().catch(() => {})
  lastSyncs.set(workspace, { at: Date.now(), syncing })
  return syncing
}

async function tellWorkspaceIfConnected(): Promise<void> {
  if (await github.hasToken('github')) await gitHubMirror.catchUp()
}

/** Also when the workspace can't be asked: then it can't be told either. */
async function isKnownToWorkspace(): Promise<boolean> {
  const record = await getRecord('github')
  return record.ok ? record.data.status !== 'disconnected' : record.error.code !== 'not_found'
}

/** How the connection stands, in a sentence. */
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
    return `${accepted} · ${reach}${error ? `. ${error}` : ''}`
  }
  if (connected) return error ?? 'GitHub didn’t accept the stored token.'
  const where = isActions
    ? 'Connect GitHub Actions here — it uses the same token as Settings › Repository providers.'
    : 'Connect it here or in Settings › Repository providers.'
  return `GitHub isn’t connected on ${OS.thisDevice}. ${where}`
}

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
