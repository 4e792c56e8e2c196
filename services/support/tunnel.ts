// The connection to an application whose user lets somebody look on. It passes on what an assistant asks and what the
// application answers. Before anything is asked, the user is told who looks on.

import type { WebSocket } from 'ws'
import { CLOSE } from '../../common/support'
import type { CallFrame, CapsFrame, HelloFrame, ServerFrame } from '../../main/mcp-support/support/protocol'
import { type Holder, holderOf, isFullySignedIn, workspaceOf } from '../accounts/callers'
import { type House, newId } from '../house'
import { Refusal } from '../http/refusal'
import { failure, readFrame, type ToolAnswer } from './frames'
import type { Helper, Session, TunnelAddress } from './records'
import {
  beginSession,
  canHelp,
  endSession,
  isAway,
  leaveSession,
  noteDisconnected,
  sessionOf,
} from './sessions'

/** Codes with which a WebSocket closes: what the other side sent can't be read, or something failed here. */
const UNREADABLE = 1002
const FAILED = 1011
/** With so many frames that wait to be handled, the application has to stop sending. */
const MOST_WAITING_FRAMES = 20

/**
 * The tool that lists the others. The server answers it from what the application has offered, without asking there.
 */
export const LIST_TOOLS = 'support_list_tools'

export const NOT_CONNECTED = failure(
  'not_connected',
  'Their application isn’t connected right now. It connects again by itself: try again in a moment.',
)

export interface Tunnel {
  id: string
  /**
   * Call this when the helper has changed, or another connection
   * has taken the place of this one. The application is told.
   */
  refreshHelper(): void
  /** Has the application run a tool. `by` is the sign-in of the assistant that asks. */
  call(call: CallFrame, by: string, answer: (answer: ToolAnswer) => void): void
  cancel(callId: string): void
  /** Resolves when the connection is closed, and that is stored. */
  closed: Promise<void>
}

/** Whose token it is. Null when it isn't valid, and for people who aren't members of a workspace, or no longer. */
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
  /** The name of the server that has the connection. */
  server: string
  /** Calls `refreshHelper` of another tunnel, on whichever server that is. */
  refreshHelperAt(tunnel: TunnelAddress): Promise<void>
}

