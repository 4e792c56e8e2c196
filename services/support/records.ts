// A support session, and what the other services may ask of remote support.

import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { CallFrame } from '../../main/mcp-support/support/protocol'
import type { ToolAnswer } from './frames'

/** Somebody lets others look on at their application. */
export interface Session {
  /** Hash of the code that they read out. */
  codeHash: string
  /** In milliseconds since 1970. */
  expiresAt: number
  /** The connection to their application. Null while there is none. */
  tunnel: TunnelAddress | null
  /** Who looks on now. */
  helper: Helper | null
}

export interface TunnelAddress {
  id: string
  /** The server that has the connection: there may be several. */
  server: string
}

export interface Helper {
  /** The sign-in of the helper's assistant. Only this one may look on. */
  sessionId: string
  name: string
  email: string
  /** When they began to look on, as an ISO text. */
  since: string
  /** When they last asked for anything, in milliseconds since 1970. */
  calledAt: number
}

export interface Support {
  /** Takes over a request that wants another protocol than HTTP: applications ask for a WebSocket. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void
  /** Has an application run a tool, while its user sees that. `by` is the sign-in of the assistant that asks. */
  call(
    session: Session,
    by: string,
    tool: string,
    args: CallFrame['args'],
    signal: AbortSignal,
  ): Promise<ToolAnswer>
  /** Has an application show its user who looks on, after that has changed. */
  refreshHelper(session: Session): Promise<void>
  close(): Promise<void>
}
