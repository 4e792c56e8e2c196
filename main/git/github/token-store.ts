// Keeps the tokens of code hosts, sealed on disk, and renews them before they expire. Each account of this application
// has its own on the same computer.

import { closeSync, openSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { z } from 'zod'
import { remember } from '../../core/process'
import type { Result } from '../../core/result'
import { keepSignIn, readSealedFile, removeSealedFile } from '../../core/sealed-file'
import { shell } from '../../core/shell'
import { ownSignIn } from '../../session'
import { type IssuedToken, RefreshRejected, refreshAccessToken } from './device-flow'
import { type ProviderId, REMOTE } from './providers'

const RENEW_BEFORE_MS = 15 * 60_000

const text = z.string().optional().catch(undefined)

const StoredToken = z.object({
  accessToken: z.string().min(1),
  tokenType: text,
  scope: text,
  /** When the user connected. A renewal doesn't change it. */
  obtainedAt: z.string().catch(() => new Date().toISOString()),
  refreshToken: text,
  expiresAt: text,
  refreshExpiresAt: text,
  /** The account of this application that it belongs to. Undefined: nobody was known to be signed in. */
  owner: text,
})

export type GitHubToken = z.infer<typeof StoredToken>

/** Renewals that are under way, by the token's file. */
const renewals = new Map<string, Promise<GitHubToken | null>>()

/** The token of the account that is signed in to this application, and the file for it. */
async function ownPlace(provider: ProviderId) {
  const { whose, kept: token, account } = await ownSignIn(whose => readFrom(fileOf(provider, whose)))
  return { file: fileOf(provider, whose), token, account }
}

/** `whose` tells the files of several people on one computer apart. It is empty for the first of them. */
const fileOf = (provider: ProviderId, whose: string) => `mcp-${provider}-token${whose}.bin`

/** The stored token, renewed first when it is about to expire. */
export async function readToken(provider: ProviderId): Promise<GitHubToken | null> {
  const token = await readStoredToken(provider)
  return token && expiring(token) ? renew(provider, token.accessToken) : token
}

export const getToken = async (provider: ProviderId): Promise<string | null> =>
  (await readToken(provider))?.accessToken ?? null

export const hasToken = async (provider: ProviderId): Promise<boolean> =>
  (await readStoredToken(provider)) !== null

export async function setToken(provider: ProviderId, issued: IssuedToken): Promise<Result<null>> {
  const { file, account } = await ownPlace(provider)
  return keepSignIn(file, { ...recordOf(issued), owner: account ?? undefined })
}

/** Forgets the token. */
export async function clear(provider: ProviderId): Promise<void> {
  const { file } = await ownPlace(provider)
  removeSealedFile(file)
}

/** Renews the token `stale`, which no longer works or soon won't. Gives the one that is valid afterwards. */
export async function renew(provider: ProviderId, stale: string): Promise<GitHubToken | null> {
  const { file } = await ownPlace(provider)
  const running = renewals.get(file)
  if (running) return running
  const lock = join(shell().app.path('userData'), `${file}.lock`)
  const renewal = withLock(lock, () => renewLocked(provider, stale)).finally(() => renewals.delete(file))
  renewals.set(file, renewal)
  return renewal
}

/** Renews the token while no other process does. */
async function renewLocked(provider: ProviderId, stale: string): Promise<GitHubToken | null> {
  const { file, token } = await ownPlace(provider)
  const clientId = REMOTE[provider]?.clientId
  if (!token?.refreshToken || !clientId) return token
  // Another process has renewed it meanwhile.
  if (token.accessToken !== stale && !expiring(token)) return token
  const renewed = await refreshed(clientId, token, token.refreshToken)
  // Meanwhile the user may have disconnected, or connected another account.
  const current = await readStoredToken(provider)
  if (renewed === token || current?.accessToken !== token.accessToken) return current
  // Given also when it can't be saved, as on a full disk: the host no longer accepts the old one.
  await keepSignIn(file, renewed)
  return renewed
}

/**
 * Asks the code host for a new token. Gives the same object when that has failed and may work later. When the host
 * refuses the refresh token, the record loses it, so that nobody tries again.
 */
async function refreshed(clientId: string, token: GitHubToken, refreshToken: string): Promise<GitHubToken> {
  try {
    const { obtainedAt, owner } = token
    return { ...recordOf(await refreshAccessToken(clientId, refreshToken)), obtainedAt, owner }
  } catch (error) {
    if (!(error instanceof RefreshRejected)) return token
    return { ...token, refreshToken: undefined, refreshExpiresAt: undefined }
  }
}

/** Whether the token has to be renewed, as it ends soon. */
const expiring = ({ refreshToken, expiresAt }: GitHubToken): boolean =>
  Boolean(refreshToken && expiresAt && Date.parse(expiresAt) - Date.now() < RENEW_BEFORE_MS)

const readStoredToken = async (provider: ProviderId): Promise<GitHubToken | null> =>
  (await ownPlace(provider)).token

async function readFrom(file: string): Promise<GitHubToken | null> {
  const token = StoredToken.safeParse(await readSealedFile(file)).data
  return token ? hideInOutput(token) : null
}

/** The form in which a token is stored. */
function recordOf(issued: IssuedToken): GitHubToken {
  const timeIn = (seconds?: number) => seconds && new Date(Date.now() + seconds * 1000).toISOString()
  return hideInOutput({
    accessToken: issued.accessToken,
    tokenType: issued.tokenType,
    scope: issued.scope,
    obtainedAt: new Date().toISOString(),
    refreshToken: issued.refreshToken,
    expiresAt: timeIn(issued.expiresInSec) || undefined,
    refreshExpiresAt: timeIn(issued.refreshTokenExpiresInSec) || undefined,
  })
}

/** Has the token masked in all logs and messages from now on. */
function hideInOutput(token: GitHubToken): GitHubToken {
  remember('GitHub token', token.accessToken)
  if (token.refreshToken) remember('GitHub refresh token', token.refreshToken)
  return token
}

// A lock file keeps several processes with the same user-data folder from renewing a token at the same time: the second
// would fail.

const STALE_LOCK_MS = 30_000
const POLL_MS = 200

async function withLock<T>(file: string, work: () => Promise<T>): Promise<T> {
  let locked = tryLock(file)
  while (locked === 'taken') {
    await wait(POLL_MS)
    locked = tryLock(file)
  }
  try {
    return await work()
  } finally {
    if (locked === 'mine') rmSync(file, { force: true })
  }
}

/** Tries to make the lock file. "impossible": the folder can't be written to, and the work is done without a lock. */
function tryLock(file: string): 'mine' | 'taken' | 'impossible' {
  try {
    closeSync(openSync(file, 'wx'))
    return 'mine'
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return 'impossible'
  }
  // The process that made a lock this old has crashed.
  const lockedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
  if (Date.now() - lockedAt > STALE_LOCK_MS) rmSync(file, { force: true })
  return 'taken'
}
