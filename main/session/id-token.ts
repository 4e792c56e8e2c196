// Where everything that asks the services gets its token, and hears that somebody else is signed in. This file knows nothing of
// signing in, which uses the same clients: `setIdTokenSource` hands in where the tokens come from.

import { decodeJwt } from './account/claims'
import { listeners } from './listeners'
import type { GetIdToken, OnSessionChange } from './session-types'

let tokenSource: GetIdToken = async () => null
const sessionChanges = listeners('Session change')
const userChanges = listeners('Another user')
/** The last token that anybody got, and whose it is. It stays after signing out. */
let lastToken: { token: string; user: unknown } | null = null

export const getIdToken: GetIdToken = async refusedToken => {
  const token = await tokenSource(refusedToken)
  if (token && token !== lastToken?.token) noteToken(token)
  return token
}

/**
 * Called when another user has signed in than the one before, and not when the same one is back. It comes before anything is
 * sent in the new user's name.
 */
export const onAnotherUser = userChanges.add

/** The user's id, from the token itself: so it is known before any service has answered. Null: nobody is signed in. */
export async function getAccountId(): Promise<string | null> {
  const token = await getIdToken()
  const user = token && userOf(token)
  return typeof user === 'string' && user ? user : null
}

/** The id of the user who was signed in last. It is also known offline, since nobody is asked. */
export function lastAccountId(): string | null {
  const user = lastToken?.user
  return typeof user === 'string' && user ? user : null
}

function userOf(token: string): unknown {
  const { user_id, sub } = decodeJwt(token)
  return user_id ?? sub
}

function noteToken(token: string): void {
  const user = userOf(token)
  const isAnotherUser = lastToken !== null && lastToken.user !== user
  lastToken = { token, user }
  if (isAnotherUser) userChanges.tell()
}

export function setIdTokenSource(getToken: GetIdToken): void {
  tokenSource = getToken
}

export const onSessionChange: OnSessionChange = sessionChanges.add

/** To be called after every sign-in and sign-out. */
export const sessionChanged = (): void => sessionChanges.tell()
