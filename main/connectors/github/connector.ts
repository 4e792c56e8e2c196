// GitHub and GitHub Actions under Integrations. Both use the same connection, which is also the one of the repositories.

import type { ConnectorStatus } from '../../../common/connections'
import { config } from '../../core/config'
import { timed } from '../../core/time-limit'
import { github } from '../../git'
import {
  blankStatus,
  type Connector,
  describeGitHub,
  type GitHubTool,
  gitHubMirror,
  gitHubRows,
  mirrorTool,
} from '../../integrations'

export const gitHubConnector = (toolId: GitHubTool): Connector => ({
  status: () => statusOf(toolId),
  async test() {
    const { latencyMs, ...status } = await timed(() => statusOf(toolId))
    const ok = status.authorized
    // Everybody signs in to GitHub on their own computer, so this result says nothing about others.
    return { ok, onlyHere: true, latencyMs, message: describeGitHub(toolId, status.github!), status }
  },
  configFor: ({ github: connection }) => (connection?.valid ? gitHubRows(toolId, connection) : {}),
  authorizeCommand: 'authorize github.com',
  authorize: (signal, prompt) => authorize(toolId, signal, prompt),
  async forget() {
    // GitHub Actions has no connection of its own: without it, GitHub goes on with the token.
    if (toolId === 'github_actions' || !(await github.hasToken('github'))) return
    await github.disconnect()
    await gitHubMirror.mirrorDisconnected()
  },
})

async function statusOf(toolId: GitHubTool): Promise<ConnectorStatus> {
  const connection = await github.status()
  const refused = connection.connected && !connection.valid
  return blankStatus({
    toolId,
    kind: 'repo',
    transport: 'http',
    serverUrl: config().githubApiUrl,
    authorized: connection.valid,
    error: refused ? (connection.error ?? 'The stored token can’t be used.') : null,
    github: connection,
  })
}

/** The user enters a code on GitHub's page, which opens by itself. */
async function authorize(
  toolId: GitHubTool,
  signal: AbortSignal,
  prompt: (url: string, code: string | null) => void,
) {
  const failure = (message: string) => ({
    ok: false,
    message: message || 'GitHub didn’t finish the authorization.',
  })
  const started = await github.startConnect()
  if (!started.ok) return failure(started.error.message)

  const { reused, verificationUri, userCode } = started.data
  if (!reused) {
    prompt(verificationUri, userCode)
    signal.addEventListener('abort', github.cancelConnect, { once: true })
    if (signal.aborted) github.cancelConnect()
    const finished = await github.finishConnect()
    signal.removeEventListener('abort', github.cancelConnect)
    if (!finished.ok) return failure(finished.error.message)
  }

  const connection = await github.status()
  await mirrorTool(toolId, connection)
  // The connection that GitHub Actions uses is GitHub's own: the workspace has to know of that one, too.
  if (toolId !== 'github') await gitHubMirror.catchUp()
  return { ok: true, message: describeGitHub(toolId, connection) }
}
