/*
 * Sends four clients to a local TLS server whose certificate comes from an authority made for this
 * test. They are refused first, and get in once that authority stands in the file that
 * `SSL_CERT_FILE` names. The order matters: `trustSystem` changes `tls` for the whole process, and
 * its second call wraps the first.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, get } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Agent, request } from 'undici'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { makeCertificate } from '../../test/doubles/certificate'
import { certificateProblem, trustSystem } from './trust'

test('a company’s own authority is trusted by every client, once the computer knows it', async () => {
  const authority = makeCertificate('Halden Root CA')
  const server = createServer(makeCertificate('localhost', authority), (_, answer) => answer.end('in'))
  new WebSocketServer({ server })
  server.listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const address = `https://localhost:${(server.address() as AddressInfo).port}`
  // Each call has to open a connection of its own, as certificates are only checked in a new
  // handshake.
  const clients = {
    fetch: () => fetch(address, { headers: { connection: 'close' } }),
    https: () => once(get(address, { agent: false }), 'response').then(([answer]) => answer.resume()),
    undici: () => request(address, { dispatcher: new Agent(), reset: true }).then(({ body }) => body.dump()),
    async ws() {
      const socket = new WebSocket(address.replace('http', 'ws'))
      await once(socket, 'open')
      socket.terminate()
    },
  }

  const env: Record<string, string> = {}
  trustSystem(env)
  for (const [name, ask] of Object.entries(clients)) {
    // A client that got in would give null here, and fail the comparison.
    const problem = certificateProblem(await ask().catch(error => error))
    expect(problem, name).toBe(
      'certificate “localhost” by “Halden Root CA”, which isn’t trusted on this computer',
    )
  }

  const folder = mkdtempSync(join(tmpdir(), 'trust-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const file = join(folder, 'authorities.pem')
  writeFileSync(file, makeCertificate('Another Root CA').cert)
  const theirs: Record<string, string> = { SSL_CERT_FILE: file }
  trustSystem(theirs)
  // This attempt has the file read with the wrong authority in it, so the next ones succeed only
  // if its new modification time is noticed.
  await expect(clients.fetch()).rejects.toThrow()
  // It is installed while the application runs.
  writeFileSync(file, authority.cert)
  for (const ask of Object.values(clients)) await ask()
  // Agents get it too.
  expect(theirs.NODE_EXTRA_CA_CERTS).toBe(file)
})
