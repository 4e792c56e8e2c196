// The token with which other programs on this computer reach the MCP server. The user has copied it into their settings, so it stays
// the same until the user renews it. Each account has its own, and whoever has it works in the name of that account.

import { randomBytes } from 'node:crypto'
import { onceAtATime } from '../../core/once-at-a-time'
import { remember } from '../../core/process'
import { openSealedFile, writeSealedFile } from '../../core/sealed-file'
import { inTime } from '../../core/time-limit'
import { getAccountId, onSessionChange } from '../../session'
import { readEndpoint } from './endpoint'

const FILE = 'mcp-server-token.bin'
const LEAST_LENGTH = 16
/** How long a client waits for who is signed in, while the accounts service doesn't answer. */
const ACCOUNT_MS = 2000

interface SavedTokens {
  /** The account that was signed in last. Its token counts until it is known who is signed in now. */
  last: string | null
  /** The token of each account, by its id. */
  tokens: Record<string, string>
}

interface OwnToken {
  token: string
  /** The account that the token belongs to. Null until somebody has signed in. */
  account: string | null
}

let ownToken: OwnToken | null = null
/** Whether `ownToken` surely belongs to the account that is signed in now. */
let isCertain = false
/** How often somebody has signed in or out since the start. */
let sessionChanges = 0
let isWatching = false
let tellTokenSwitch: () => void = () => {}

/** The token that counts now, for showing it in Settings and for hiding it elsewhere. Null until the server was first started. */
export const currentToken = (): string | null => ownToken?.token ?? null

/** Has `run` called whenever another account has signed in, so that another token counts. */
export function onTokenSwitch(run: () => void): void {
  tellTokenSwitch = run
}

/** The token of the account that is signed in. It is created when there is none. */
export async function accountToken(): Promise<string> {
  watchSession()
  if (ownToken && isCertain) return ownToken.token
  return findAccountToken()
}

function watchSession(): void {
  if (isWatching) return
  isWatching = true
  onSessionChange(() => {
    sessionChanges++
    isCertain = false
    // At once, so that a program with the old token doesn't go on in the name of the new account.
    void accountToken().catch(() => {})
  })
}

const findAccountToken = onceAtATime(async (): Promise<string> => {
  const tokenBefore = ownToken?.token
  let changesBefore: number
  let account: string | null
  // When somebody signs in or out meanwhile, the answer is outdated, so it starts again.
  do {
    changesBefore = sessionChanges
    account = await signedInAccount()
    await useTokenOf(account)
  } while (changesBefore !== sessionChanges)

  isCertain = account !== null
  const { token } = ownToken!
  if (tokenBefore && tokenBefore !== token) tellTokenSwitch()
  return token
})

/** Makes the account's token the one that counts. Null when nobody knows who is signed in: then the last account's token stays. */
async function useTokenOf(account: string | null): Promise<void> {
  if (ownToken && (!account || ownToken.account === account)) return
  const saved = await readSaved()
  const owner = account ?? saved?.last ?? null
  const savedToken = owner && saved?.tokens[owner]
  setOwnToken({ token: savedToken || unownedToken(saved?.last) || newToken(), account: owner })
  await saveToken()
}

/** The token that belongs to no account yet. It goes to the first one that signs in. */
function unownedToken(lastAccount: string | null | undefined): string | null {
  if (ownToken) return ownToken.account ? null : ownToken.token
  return lastAccount ? null : tokenLeftBehind()
}

const signedInAccount = (): Promise<string | null> => inTime(ACCOUNT_MS, getAccountId())

export async function renewToken(): Promise<void> {
  await accountToken()
  setOwnToken({ token: newToken(), account: ownToken?.account ?? null })
  await saveToken()
}

const newToken = () => randomBytes(32).toString('base64url')

function setOwnToken(next: OwnToken): void {
  ownToken = next
  remember('MCP server token', next.token)
}

/** Null when the file can't be opened now, as while the key store is locked. It must not be overwritten then. */
async function readSaved(): Promise<SavedTokens | null> {
  const opened = await openSealedFile(FILE)
  if (!opened.ok) return null
  const { last = null, tokens = {} } = (opened.data ?? {}) as Partial<SavedTokens>
  return { last, tokens }
}

async function saveToken(): Promise<void> {
  const saved = await readSaved()
  if (!saved || !ownToken?.account) return
  const { token, account } = ownToken
  await writeSealedFile(FILE, {
    last: account,
    tokens: { ...saved.tokens, [account]: token },
  } satisfies SavedTokens)
}

/** The token in the bridge's file, which is still there when the application was killed. Without a key store, it is saved nowhere else. */
function tokenLeftBehind(): string | null {
  const { token } = readEndpoint()
  return typeof token === 'string' && token.length >= LEAST_LENGTH ? token : null
}
