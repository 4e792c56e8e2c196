/*
 * Checks `callTool` over an in-memory pair of client and server, with one abort signal shared by
 * all calls, as in a long piece of work. Answers must become collectable while that signal lives
 * on, and aborting it must end running and later calls.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { expect, onTestFinished, test } from 'vitest'
import { callTool } from './mcp-client'

test('what a tool has answered goes from memory, however long the work goes on, and a stop still ends a call', async () => {
  const server = new McpServer({ name: 'screens', version: '1' })
  server.registerTool('picture', {}, () => ({ content: [{ type: 'text', text: 'a picture' }] }))
  server.registerTool('never', {}, () => new Promise<never>(() => {}))
  const client = new Client({ name: 'test', version: '1' })
  const [here, there] = InMemoryTransport.createLinkedPair()
  await Promise.all([server.connect(there), client.connect(here)])
  onTestFinished(() => client.close())

  const work = new AbortController()
  const { signal } = work
  // Weak references let the test watch the answers without keeping them alive itself.
  const answers: WeakRef<object>[] = []
  for (let at = 0; at < 5; at++) {
    answers.push(new WeakRef(await callTool(client, { name: 'picture' }, { signal })))
  }
  setFlagsFromString('--expose-gc')
  await expect
    .poll(() => {
      // The flag was set while the process was running, so `gc` is taken from a newly created
      // context.
      runInNewContext('gc')()
      return answers.filter(answer => answer.deref()).length
    })
    .toBe(0)

  const called = callTool(client, { name: 'never' }, { signal })
  // The expectation is attached before the abort, so the rejection is already handled when it
  // comes.
  const ended = expect(called).rejects.toThrow('enough')
  await wait(10)
  work.abort(new Error('enough'))
  await ended
  // An aborted signal also stops a tool that would answer at once.
  await expect(callTool(client, { name: 'picture' }, { signal })).rejects.toThrow('enough')
})
