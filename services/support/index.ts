// Remote support on a team's server. A user reads out a code to an admin, whose AI assistant
// can then look on at the user's application. This passes on what the assistant asks and what
// the application answers, and neither keeps nor logs it. There may be several servers: an
// assistant can ask another one than that which has the connection to the application.

import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocketServer } from 'ws'
import { MAX_FRAME_BYTES, SUBPROTOCOL } from '../../common/support'
import type { CallFrame } from '../../main/mcp-support/support/protocol'
import { type House, newId } from '../house'
import { openWire } from '../storage/wire'
import { failure, type ToolAnswer } from './frames'
import type { Support, TunnelAddress } from './records'
import { memberOf, NOT_CONNECTED, openTunnel, type Tunnel } from './tunnel'

const TUNNEL_PATH = '/api/support/tunnel'
/** So long an application has to answer. It is a little more than it gives a tool itself. */
const ANSWER_MS = 40_000
/** After this much silence on a connection, the operating system checks whether the other side still answers. */
const KEEP_ALIVE_AFTER_MS = 30_000

/**
 * What the server that an assistant asks sends to the one that has the tunnel, and in the last form what that answers. `tunnel` is the
 * tunnel's id.
 */
type Message =
  /** Somebody else looks on now, or another connection has taken the tunnel's place: the application is to be told. */
  | { tunnel: string; look: true }
  /** `by`: the sign-in of the assistant. `from`: the name of the server that waits for the answer. */
  | { tunnel: string; call: CallFrame; by: string; from: string }
  /** `cancel`: the id of a call whose answer nobody waits for any more. */
  | { tunnel: string; cancel: string }
  /** `id`: that of the call. */
  | { id: string; answer: ToolAnswer }

/** Starts remote support on this server. `database` is the address of a database that other servers may share, if there is one. */
export async function openSupport(house: House, database: string | undefined): Promise<Support> {
  const tunnels = new Map<string, Tunnel>()
  const pendingCalls = new Map<string, (answer: ToolAnswer) => void>()
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })

  const wire = await openWire<Message>(house.db, database, message => {
    if ('answer' in message) return pendingCalls.get(message.id)?.(message.answer)
    const tunnel = tunnels.get(message.tunnel)
    if ('look' in message) {
      tunnel?.refreshHelper()
    } else if ('cancel' in message) {
      tunnel?.cancel(message.cancel)
    } else {
      const { call, by, from } = message
      const reply = (answer: ToolAnswer) => house.inBackground(wire.send(from, { id: call.id, answer }))
      if (tunnel) tunnel.call(call, by, reply)
      else reply(NOT_CONNECTED)
    }
  })
  const refreshHelperAt = ({ id, server }: TunnelAddress) => wire.send(server, { tunnel: id, look: true })

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { pathname } = new URL(request.url ?? '', house.address)
    if (pathname !== TUNNEL_PATH) return refuse(socket, '404 Not Found')
    if (request.headers['sec-websocket-protocol'] !== SUBPROTOCOL) return refuse(socket, '400 Bad Request')
    const member = await memberOf(house, request.headers.authorization)
    if (!member) return refuse(socket, '401 Unauthorized')

    request.socket.setKeepAlive(true, KEEP_ALIVE_AFTER_MS)
    sockets.handleUpgrade(request, socket, head, opened => {
      const tunnel = openTunnel(house, opened, member, { server: wire.name, refreshHelperAt })
      tunnels.set(tunnel.id, tunnel)
      void tunnel.closed.then(() => tunnels.delete(tunnel.id))
    })
  }

  return {
    upgrade(request, socket, head) {
      // An application that gets no answer tries again by itself.
      upgrade(request, socket, head).catch(() => socket.destroy())
    },
    async refreshHelper({ tunnel }) {
      if (tunnel) await refreshHelperAt(tunnel)
    },
    async call({ tunnel }, by, tool, args, signal) {
      if (!tunnel) return NOT_CONNECTED
      const id = newId('call')
      const answered = new Promise<ToolAnswer>(resolve => pendingCalls.set(id, resolve))
      // Answers null when the time is over, or whoever asks has given up.
      const timer = new AbortController()
      const timeOver = sleep(ANSWER_MS, null, { signal: AbortSignal.any([signal, timer.signal]) }).catch(
        () => null,
      )
      try {
        const call: CallFrame = { t: 'call', id, tool, args }
        await wire.send(tunnel.server, { tunnel: tunnel.id, call, by, from: wire.name })
        const answer = await Promise.race([answered, timeOver])
        if (answer) return answer
        await wire.send(tunnel.server, { tunnel: tunnel.id, cancel: id })
        return failure('timeout', 'Their application didn’t answer in time.')
      } finally {
        pendingCalls.delete(id)
        timer.abort()
      }
    },
    async close() {
      for (const socket of sockets.clients) socket.terminate()
      await Promise.all([...tunnels.values()].map(tunnel => tunnel.closed))
      await wire.close()
    },
  }
}

function refuse(socket: Duplex, status: string): void {
  socket.end(`HTTP/1.1 ${status}\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`)
}
