// Which agents have said in their last turn that nobody is signed in to them, so that the next stage says it before it begins.

import type { AgentTurnResult } from '../turn'

const signedOut = new Set<string>()

export const isSignedOut = (toolId: string): boolean => signedOut.has(toolId)

export const signedIn = (toolId: string): void => void signedOut.delete(toolId)

/** Turns on the platform's models tell nothing of the user's own account. */
export function noteSignIn({ ok, code, engine, plovin }: AgentTurnResult): void {
  if (plovin) return
  if (code === 'signed_out') signedOut.add(engine)
  else if (ok) signedOut.delete(engine)
}
