// The services behind the proxy that README.md describes, with its very configuration.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer as listenOn } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from 'undici'
import { expect, inject, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { findNginx } from '../scripts/nginx.mjs'
import { makeCertificate } from '../test/doubles/certificate'
import { serve } from '../test/doubles/listen'
import { bearer, PASSWORD, send, testServices } from './for-tests/server'

async function freePort(): Promise<number> {
  const free = listenOn().listen(0, '127.0.0.1')
  await once(free, 'listening')
  const { port } = free.address() as AddressInfo
  free.close()
  await once(free, 'close')
  return port
}

/** As the README says it, with other ports and names. */
async function proxied(port: number, behind: number) {
  const folder = mkdtempSync(join(tmpdir(), 'nginx-'))
  const certificate = makeCertificate('localhost')
  const [cert, key] = (['cert', 'key'] as const).map(part => {
    const file = join(folder, part)
    writeFileSync(file, certificate[part], { mode: 0o600 })
    return file
  })
  const readme = readFileSync(join(import.meta.dirname, 'README.md'), 'utf8')
  const written = /```nginx\n(.*?)```/s.exec(readme)?.[1] ?? ''
  const site = [
    [/listen 443/g, `listen 127.0.0.1:${port}`],
    [/(ssl_certificate) .*;/g, `$1 ${cert};`],
    [/(ssl_certificate_key) .*;/g, `$1 ${key};`],
    [/127\.0\.0\.1:8790/g, `127.0.0.1:${behind}`],
    [/plovin\.example\.com/g, 'localhost'],
  ].reduce((text, [from, to]) => text.replace(from as RegExp, to as string), written)
  const own = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    name => `${name}_temp_path ${folder}/${name};`,
  )
  mkdirSync(join(folder, 'logs'))
  writeFileSync(
    join(folder, 'nginx.conf'),
    `${process.getuid?.() === 0 ? 'user root; ' : ''}pid ${folder}/pid; error_log stderr; events {}\nhttp { access_log off; ${own.join(' ')}\n${site} }`,
  )
  const nginx = spawn(findNginx() ?? '', ['-p', folder, '-c', 'nginx.conf', '-g', 'daemon off;'], {
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  const ended = once(nginx, 'exit')
  onTestFinished(async () => {
    nginx.kill('SIGTERM')
    await ended
    rmSync(folder, { recursive: true, force: true })
  })
  return certificate.cert
}

const MEGABYTE = 1024 * 1024

test.skipIf(!findNginx())('a team works through nginx as the README has it', async () => {
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  let finish = () => {}
  const models = await serve(async request => {
    await request.arrayBuffer()
    const body = new ReadableStream({
      start(answer) {
        answer.enqueue(Buffer.from('data: one\n\n'))
        finish = () => answer.close()
      },
    })
    return new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  })
  onTestFinished(models.close)

  const port = await freePort()
  const behind = await freePort()
  const ca = await proxied(port, behind)
  const before = getGlobalDispatcher()
  setGlobalDispatcher(new Agent({ connect: { ca } }))
  onTestFinished(() => setGlobalDispatcher(before))
  const address = `https://localhost:${port}`
  const server = await testServices({
    team: { host: '127.0.0.1', port: behind, address },
    models: { address: models.url, key: 'operator' },
  })

  const email = 'ines@example.com'
  const link = server.services.firstLink?.split('/').pop()
  const page = { origin: address, 'x-forwarded-for': '203.0.113.7' }
  await send('POST', `${address}/account/api/password`, { link, email, password: PASSWORD }, page)
  const { idToken } = await server.signIn(email)
  const auth = bearer(idToken)
  await send('POST', `${server.at.pipeline}/workspace`, { name: 'Halden' }, auth)
  if (!inject('postgres')) {
    const lines = logged.mock.calls.map(([line]) => String(line).replace(/^\S+Z /, ''))
    expect(lines[0]).toBe(`New password: ${email}, from 127.0.0.1`)
  }

  const { data } = await send('GET', `${server.at.accounts}/auth/litellm-token`, undefined, auth)
  const answer = await fetch(`${address}/v1/messages`, {
    method: 'POST',
    headers: bearer(data.token),
    body: '{}',
  })
  const reader = answer.body?.getReader()
  const { value } = (await reader?.read()) ?? {}
  expect(Buffer.from(value ?? []).toString()).toBe('data: one\n\n')
  finish()

  const size = 20 * MEGABYTE
  const file = { fileName: 'a.pdf', contentType: 'application/pdf', sizeBytes: size }
  const ticket = await send('POST', `${server.at.pipeline}/artifacts/uploads`, file, auth)
  const sent = await fetch(ticket.data.uploadUrl, {
    method: 'PUT',
    headers: ticket.data.headers,
    body: Buffer.alloc(size),
  })
  expect(sent.status).toBe(204)

  // The application takes passkeys from its maker's pages alone, and from this computer.
  expect(await (await fetch(`${address}/account`)).text()).not.toContain('passkey')
  for (const path of ['/passkeys', '/passkeys/question', '/passkeys/sign-in']) {
    expect((await send('POST', `${address}/account/api${path}`, {}, page)).status, path).toBe(403)
  }

  const socket = new WebSocket(`${address.replace('http', 'ws')}/api/support/tunnel`, 'plovin-support.v1', {
    ca,
    headers: auth,
  })
  onTestFinished(() => socket.terminate())
  await once(socket, 'open')
})
