// Which agents have said themselves that nobody is signed in to them, so that the next stage says it before it begins.

import type { AgentTurnResult } from '../turn'

const signedOut = new Set<string>()

export const isSignedOut = (toolId: string): boolean => signedOut.has(toolId)

export const noteAccount = (toolId: string, { isSignedIn }: { isSignedIn: boolean }): void => {
  if (isSignedIn) signedOut.delete(toolId)
  else signedOut.add(toolId)
}

/** Turns on the platform's models tell nothing of the user's own account. */
export function noteSignIn({ ok, code, engine, plovin }: AgentTurnResult): void {
  if (plovin) return
  if (ok || code === 'signed_out') noteAccount(engine, { isSignedIn: ok })
}
