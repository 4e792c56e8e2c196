// The token that other programs on this computer send. It stands in their own settings, so it stays until the user wants
// another. Every account has its own: who was given it works in that account's name, and in nobody else's.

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

interface Saved {
  /** Who was signed in last: their token counts until it is known who is now. */
  last: string | null
  tokens: Record<string, string>
}

interface Held {
  token: string
  /** Null until somebody has signed in. */
  account: string | null
}

let ownToken: Held | null = null
/** Whether it is the token of whoever is signed in at this moment. */
let isCertain = false
let sessions = 0
let watching = false
let switched: () => void = () => {}

/** For those who keep it out of what they show. Null until the server has started for the first time. */
export const currentToken = (): string | null => ownToken?.token ?? null

/** When somebody else has signed in: from now on their token counts. */
export function onTokenSwitch(run: () => void): void {
  switched = run
}

/** That of whoever is signed in, made when they have none. */
export async function accountToken(): Promise<string> {
  watchSession()
  if (ownToken && isCertain) return ownToken.token
  return find()
}

function watchSession(): void {
  if (watching) return
  watching = true
  onSessionChange(() => {
    sessions++
    isCertain = false
    // A program in use by the one before must not go on in the name of the next.
    void accountToken().catch(() => {})
  })
}

const find = onceAtATime(async (): Promise<string> => {
  const before = ownToken?.token
  let session: number
  let account: string | null
  do {
    session = sessions
    account = await signedIn()
    await take(account)
  } while (session !== sessions)
  isCertain = account !== null
  const { token } = ownToken!
  if (before && before !== token) switched()
  return token
})

/** Until it is known who is signed in, it stays that of whoever was before. */
async function take(account: string | null): Promise<void> {
  if (ownToken && (!account || ownToken.account === account)) return
  const saved = await readSaved()
  const owner = account ?? saved?.last ?? null
  // Without a key store there is only what an application left that didn't end cleanly.
  const ofNobody = ownToken ? !ownToken.account && ownToken.token : !saved?.last && leftToken()
  hold({ token: (owner && saved?.tokens[owner]) || ofNobody || newToken(), account: owner })
  await save()
}

const signedIn = (): Promise<string | null> => inTime(ACCOUNT_MS, getAccountId())

export async function renewToken(): Promise<void> {
  await accountToken()
  hold({ token: newToken(), account: ownToken?.account ?? null })
  await save()
}

const newToken = () => randomBytes(32).toString('base64url')

function hold(next: Held): void {
  ownToken = next
  remember('MCP server token', next.token)
}

/** Null: it can't be opened, though it may be later. */
async function readSaved(): Promise<Saved | null> {
  const opened = await openSealedFile(FILE)
  if (!opened.ok) return null
  const { last = null, tokens = {} } = (opened.data ?? {}) as Partial<Saved>
  return { last, tokens }
}

async function save(): Promise<void> {
  const saved = await readSaved()
  if (!saved || !ownToken?.account) return
  const { token, account } = ownToken
  await writeSealedFile(FILE, {
    last: account,
    tokens: { ...saved.tokens, [account]: token },
  } satisfies Saved)
}

function leftToken(): string | null {
  const { token } = readEndpoint()
  return typeof token === 'string' && token.length >= LEAST_LENGTH ? token : null
}
