import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { expect, onTestFinished, test } from 'vitest'
import { limitedFetch } from '../../integrations'
import { serverAddress } from './addresses'
import { messageOf } from './status'
import { exchange, wordOf } from './web'

const WORDS = { missing: 'Enter the address.', login: 'enter them below', plain: 'Use https.' }

test.each([
  ['shop.example.com/', 'https://shop.example.com'],
  ['https://shop.example.com/proxy/?x=1#y', 'https://shop.example.com/proxy'],
  ['http://192.168.1.4:81', 'http://192.168.1.4:81'],
  ['http://[::1]:81', 'http://[::1]:81'],
  ['http://nas.local', 'http://nas.local'],
  // No addresses, although they begin like them.
  ['http://10.example.com', 'Use https.'],
  ['http://127.0.0.1.example.com', 'Use https.'],
  ['http://172.32.0.1', 'Use https.'],
  ['https://ana:secret@example.com', 'Leave credentials out of the URL; enter them below.'],
  ['ftp://example.com', 'Use an http(s) URL.'],
  ['https://', 'That isn’t a valid URL.'],
  [' ', 'Enter the address.'],
])('the address “%s” becomes “%s”', (typed, expected) => {
  const taken = () => {
    try {
      return serverAddress(typed, WORDS)
    } catch (error) {
      return (error as Error).message
    }
  }
  expect(taken()).toBe(expected)
})

test('what a service says is a short line of text, or nothing', () => {
  expect([' shop\n', 7, '', null, {}, ['shop']].map(wordOf)).toEqual(['shop', '7', null, null, null, null])
  expect(wordOf('safe\u202egnp.\u0000exe')).toBe('safe gnp. exe')
  expect(wordOf('A'.repeat(20_000))).toHaveLength(200)
  expect(messageOf(new Error('A'.repeat(20_000)))).toHaveLength(2000)
})

/** Hardly anything on its way, and 100 MB here. */
const bomb = gzipSync(Buffer.alloc(100_000_000))

test('a login is not carried on to where a server sends it, and every failure is a sentence', async () => {
  const server = createServer((request, response) => {
    if (request.url === '/slow') return
    if (request.url === '/stalled') return void response.write('{')
    if (request.url === '/bomb') return response.writeHead(200, { 'content-encoding': 'gzip' }).end(bomb)
    response.writeHead(302, { location: 'https://elsewhere.example.com/' }).end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.closeAllConnections())
  onTestFinished(() => void server.close())
  await new Promise(resolve => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  const host = `127.0.0.1:${port}`
  expect((await exchange(`http://${host}/`)).status).toBe(302)
  await expect(exchange(`http://${host}/slow`, { timeoutMs: 200 })).rejects.toMatchObject({
    message: `${host} didn’t answer within 0.2 s.`,
    unreachable: true,
  })
  await expect(exchange('http://127.0.0.1:1/', { name: 'Ollama' })).rejects.toThrow('Couldn’t reach Ollama')
  await expect(exchange(`http://${host}/stalled`, { timeoutMs: 200 })).rejects.toThrow('didn’t answer within')
  await expect(exchange(`http://${host}/bomb`)).rejects.toMatchObject({
    message: `${host} answered with far more than it was asked for.`,
    unreachable: false,
  })
  const streamed = await limitedFetch()(`http://${host}/bomb`)
  await expect(streamed.text()).rejects.toThrow('answered with far more')
  const signal = AbortSignal.abort()
  await expect(exchange(`http://${host}/`, { signal })).rejects.toThrow('Canceled.')
})
