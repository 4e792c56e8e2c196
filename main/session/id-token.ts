// Where everything that asks the services gets its token, and hears that somebody else is signed in. Signing in
// itself stands above the clients that need this, and hands itself in.

import { decodeJwt } from './account/claims'
import { listeners } from './listeners'
import type { GetIdToken, OnSessionChange } from './session-types'

let source: GetIdToken = async () => null
const changes = listeners('Session change')
const newcomers = listeners('Another user')
let last: { token: string; user: unknown } | null = null

export const getIdToken: GetIdToken = async refused => {
  const token = await source(refused)
  if (token && token !== last?.token) notice(token)
  return token
}

/** Before anything is sent in the name of another user than the one before; not when the same one is back. */
export const onAnotherUser = newcomers.add

/** Known from the token itself, before any service has said who it is. Null: nobody is signed in. */
export async function getAccountId(): Promise<string | null> {
  const token = await getIdToken()
  const user = token && userOf(token)
  return typeof user === 'string' && user ? user : null
}

/** The same without asking anybody, and also offline: who was signed in when it was last known. */
export function lastAccountId(): string | null {
  const user = last?.user
  return typeof user === 'string' && user ? user : null
}

function userOf(token: string): unknown {
  const { user_id, sub } = decodeJwt(token)
  return user_id ?? sub
}

function notice(token: string): void {
  const before = last
  last = { token, user: userOf(token) }
  if (before && before.user !== last.user) newcomers.tell()
}

export function setIdTokenSource(getToken: GetIdToken): void {
  source = getToken
}

export const onSessionChange: OnSessionChange = changes.add

/** After every sign-in and sign-out. */
export const sessionChanged = (): void => changes.tell()
