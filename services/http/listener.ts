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

/** Takes over the connection of a request that wants another protocol than HTTP. */
export type Upgrade = (request: IncomingMessage, socket: Duplex, head: Buffer) => void

/** Below the ports that systems hand out for outgoing connections: one of those could be taken at the next start. */
const OWN_PORTS = { from: 20_000, to: 32_000 }
const MOST_TRIES = 20
/**
 * How long an unused connection stays open. Long, because a request that a client sends in the moment in which its
 * connection is closed gets lost.
 */
const IDLE_MS = 75_000
/** So many requests of one connection may be under way. Clients usually wait for an answer before they ask again. */
const MOST_AT_ONCE = 10
/** How long a request may take to arrive: large files come over slow lines. */
const REQUEST_MS = 60 * 60_000

/**
 * Listens on the port of the last start. When another program has taken it meanwhile, it becomes a new one for good.
 */
export async function listenAsBefore(folder: string, handle: RequestListener): Promise<Listener> {
  const file = join(folder, 'port')
  let port = rememberedPort(file)
  for (let tries = 1; ; tries++) {
    const triedPort = port ?? randomInt(OWN_PORTS.from, OWN_PORTS.to)
    try {
      const listener = await listen({ host: '127.0.0.1', port: triedPort }, handle)
      if (port === null) replaceFile(file, String(triedPort), { mode: 0o600 })
      return listener
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      const isTaken = code === 'EADDRINUSE' || code === 'EACCES'
      if (!isTaken || tries === MOST_TRIES) throw error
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

/**
 * Cuts off a connection that sends many requests without waiting for answers: they would keep everybody else waiting.
 */
function fewAtOnce(handle: RequestListener): RequestListener {
  const unanswered = new WeakMap<Socket, number>()
  const addUnanswered = (socket: Socket, change: 1 | -1) => {
    const count = (unanswered.get(socket) ?? 0) + change
    unanswered.set(socket, count)
    return count
  }
  return (request, response) => {
    const { socket } = request
    if (addUnanswered(socket, 1) > MOST_AT_ONCE) return void socket.destroy()
    response.on('close', () => addUnanswered(socket, -1))
    handle(request, response)
  }
}

/**
 * Closes connections that nobody uses, and the others after their answer. Node.js alone would
 * wait for browsers to close theirs.
 */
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
      const deadline = setTimeout(() => server.closeAllConnections(), patienceMs)
      server.close(() => {
        clearTimeout(deadline)
        resolve()
      })
      for (const socket of unused) socket.destroy()
    })
}
