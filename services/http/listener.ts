// One listener for all services: on a port that stays the same across starts, and closed without cutting off a request.

import { randomInt } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { replaceFile } from '../../common/node/replace-file'

interface Listener {
  port: number
  /** Lets the requests that are under way finish, at most for the given time. */
  close(patienceMs: number): Promise<void>
}

/** Gets every request that wants another protocol. Without it, they are answered like all others. */
export type Upgrade = (request: IncomingMessage, socket: Duplex, head: Buffer) => void

/** Below the ports that systems hand out for outgoing connections: one of those could be taken at the next start. */
const OWN_PORTS = { from: 20_000, to: 32_000 }
const TRIES = 20
/** A client that takes up a connection in the moment in which it is closed loses its request: so that is rare. */
const IDLE_MS = 75_000
/** Clients wait for an answer before they ask again on the same connection. Thousands at once would keep everybody waiting. */
const MOST_AT_ONCE = 10
/** Large files come over slow lines. */
const REQUEST_MS = 60 * 60_000

/** Listens on the port of the last start; one that is taken meanwhile is given up for another. */
export async function listenAsBefore(folder: string, handle: RequestListener): Promise<Listener> {
  const file = join(folder, 'port')
  let port = rememberedPort(file)
  for (let tries = 1; ; tries++) {
    const wanted = port ?? randomInt(OWN_PORTS.from, OWN_PORTS.to)
    try {
      const listener = await listen({ host: '127.0.0.1', port: wanted }, handle)
      if (port === null) replaceFile(file, String(wanted), { mode: 0o600 })
      return listener
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if ((code !== 'EADDRINUSE' && code !== 'EACCES') || tries === TRIES) throw error
      port = null
    }
  }
}

function rememberedPort(file: string): number | null {
  try {
    const port = Number(readFileSync(file, 'utf8'))
    return Number.isInteger(port) && port > 1023 && port < 65_536 ? port : null
  } catch {
    return null
  }
}

export async function listen(
  place: { host: string; port: number },
  handle: RequestListener,
  upgrade?: Upgrade,
): Promise<Listener> {
  const server = createServer({ keepAliveTimeout: IDLE_MS, requestTimeout: REQUEST_MS }, fewAtOnce(handle))
  if (upgrade) server.on('upgrade', upgrade)
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(place, resolve)
  })
  const address = server.address()
  return {
    port: typeof address === 'object' && address ? address.port : place.port,
    close: closer(server),
  }
}

function fewAtOnce(handle: RequestListener): RequestListener {
  const waiting = new WeakMap<Socket, number>()
  const change = (socket: Socket, by: number) => {
    const now = (waiting.get(socket) ?? 0) + by
    waiting.set(socket, now)
    return now
  }
  return (request, response) => {
    const { socket } = request
    if (change(socket, 1) > MOST_AT_ONCE) return void socket.destroy()
    response.on('close', () => change(socket, -1))
    handle(request, response)
  }
}

/** Node.js alone would wait for browsers that keep an unused connection open. */
function closer(server: Server): Listener['close'] {
  const unused = new Set<Socket>()
  let closing = false
  server.on('connection', socket => {
    unused.add(socket)
    socket.on('close', () => unused.delete(socket))
  })
  server.on('request', ({ socket }, response) => {
    unused.delete(socket)
    response.on('close', () => {
      if (closing) socket.end()
      else if (!socket.destroyed) unused.add(socket)
    })
  })
  return patienceMs =>
    new Promise(resolve => {
      closing = true
      const impatience = setTimeout(() => server.closeAllConnections(), patienceMs)
      server.close(() => {
        clearTimeout(impatience)
        resolve()
      })
      for (const socket of unused) socket.destroy()
    })
}
