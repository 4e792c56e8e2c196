// Connecting the code hosts that projects can come from. Only GitHub can be connected yet.

import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { type GitHubMirror, github } from '../../git'
import type { DeviceAuthorization, ProviderId } from '../../git/github'
import type { CodeHostState, StartedCodeHostConnection } from '../answers'
import { explainMcpError } from '../mcp-client'
import { withRemoteSession } from './session'

const pending = new Map<ProviderId, { device: DeviceAuthorization; stop: AbortController }>()

/** Null when no code host has that id. */
export const codeHost = (id: unknown) => github.PROVIDERS.find(provider => provider.id === id) ?? null

export const listCodeHosts = (): Promise<CodeHostState[]> =>
  Promise.all(github.PROVIDERS.map(({ id }) => stateOf(id)))

export async function stateOf(id: ProviderId): Promise<CodeHostState> {
  const provider = github.PROVIDERS.find(each => each.id === id)!
  const connected = Boolean(github.REMOTE[id]) && (await github.hasToken(id))
  return { ...provider, status: connected ? 'connected' : 'not_connected' }
}

export async function startConnect(
  id: ProviderId,
  mirror: GitHubMirror,
): Promise<Result<StartedCodeHostConnection>> {
  const settings = settingsOf(id)
  if (!settings.ok) return settings
  const { clientId, scope } = settings.data
  if ((await github.getToken(id)) && !(await refusalOf(id))) {
    await mirror.catchUp()
    return ok({ reused: true, userCode: '', verificationUri: '', expiresInSec: 0 })
  }
  try {
    const device = await github.requestDeviceCode(clientId, scope)
    pending.get(id)?.stop.abort()
    pending.set(id, { device, stop: new AbortController() })
    const { userCode, verificationUri, expiresInSec } = device
    shell()
      .system.openAddress(verificationUri)
      .catch(() => {})
    return ok({ userCode, verificationUri, expiresInSec })
  } catch (error) {
    return fail('connect_failed', messageOf(error))
  }
}

/** Waits for the user. */
export async function finishConnect(id: ProviderId, mirror: GitHubMirror): Promise<Result<CodeHostState>> {
  const settings = settingsOf(id)
  if (!settings.ok) return settings
  const mine = pending.get(id)
  if (!mine) return fail('no_pending', 'Nenhuma autorização em andamento. Tente novamente.')
  try {
    const issued = await github.pollForToken(settings.data.clientId, mine.device, mine.stop.signal)
    const saved = await github.setToken(id, issued)
    if (!saved.ok) return fail('connect_failed', saved.error.message)
    const refusal = await refusalOf(id)
    if (refusal) {
      github.clear(id)
      return fail('connect_failed', refusal)
    }
    await mirror.mirrorConnected(await github.status())
    return ok(await stateOf(id))
  } catch (error) {
    return fail('connect_failed', messageOf(error))
  } finally {
    if (pending.get(id) === mine) pending.delete(id)
  }
}

export const cancelConnect = (id: ProviderId): void => pending.get(id)?.stop.abort()

export async function disconnect(id: ProviderId, mirror: GitHubMirror): Promise<CodeHostState> {
  github.clear(id)
  if (id === 'github') await mirror.mirrorDisconnected()
  return stateOf(id)
}

function settingsOf(id: ProviderId): Result<{ clientId: string; scope: string }> {
  const { label } = github.PROVIDERS.find(each => each.id === id)!
  const remote = github.REMOTE[id]
  if (!remote || !github.ADAPTERS[id]) return fail('not_supported', `${label} ainda não é suportado.`)
  const { clientId, scope } = remote
  if (clientId) return ok({ clientId, scope })
  return fail('config_missing', `O client_id do OAuth App do ${label} não está configurado.`)
}

/** Why the stored token can't be used; null when it can. */
async function refusalOf(id: ProviderId): Promise<string | null> {
  try {
    await withRemoteSession(id, session => github.ADAPTERS[id]!.verify(session))
    return null
  } catch (error) {
    return explainMcpError(error)
  }
}

export const messageOf = (error: unknown): string =>
  (error as Error | null)?.message || 'Ocorreu um erro inesperado.'
