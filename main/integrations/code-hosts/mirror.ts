// GitHub is connected in Settings. The workspace hears of it as of every other tool, so that all screens say the same.

import { config } from '../../core/config'
import { type GitHubMirror, github } from '../../git'
import type { GitHubStatus } from '../../git/github'
import { activeWorkspaceId, call } from '../../session'
import { check, get, recordPath } from '../service/workspace-records'

/** How often GitHub is asked about a connection that the workspace can't be told of. */
const AGAIN_MS = 60_000

export const gitHubMirror: GitHubMirror = {
  async catchUp() {
    if (!(await isKnown())) await gitHubMirror.mirrorConnected(await github.status())
  },

  async mirrorConnected(status) {
    if (!status.valid) return
    await check('github', {
      ok: true,
      latencyMs: null,
      message: `GitHub accepted the token · ${reach(status)}`,
    })
    // GitHub’s tokens renew themselves: none is known to end.
    const record = { connectionType: 'api', status: 'connected', tokenExpiry: null, config: rows(status) }
    await call('PUT', recordPath('github'), record)
  },

  async mirrorDisconnected() {
    for (const tool of ['github', 'github_actions']) {
      const known = await get(tool)
      if (known.ok && known.data.status !== 'disconnected') await call('DELETE', recordPath(tool))
    }
  },
}

const tried = new Map<string | null, { at: number; done: Promise<void> }>()

/** For a connection that is older than the workspace's list, or that a colleague has taken off it. */
export function syncGitHub(): Promise<void> {
  const workspace = activeWorkspaceId()
  const last = tried.get(workspace)
  if (last && Date.now() - last.at < AGAIN_MS) return last.done
  const done = sync().catch(() => {})
  tried.set(workspace, { at: Date.now(), done })
  return done
}

async function sync(): Promise<void> {
  if (await github.hasToken('github')) await gitHubMirror.catchUp()
}

/** Also when the workspace can't be asked: then it can't be told either. */
async function isKnown(): Promise<boolean> {
  const record = await get('github')
  return record.ok ? record.data.status !== 'disconnected' : record.error.code !== 'not_found'
}

const reach = ({ repoCount }: GitHubStatus) =>
  repoCount === null ? 'its repositories' : `${repoCount} ${repoCount === 1 ? 'repository' : 'repositories'}`

const rows = ({ scopes, repoCount }: GitHubStatus) => ({
  url: config().githubApiUrl,
  auth: 'OAuth App · device flow',
  ...(scopes.length > 0 && { scopes: scopes.join(', ') }),
  ...(repoCount !== null && { repositories: String(repoCount) }),
})
