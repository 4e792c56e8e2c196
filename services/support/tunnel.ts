// The connection to an application whose user lets somebody look on. It passes on what is asked there and what comes back, and
// tells the user who looks before anything is asked.

import type { WebSocket } from 'ws'
import { CLOSE } from '../../common/support'
import type { CallFrame, CapsFrame, ServerFrame } from '../../main/mcp-support/support/protocol'
import { type Holder, holderOf, isFullySignedIn, workspaceOf } from '../accounts/callers'
import { type House, newId } from '../house'
import { Refusal } from '../http/refusal'
import { type Answer, failure, readFrame } from './frames'
import type { Helper, Session } from './records'
import { begin, disconnected, end, isAway, leave, mayHelp, sessionOf } from './sessions'

const UNREADABLE = 1002
const FAILED = 1011
const MOST_UNREAD = 20

/** An application has it about itself, so it isn't asked. */
export const LIST_TOOLS = 'support_list_tools'

export const NOT_CONNECTED = failure(
  'not_connected',
  'Their application isn’t connected right now. It connects again by itself: try again in a moment.',
)

export interface Tunnel {
  id: string
  /** Who looks on has changed, or another connection has taken the place of this one. */
  look(): void
  /** `by`: the sign-in of the assistant that asks. */
  call(call: CallFrame, by: string, answer: (answer: Answer) => void): void
  cancel(callId: string): void
  /** Resolves when nothing of it is left to do. */
  closed: Promise<void>
}

/** Whose token it is, or null when it opens nothing: so it is also for who was removed from the workspace. */
export async function memberOf(house: House, authorization: string | undefined): Promise<Holder | null> {
  try {
    const holder = await holderOf(house, authorization, 'app')
    return isFullySignedIn(holder) && (await workspaceOf(house.db, holder)) ? holder : null
  } catch (error) {
    if (error instanceof Refusal) return null
    throw error
  }
}

interface TunnelPlace {
  /** The server that has it. */
  server: string
  /** Has another tunnel look, wherever it is. */
  lookAt(tunnel: NonNullable<Session['tunnel']>): Promise<void>
}

export function openTunnel(
  house: House,
  socket: WebSocket,
  member: Holder,
  { server, lookAt }: TunnelPlace,
): Tunnel {
  const userId = member.id
  const id = newId('tunnel')
  const waiting = new Map<string, (answer: Answer) => void>()
  let codeHash: string | null = null
  let offer: Pick<CapsFrame, 'groups' | 'tools'> | null = null
  /** Whom the user sees. */
  let told: Helper | null = null

  const send = (frame: ServerFrame) => socket.send(JSON.stringify(frame), () => {})

  // One after the other: what the user is told must be true by the time that anything is asked.
  let turn: Promise<unknown> = Promise.resolve()
  const inTurn = (work: () => unknown) => {
    turn = turn.then(work).catch(error => {
      console.error(`[services] support: ${error instanceof Error ? error.message : error}`)
      // The application connects again.
      socket.close(FAILED)
    })
    return turn
  }

  async function look(): Promise<void> {
    if (!(await workspaceOf(house.db, member))) return socket.close(CLOSE.auth)
    const session = await sessionOf(house, userId)
    if (!session) return socket.close(CLOSE.expired)
    if (session.tunnel?.id !== id) {
      if (session.codeHash !== codeHash) send({ t: 'end', reason: 'replaced' })
      return socket.close()
    }
    let { helper } = session
    if (helper) {
      const gone = isAway(helper, house.now().getTime()) || !(await mayHelp(house, helper.sessionId, userId))
      if (gone) {
        await leave(house, userId, helper.sessionId)
        helper = null
      }
    }
    if (helper?.sessionId === told?.sessionId && helper?.since === told?.since) return
    told = helper
    if (!helper) return send({ t: 'detached', reason: 'left' })
    const { name, email, since } = helper
    send({ t: 'attached', staff: { name, email }, at: since })
  }

  const isTheirs = async (idToken: string) => (await memberOf(house, `Bearer ${idToken}`))?.id === userId

  async function take(text: string): Promise<void> {
    const frame = readFrame(text)
    if (socket.readyState !== socket.OPEN && frame?.t !== 'bye') return
    if (!offer && frame?.t !== 'hello') return socket.close(UNREADABLE)
    switch (frame?.t) {
      case 'hello': {
        if (!(await isTheirs(frame.idToken))) return socket.close(CLOSE.auth)
        const { ttlMin, groups, tools } = frame
        const begun = await begin(house, userId, {
          codeHash: frame.codeHash,
          ttlMin,
          tunnel: { id, server },
        })
        if (typeof begun === 'string') return socket.close(CLOSE[begun])
        codeHash = frame.codeHash
        offer = { groups, tools }
        const { session, before } = begun
        const resumed = before?.codeHash === codeHash
        if (before?.tunnel) await lookAt(before.tunnel)
        send({
          t: 'ready',
          expiresAt: new Date(session.expiresAt).toISOString(),
          ...(resumed && { resumed }),
        })
        return look()
      }
      case 'ping':
        send({ t: 'pong' })
        return look()
      case 'auth':
        if (!(await isTheirs(frame.idToken))) socket.close(CLOSE.auth)
        return
      case 'caps':
        offer = { groups: frame.groups, tools: frame.tools }
        return
      case 'result': {
        const { t: _, id, ...answer } = frame
        waiting.get(id)?.(answer)
        waiting.delete(id)
        return
      }
      case 'bye':
        await end(house, userId, id)
    }
  }
  socket.on('error', () => {})
  let unread = 0
  socket.on('message', (data, isBinary) => {
    if (isBinary) return
    // A sender that is faster than the work has to wait.
    if (++unread === MOST_UNREAD) socket.pause()
    void inTurn(() => take(String(data))).then(() => --unread || socket.resume())
  })
  const closed = new Promise<void>(resolve => {
    socket.on('close', () => {
      for (const answer of waiting.values()) answer(NOT_CONNECTED)
      waiting.clear()
      inTurn(() => disconnected(house, userId, id)).then(() => resolve())
    })
  })

  return {
    id,
    look: () => void inTurn(look),
    call(call, by, answer) {
      inTurn(async () => {
        if (told?.sessionId !== by) await look()
        if (told?.sessionId !== by || socket.readyState !== socket.OPEN) return answer(NOT_CONNECTED)
        if (call.tool === LIST_TOOLS) {
          return answer({ ok: true, content: [{ type: 'text', text: JSON.stringify(offer) }] })
        }
        waiting.set(call.id, answer)
        send(call)
      })
    },
    cancel(callId) {
      inTurn(() => waiting.delete(callId) && send({ t: 'cancel', id: callId }))
    },
    closed,
  }
}
