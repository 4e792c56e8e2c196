// Stores the access that the user has given to this application at each hosted server. It is encrypted on disk, and never leaves
// this computer.

import type { OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { remember } from '../../core/process'
import { lastAccountId, ownSignIn } from '../../session'
import { clearSealed, keepSealedSignIn, readSealed } from '../sealed'

interface OAuthGrant {
  /** The id under which the server has registered this application. */
  client?: OAuthClientInformationMixed
  tokens?: OAuthTokens
  tokensIssuedAt?: string
  /** The secret with which the application proves that it has begun the authorization in progress. */
  verifier?: string
  discovery?: OAuthDiscoveryState
  /** The user of this application that the authorization belongs to. */
  owner?: string
}

const KIND = 'oauth'

/** The last change of each tool's grant. The next one waits for it, so that none is lost. */
const lastChanges = new Map<string, Promise<unknown>>()

/** `whose` tells the files of several people on one computer apart. It is empty for the first of them. */
const storedGrant = (toolId: string, user: string | null) =>
  ownSignIn(async whose => {
    const stored = await readSealed(toolId, KIND + whose)
    return stored && typeof stored === 'object' ? (stored as OAuthGrant) : null
  }, user)

/**
 * `user` is the person that the grant belongs to, here and in the functions below. Work that takes a while names the person with
 * whom it began, since somebody else may have signed in meanwhile.
 */
export async function readGrant(toolId: string, user = lastAccountId()): Promise<OAuthGrant> {
  const grant = (await storedGrant(toolId, user)).kept ?? {}
  for (const token of [grant.tokens?.access_token, grant.tokens?.refresh_token]) {
    if (typeof token === 'string') remember(`${toolId} token`, token)
  }
  return grant
}

/** Throws a sentence for the user when the change can't be written to disk. Until the application ends, it counts all the same. */
export function changeGrant(
  toolId: string,
  change: (grant: OAuthGrant) => OAuthGrant,
  user = lastAccountId(),
): Promise<void> {
  const next = (lastChanges.get(toolId) ?? Promise.resolve())
    .catch(() => {})
    .then(async () => {
      const { whose, kept, account } = await storedGrant(toolId, user)
      const changed = { ...change(kept ?? {}), owner: account ?? kept?.owner }
      const saved = await keepSealedSignIn(toolId, KIND + whose, changed)
      if (!saved.ok) throw new Error(saved.error.message)
    })
  lastChanges.set(toolId, next)
  return next
}

export async function clearGrant(toolId: string, user = lastAccountId()): Promise<void> {
  const { whose } = await storedGrant(toolId, user)
  clearSealed(toolId, KIND + whose)
}

export const withTokens = (grant: OAuthGrant, tokens: OAuthTokens): OAuthGrant => ({
  ...grant,
  tokens,
  tokensIssuedAt: new Date().toISOString(),
})
