// Where everything that asks the services gets its token, and hears that somebody else is signed in. Signing in
// itself stands above the clients that need this, and hands itself in.

import { listeners } from './listeners'
import type { GetIdToken, OnSessionChange } from './session-types'

let source: GetIdToken = async () => null
const changes = listeners('Session change')

export const getIdToken: GetIdToken = () => source()

export function setIdTokenSource(getToken: GetIdToken): void {
  source = getToken
}

export const onSessionChange: OnSessionChange = changes.add

/** After every sign-in and sign-out. */
export const sessionChanged = (): void => changes.tell()
