// Connects the code hosts that a project's repository can be on. So far that is only GitHub. The messages of code hosts are in
// Portuguese, here and in `handlers.ts`.

import { fail, ok, type Result } from '../../core/result'
import { type GitHubMirror, github } from '../../git'
import type { ProviderId } from '../../git/github'
import type { CodeHostState, StartedCodeHostConnection } from '../answers'

/** Null when no code host has that id. */
export const codeHost = (id: unknown) => github.PROVIDERS.find(provider => provider.id === id) ?? null

export const listCodeHosts = (): Promise<CodeHostState[]> =>
  Promise.all(github.PROVIDERS.map(({ id }) => stateOf(id)))

async function stateOf(id: ProviderId): Promise<CodeHostState> {
  const provider = github.PROVIDERS.find(each => each.id === id)!
  const connected = provider.supported && (await github.hasToken(id))
  return { ...provider, status: connected ? 'connected' : 'not_connected' }
}

/** `mirror` tells the workspace what has changed here. */
export async function startConnect(
  id: ProviderId,
  mirror: GitHubMirror,
): Promise<Result<StartedCodeHostConnection>> {
  const support = checkSupport(id)
  if (!support.ok) return support
  const started = await github.startConnect()
  if (!started.ok) return fail('connect_failed', started.error.message)
  // The stored token still works, so there is nothing to approve. But the workspace may not have heard of it.
  if (started.data.reused) await mirror.catchUp()
  return started
}

/** Answers once the user has approved the access on the code host's page, or has refused it. */
export async function finishConnect(id: ProviderId, mirror: GitHubMirror): Promise<Result<CodeHostState>> {
  const support = checkSupport(id)
  if (!support.ok) return support
  const connected = await github.finishConnect()
  if (connected.ok) {
    await mirror.mirrorConnected(connected.data)
    return ok(await stateOf(id))
  }
  const { code, message } = connected.error
  return code === 'not_pending'
    ? fail('no_pending', 'Nenhuma autorização em andamento. Tente novamente.')
    : fail('connect_failed', message)
}

export const cancelConnect = (id: ProviderId): void => {
  if (id === 'github') github.cancelConnect()
}

export async function disconnect(id: ProviderId, mirror: GitHubMirror): Promise<CodeHostState> {
  await github.clear(id)
  if (id === 'github') await mirror.mirrorDisconnected()
  return stateOf(id)
}

/** Fails with a message when the code host can't be connected by this version of the application. */
function checkSupport(id: ProviderId): Result<null> {
  const { label, supported } = github.PROVIDERS.find(each => each.id === id)!
  if (!supported) return fail('not_supported', `${label} ainda não é suportado.`)
  if (github.REMOTE[id]?.clientId) return ok(null)
  return fail('config_missing', `O client_id do OAuth App do ${label} não está configurado.`)
}

export const messageOf = (error: unknown): string =>
  (error as Error | null)?.message || 'Ocorreu um erro inesperado.'
