// A support session, and what the rest of the house may ask of it.

import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { CallFrame } from '../../main/mcp-support/support/protocol'
import type { Answer } from './frames'

export interface Session {
  codeHash: string
  expiresAt: number
  /** The connection to the application, and the server that has it. Null while there is none. */
  tunnel: { id: string; server: string } | null
  helper: Helper | null
}

export interface Helper {
  /** The sign-in of their assistant, which alone may look. */
  sessionId: string
  name: string
  email: string
  since: string
  calledAt: number
}

export interface Support {
  /** For every request that wants another protocol than HTTP. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void
  /** Has an application answer, and its user see it. `by`: the sign-in of the assistant that asks. */
  call(
    session: Session,
    by: string,
    tool: string,
    args: CallFrame['args'],
    signal: AbortSignal,
  ): Promise<Answer>
  /** Has an application tell its user who looks on now. */
  look(session: Session): Promise<void>
  close(): Promise<void>
}
