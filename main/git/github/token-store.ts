// The tokens of the code hosts: sealed on disk, renewed before they expire, and known to nobody else. Whoever signs in to this
// application on the same computer has their own.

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
  /** When the user connected; renewals keep it. */
  obtainedAt: z.string().catch(() => new Date().toISOString()),
  refreshToken: text,
  expiresAt: text,
  refreshExpiresAt: text,
  /** Whose account of this application it belongs to. Older ones don't say. */
  owner: text,
})

export type GitHubToken = z.infer<typeof StoredToken>

/** By file, like those below. */
const renewals = new Map<string, Promise<GitHubToken | null>>()

async function placeOf(provider: ProviderId) {
  const { whose, kept: token, account } = await ownSignIn(whose => readFrom(fileOf(provider, whose)))
  return { file: fileOf(provider, whose), token, account }
}

const fileOf = (provider: ProviderId, whose: string) => `mcp-${provider}-token${whose}.bin`

/** Renewed first when it is about to expire. */
export async function readToken(provider: ProviderId): Promise<GitHubToken | null> {
  const token = await read(provider)
  return token && expiring(token) ? renew(provider, token.accessToken) : token
}

export const getToken = async (provider: ProviderId): Promise<string | null> =>
  (await readToken(provider))?.accessToken ?? null

export const hasToken = async (provider: ProviderId): Promise<boolean> => (await read(provider)) !== null

export async function setToken(provider: ProviderId, issued: IssuedToken): Promise<Result<null>> {
  const { file, account } = await placeOf(provider)
  return keepSignIn(file, { ...recordOf(issued), owner: account ?? undefined })
}

export async function clear(provider: ProviderId): Promise<void> {
  const { file } = await placeOf(provider)
  removeSealedFile(file)
}

/** Answers the token in effect afterwards. `stale` is the access token that no longer works, or soon won't. */
export async function renew(provider: ProviderId, stale: string): Promise<GitHubToken | null> {
  const { file } = await placeOf(provider)
  const running = renewals.get(file)
  if (running) return running
  const lock = join(shell().app.path('userData'), `${file}.lock`)
  const renewal = withLock(lock, () => renewNow(provider, stale)).finally(() => renewals.delete(file))
  renewals.set(file, renewal)
  return renewal
}

async function renewNow(provider: ProviderId, stale: string): Promise<GitHubToken | null> {
  const { file, token } = await placeOf(provider)
  const clientId = REMOTE[provider]?.clientId
  if (!token?.refreshToken || !clientId) return token
  // Another process has renewed it meanwhile.
  if (token.accessToken !== stale && !expiring(token)) return token
  const renewed = await refresh(clientId, token, token.refreshToken)
  // Meanwhile the user may have disconnected, or connected another account.
  const current = await read(provider)
  if (renewed === token || current?.accessToken !== token.accessToken) return current
  // Also when it can't be saved, with a full disk for one: the host no longer takes the one in the file.
  await keepSignIn(file, renewed)
  return renewed
}

/** The same record when there is nothing to store. */
async function refresh(clientId: string, token: GitHubToken, refreshToken: string): Promise<GitHubToken> {
  try {
    const { obtainedAt, owner } = token
    return { ...recordOf(await refreshAccessToken(clientId, refreshToken)), obtainedAt, owner }
  } catch (error) {
    if (!(error instanceof RefreshRejected)) return token
    return { ...token, refreshToken: undefined, refreshExpiresAt: undefined }
  }
}

const expiring = ({ refreshToken, expiresAt }: GitHubToken): boolean =>
  Boolean(refreshToken && expiresAt && Date.parse(expiresAt) - Date.now() < RENEW_BEFORE_MS)

const read = async (provider: ProviderId): Promise<GitHubToken | null> => (await placeOf(provider)).token

async function readFrom(file: string): Promise<GitHubToken | null> {
  const token = StoredToken.safeParse(await readSealedFile(file)).data
  return token ? hideInOutput(token) : null
}

function recordOf(issued: IssuedToken): GitHubToken {
  const after = (seconds?: number) => seconds && new Date(Date.now() + seconds * 1000).toISOString()
  return hideInOutput({
    accessToken: issued.accessToken,
    tokenType: issued.tokenType,
    scope: issued.scope,
    obtainedAt: new Date().toISOString(),
    refreshToken: issued.refreshToken,
    expiresAt: after(issued.expiresInSec) || undefined,
    refreshExpiresAt: after(issued.refreshTokenExpiresInSec) || undefined,
  })
}

/** No output shows it from now on. */
function hideInOutput(token: GitHubToken): GitHubToken {
  remember('GitHub token', token.accessToken)
  if (token.refreshToken) remember('GitHub refresh token', token.refreshToken)
  return token
}

// Keeps processes that share the user-data folder from doing the same thing at the same moment.

const STALE_MS = 30_000
const POLL_MS = 200

async function withLock<T>(file: string, work: () => Promise<T>): Promise<T> {
  let locked = take(file)
  while (locked === 'taken') {
    await wait(POLL_MS)
    locked = take(file)
  }
  try {
    return await work()
  } finally {
    if (locked === 'mine') rmSync(file, { force: true })
  }
}

/** "impossible" in a folder that can't be written to: the work is then done all the same. */
function take(file: string): 'mine' | 'taken' | 'impossible' {
  try {
    closeSync(openSync(file, 'wx'))
    return 'mine'
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return 'impossible'
  }
  // The process that made a lock this old has crashed.
  const since = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
  if (Date.now() - since > STALE_MS) rmSync(file, { force: true })
  return 'taken'
}
