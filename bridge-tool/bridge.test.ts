/*
 * Runs the bridge as a child process, as an MCP client would, and checks what comes back through
 * it. Most tests set it against the application's own server; one uses a small HTTP server that
 * refuses, holds or breaks off requests on purpose. The bridge connects before it reads any input,
 * so whatever it is to reach must be listening, with its endpoint file written, before a client is
 * opened.
 */
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { expect, onTestFinished, test } from 'vitest'
import { listActivity } from '../main/mcp-support/mcp-server/activity'
import { connectClient, freePort, testMcpServer } from '../main/mcp-support/mcp-server/for-tests'
import { applyPrefs, regenerateToken, status, stopMcpServer } from '../main/mcp-support/mcp-server/server'
import { setIdTokenSource } from '../main/session/id-token'
import { defaultUserData as applicationFolder } from '../main/shell/folders'
import { defaultUserData, readEndpoint } from './bridge.mjs'

const NOT_LISTENING = 'Plovin Arbenza is not listening. Open the app and turn on Settings › MCP server.'

/** As a client starts it with the record from the settings page. */
async function openBridge() {
  const client = new Client({ name: 'a client', version: '1' })
  await client.connect(new StdioClientTransport(status().stdio!))
  onTestFinished(() => client.close())
  return client
}

test('passes everything on as it is, also after the application was restarted with another port and token', async () => {
  const server = await testMcpServer()
  const direct = await connectClient(server.status)
  const bridge = await openBridge()
  expect(bridge.getServerVersion()).toMatchObject({ name: 'plovin-arbenza', version: '1.0.0' })
  expect(bridge.getServerCapabilities()).toEqual({ tools: {}, resources: {} })
  expect(await bridge.listTools()).toEqual(await direct.listTools())
  const asked = { name: 'whoami', arguments: {} }
  expect(await bridge.callTool(asked)).toEqual(await direct.callTool(asked))
  // The bridge's call was made before the direct one, so it stands second. It carries the bridge's
  // own name because the bridge begins its own session and answers the client's `initialize`
  // itself.
  expect(listActivity()[1]).toMatchObject({ client: 'plovin-mcp-bridge', outcome: 'ok' })
  await expect(bridge.listPrompts()).rejects.toThrow('Method not found')

  await stopMcpServer()
  await expect(bridge.callTool(asked)).rejects.toThrow(NOT_LISTENING)
  await applyPrefs({ port: await freePort() })
  // The failed call above has left a rejected connection behind. Both requests find it, the first
  // replaces it, and the second waits for that same new one.
  const both = await Promise.all([bridge.callTool(asked), bridge.listTools()])
  expect(both[0].isError).toBeFalsy()
  // The bridge still holds the old token here. Its call succeeds only because the refusal counts
  // as `Refused`, which makes it read the endpoint file again.
  await regenerateToken()
  expect((await bridge.callTool(asked)).isError).toBeFalsy()
})

test('a call that the application no longer answers fails, and nothing is done twice', async () => {
  const { signIn } = await testMcpServer()
  const bridge = await openBridge()
  let asked = 0
  // This promise never settles, so the call hangs inside the application, and `asked` counts how
  // often it was carried out.
  setIdTokenSource(() => {
    asked++
    return new Promise(() => {})
  })
  const call = bridge.callTool({ name: 'whoami' })
  call.catch(() => {})
  // Stopping the server earlier could refuse the call instead of breaking it off, and a refused
  // call is sent again.
  await expect.poll(() => asked).toBe(1)
  await stopMcpServer()
  await expect(call).rejects.toThrow('Plovin Arbenza was closed before it had answered.')
  expect(asked).toBe(1)
  await signIn('ines@example.com')
})

test('stays when a call is canceled while the application starts again, and that fails', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  let begun = 0
  let breakOff = () => {}
  const application = createServer(async (request, response) => {
    const { id, method } = JSON.parse((await text(request)) || '{}')
    // A 404 makes the bridge begin a new session. Messages without an id, such as notifications,
    // get a plain 202. Of the `initialize` requests, the first is answered, the second is held
    // until `breakOff`, and later ones are cut at once.
    if (method !== 'initialize') response.writeHead(id ? 404 : 202).end()
    else if (!begun++) response.end(JSON.stringify({ id, result: { protocolVersion: '2025-06-18' } }))
    else if (begun === 2) breakOff = () => response.destroy()
    else response.destroy()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void application.close())
  await once(application, 'listening')
  const url = `http://127.0.0.1:${(application.address() as AddressInfo).port}/mcp`
  writeFileSync(join(folder, 'mcp-endpoint.json'), JSON.stringify({ url, token: 'a token' }))
  const bridge = new Client({ name: 'a client', version: '1' })
  const args = [join(import.meta.dirname, 'mcp-bridge.mjs')]
  const env = { PLOVIN_USER_DATA_DIR: folder }
  await bridge.connect(new StdioClientTransport({ command: process.execPath, args, env }))
  onTestFinished(() => bridge.close())

  const stop = new AbortController()
  const call = bridge.callTool({ name: 'whoami' }, undefined, { signal: stop.signal })
  call.catch(() => {})
  await expect.poll(() => begun).toBe(2)
  stop.abort()
  // Answered behind the cancellation, which has been read then.
  await bridge.ping()
  // The canceled call and the cancellation both wait for this connection. If either left its
  // rejection uncaught, Node would end the bridge, and the last ping would fail.
  breakOff()
  await expect(bridge.listTools()).rejects.toThrow('Plovin Arbenza was closed before it had answered.')
  await bridge.ping()
})

test('says where to switch the server on', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = join(import.meta.dirname, 'mcp-bridge.mjs')
  const start = () =>
    spawnSync(process.execPath, [program], {
      env: { PLOVIN_USER_DATA_DIR: ` ${folder} ` },
      encoding: 'utf8',
      input: '',
    })
  const refused = { status: 1, stdout: '', stderr: `${NOT_LISTENING}\n` }
  expect(start()).toMatchObject(refused)
  const url = `http://127.0.0.1:${await freePort()}/mcp`
  // The first two are turned down on reading. The third is complete and fails only because nothing
  // listens on its port, yet the message is the same.
  for (const left of ['{', { url, token: '' }, { url, token: 'left by a crash' }]) {
    writeFileSync(join(folder, 'mcp-endpoint.json'), typeof left === 'string' ? left : JSON.stringify(left))
    expect(start()).toMatchObject(refused)
  }
  expect(readEndpoint(folder)).toEqual({ url, token: 'left by a crash' })
})

test.each([
  ['win32', { APPDATA: 'D:\\Data' }],
  ['win32', {}],
  ['darwin', {}],
  ['linux', { XDG_CONFIG_HOME: '/settings' }],
  ['linux', {}],
] as const)('on %s with %j it looks where the application keeps its data', (platform, env) => {
  // The bridge works out the folder by itself, so both functions must agree: Linux without
  // settings gives `/home/ines/.config/Plovin Arbenza`.
  expect(defaultUserData(platform, env, '/home/ines')).toBe(applicationFolder(platform, env, '/home/ines'))
})
