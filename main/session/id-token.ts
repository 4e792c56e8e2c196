// Where everything that asks the services gets its token, and hears that somebody else is signed in. Signing in
// itself stands above the clients that need this, and hands itself in.

import type { GetIdToken, OnSessionChange } from './session-types'

let source: GetIdToken = async () => null
const listeners = new Set<() => void>()

export const getIdToken: GetIdToken = () => source()

export function setIdTokenSource(getToken: GetIdToken): void {
  source = getToken
}

export const onSessionChange: OnSessionChange = listener => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Tells them one after another, in the order in which they subscribed. */
export function sessionChanged(): void {
  for (const listener of listeners) {
    try {
      listener()
    } catch (error) {
      console.error('[plovin] After a change of session:', error)
    }
  }
}
