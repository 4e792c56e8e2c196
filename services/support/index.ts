// Remote support on a team's server: brings an application whose user reads out a code together with the AI assistant of an
// admin who was told it. What passes between the two is neither kept nor logged.

import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocketServer } from 'ws'
import { MAX_FRAME_BYTES, SUBPROTOCOL } from '../../common/support'
import type { CallFrame } from '../../main/mcp-support/support/protocol'
import { type House, newId } from '../house'
import { openWire } from '../storage/wire'
import { type Answer, failure } from './frames'
import type { Session, Support } from './records'
import { memberOf, NOT_CONNECTED, openTunnel, type Tunnel } from './tunnel'

const TUNNEL_PATH = '/api/support/tunnel'
/** A little longer than an application gives a tool. */
const ANSWER_MS = 40_000
/** After this much silence the system asks whether anybody is still there. */
const QUIET_MS = 30_000

/** Between the server that an assistant asks and the one that has the tunnel. */
type Message =
  | { tunnel: string; look: true }
  | { tunnel: string; call: CallFrame; by: string; from: string }
  | { tunnel: string; cancel: string }
  | { id: string; answer: Answer }

/** `database`: the address of the one that several servers may share. */
export async function openSupport(house: House, database: string | undefined): Promise<Support> {
  const tunnels = new Map<string, Tunnel>()
  const waiting = new Map<string, (answer: Answer) => void>()
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })

  const wire = await openWire<Message>(house.db, database, message => {
    if ('answer' in message) return waiting.get(message.id)?.(message.answer)
    const tunnel = tunnels.get(message.tunnel)
    if ('look' in message) {
      tunnel?.look()
    } else if ('cancel' in message) {
      tunnel?.cancel(message.cancel)
    } else {
      const { call, by, from } = message
      const reply = (answer: Answer) => house.inBackground(wire.send(from, { id: call.id, answer }))
      if (tunnel) tunnel.call(call, by, reply)
      else reply(NOT_CONNECTED)
    }
  })
  const lookAt = ({ id, server }: NonNullable<Session['tunnel']>) =>
    wire.send(server, { tunnel: id, look: true })

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { pathname } = new URL(request.url ?? '', house.address)
    if (pathname !== TUNNEL_PATH) return refuse(socket, '404 Not Found')
    if (request.headers['sec-websocket-protocol'] !== SUBPROTOCOL) return refuse(socket, '400 Bad Request')
    const member = await memberOf(house, request.headers.authorization)
    if (!member) return refuse(socket, '401 Unauthorized')
    request.socket.setKeepAlive(true, QUIET_MS)
    sockets.handleUpgrade(request, socket, head, opened => {
      const tunnel = openTunnel(house, opened, member, { server: wire.name, lookAt })
      tunnels.set(tunnel.id, tunnel)
      void tunnel.closed.then(() => tunnels.delete(tunnel.id))
    })
  }

  return {
    upgrade(request, socket, head) {
      // Without an answer it tries again.
      upgrade(request, socket, head).catch(() => socket.destroy())
    },
    async look({ tunnel }) {
      if (tunnel) await lookAt(tunnel)
    },
    async call({ tunnel }, by, tool, args, signal) {
      if (!tunnel) return NOT_CONNECTED
      const id = newId('call')
      const answered = new AbortController()
      const answer = new Promise<Answer>(resolve => waiting.set(id, resolve))
      const enough = AbortSignal.any([signal, answered.signal])
      const late = sleep(ANSWER_MS, null, { signal: enough }).catch(() => null)
      try {
        const call: CallFrame = { t: 'call', id, tool, args }
        await wire.send(tunnel.server, { tunnel: tunnel.id, call, by, from: wire.name })
        const given = await Promise.race([answer, late])
        if (given) return given
        await wire.send(tunnel.server, { tunnel: tunnel.id, cancel: id })
        return failure('timeout', 'Their application didn’t answer in time.')
      } finally {
        waiting.delete(id)
        answered.abort()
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
