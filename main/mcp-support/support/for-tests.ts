// The server's end of the support tunnel for tests, which make it say whatever they are about.

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import type { ClientFrame } from './protocol'

export interface Connection {
  headers: Record<string, unknown>
  frames: ClientFrame[]
  socket: WebSocket
  /** "1000 bye" once the application has closed it. */
  closed: string | null
  say(frame: unknown): void
}

export async function tunnelServer() {
  const connections: Connection[] = []
  // Whatever else the application asks it for isn't there.
  const server = createServer((_, response) => response.writeHead(404).end())
  const sockets = new WebSocketServer({ noServer: true })
  const control = {
    connections,
    address: '',
    /** The status with which the next upgrades are refused. 0: they aren't answered. Null: they are accepted. */
    refuseWith: null as number | null,
    refused: 0,
    /** The connection of this number, once it has said hello. */
    async connection(index = 0): Promise<Connection> {
      await until(() => connections[index]?.frames.length)
      return connections[index]!
    },
  }
  server.on('upgrade', (request, socket, head) => {
    const { refuseWith } = control
    if (refuseWith !== null) {
      control.refused++
      if (refuseWith) {
        socket.end(`HTTP/1.1 ${refuseWith} No\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
      }
      return
    }
    sockets.handleUpgrade(request, socket, head, connected => {
      const connection: Connection = {
        headers: request.headers,
        frames: [],
        socket: connected,
        closed: null,
        say: frame => connected.send(typeof frame === 'string' ? frame : JSON.stringify(frame)),
      }
      connected.on('message', data => connection.frames.push(JSON.parse(String(data))))
      connected.on('close', (code, reason) => {
        connection.closed = `${code} ${reason}`
      })
      connections.push(connection)
    })
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  control.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  onTestFinished(() => {
    for (const { socket } of connections) socket.terminate()
    server.closeAllConnections()
    server.close()
  })
  return control
}

/** Also while the test has stopped the timers. */
export async function until(check: () => unknown): Promise<void> {
  while (!check()) await new Promise(resolve => setImmediate(resolve))
}

/** As an ID token says when it ends. */
export const tokenUntil = (seconds: number, name = 'ines'): string =>
  `e30.${Buffer.from(JSON.stringify({ sub: name, exp: Math.floor(Date.now() / 1000) + seconds })).toString('base64url')}.x`