export function openTunnel(
  house: House,
  socket: WebSocket,
  member: Holder,
  { server, refreshHelperAt }: TunnelPlace,
): Tunnel {
  const userId = member.id
  const id = newId('tunnel')
  /** Calls that the application hasn't answered yet, by their ids. */
  const pendingCalls = new Map<string, (answer: ToolAnswer) => void>()
  /** Both are null until the application has sent its first frame. */
  let codeHash: string | null = null
  let offer: Pick<CapsFrame, 'groups' | 'tools'> | null = null
  /** Who looks on, as the application has been told. */
  let shownHelper: Helper | null = null

  const send = (frame: ServerFrame) => socket.send(JSON.stringify(frame), () => {})
  const inTurn = workQueue(socket)

  /** Tells the user who looks on, if that has changed. Closes the connection when it is no longer the session's. */
  async function refreshHelper(): Promise<void> {
    if (!(await workspaceOf(house.db, member))) return socket.close(CLOSE.auth)
    const session = await sessionOf(house, userId)
    if (!session) return socket.close(CLOSE.expired)
    if (session.tunnel?.id !== id) {
      if (session.codeHash !== codeHash) send({ t: 'end', reason: 'replaced' })
      return socket.close()
    }

    const helper = await presentHelper(session)
    if (helper?.sessionId === shownHelper?.sessionId && helper?.since === shownHelper?.since) return
    shownHelper = helper
    if (!helper) return send({ t: 'detached', reason: 'left' })
    const { name, email, since } = helper
    send({ t: 'attached', staff: { name, email }, at: since })
  }

  /** Who looks on. Ends that for a helper who hasn't asked for anything for long, or who may no longer look on. */
  async function presentHelper({ helper }: Session): Promise<Helper | null> {
    if (!helper) return null
    const isGone = isAway(helper, house.now().getTime())
    if (!isGone && (await canHelp(house, helper.sessionId, userId))) return helper
    await leaveSession(house, userId, helper.sessionId)
    return null
  }

  const isTokenOfMember = async (idToken: string) =>
    (await memberOf(house, `Bearer ${idToken}`))?.id === userId

  async function handleFrame(text: string): Promise<void> {
    const frame = readFrame(text)
    if (socket.readyState !== socket.OPEN && frame?.t !== 'bye') return
    if (!offer && frame?.t !== 'hello') return socket.close(UNREADABLE)
    switch (frame?.t) {
      case 'hello':
        return startSession(frame)
      case 'ping':
        send({ t: 'pong' })
        return refreshHelper()
      case 'auth':
        if (!(await isTokenOfMember(frame.idToken))) socket.close(CLOSE.auth)
        return
      case 'caps':
        offer = { groups: frame.groups, tools: frame.tools }
        return
      case 'result': {
        const { t: _, id: callId, ...answer } = frame
        pendingCalls.get(callId)?.(answer)
        pendingCalls.delete(callId)
        return
      }
      case 'bye':
        await endSession(house, userId, id)
    }
  }

  /** The application's first frame begins its session, or goes on with it after the connection was lost. */
  async function startSession(frame: HelloFrame): Promise<void> {
    if (!(await isTokenOfMember(frame.idToken))) return socket.close(CLOSE.auth)
    const started = await beginSession(house, userId, {
      codeHash: frame.codeHash,
      ttlMin: frame.ttlMin,
      tunnel: { id, server },
    })
    if (typeof started === 'string') return socket.close(CLOSE[started])

    codeHash = frame.codeHash
    offer = { groups: frame.groups, tools: frame.tools }
    const { session, before } = started
    const resumed = before?.codeHash === codeHash
    if (before?.tunnel) await refreshHelperAt(before.tunnel)
    send({
      t: 'ready',
      expiresAt: new Date(session.expiresAt).toISOString(),
      ...(resumed && { resumed }),
    })
    return refreshHelper()
  }

  socket.on('error', () => {})
  handleMessages(socket, text => inTurn(() => handleFrame(text)))
  const closed = new Promise<void>(resolve => {
    socket.on('close', () => {
      for (const answer of pendingCalls.values()) answer(NOT_CONNECTED)
      pendingCalls.clear()
      void inTurn(() => noteDisconnected(house, userId, id)).then(() => resolve())
    })
  })

  return {
    id,
    refreshHelper: () => void inTurn(refreshHelper),
    call(call, by, answer) {
      void inTurn(async () => {
        if (shownHelper?.sessionId !== by) await refreshHelper()
        if (shownHelper?.sessionId !== by || socket.readyState !== socket.OPEN) return answer(NOT_CONNECTED)
        if (call.tool === LIST_TOOLS) {
          return answer({ ok: true, content: [{ type: 'text', text: JSON.stringify(offer) }] })
        }
        pendingCalls.set(call.id, answer)
        send(call)
      })
    },
    cancel(callId) {
      void inTurn(() => {
        const isPending = pendingCalls.delete(callId)
        if (isPending) send({ t: 'cancel', id: callId })
      })
    },
    closed,
  }
}

/**
 * Answers a function that does everything one after the other, so that what the user has been told is true when
 * something is asked. When work fails, the socket is closed, and the application connects again.
 */
function workQueue(socket: WebSocket) {
  let lastWork: Promise<unknown> = Promise.resolve()
  return (work: () => unknown): Promise<unknown> => {
    lastWork = lastWork.then(work).catch(error => {
      console.error(`[services] support: ${error instanceof Error ? error.message : error}`)
      socket.close(FAILED)
    })
    return lastWork
  }
}

/** Handles all texts that arrive. An application that sends faster than they are handled has to wait. */
function handleMessages(socket: WebSocket, handle: (text: string) => Promise<unknown>): void {
  let waitingFrames = 0
  socket.on('message', (data, isBinary) => {
    if (isBinary) return
    waitingFrames++
    if (waitingFrames === MOST_WAITING_FRAMES) socket.pause()
    void handle(String(data)).then(() => {
      waitingFrames--
      if (waitingFrames === 0) socket.resume()
    })
  })
}
