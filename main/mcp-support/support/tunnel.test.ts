import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tokenUntil, tunnelServer, until } from './for-tests'
import { type HelloFrame, tunnelUrl } from './protocol'
import { Tunnel, type TunnelEvent, type TunnelOptions } from './tunnel'
import { probeUpgrade, verdictOf } from './upgrade'

const READY = { t: 'ready', expiresAt: '2030-01-01T00:00:00Z' }

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

async function connecting(options: Partial<TunnelOptions> = {}) {
  const server = await tunnelServer()
  const events: TunnelEvent[] = []
  const tunnel = new Tunnel({
    url: tunnelUrl(server.address),
    getIdToken: async () => 'token',
    hello: idToken => ({ t: 'hello', idToken }) as HelloFrame,
    onEvent: event => events.push(event),
    ...options,
  })
  const seen = (type: TunnelEvent['type']) => events.filter(event => event.type === type)
  const event = async (type: TunnelEvent['type'], number = 1) => {
    await until(() => seen(type).length >= number)
    return seen(type)[number - 1]
  }
  return { server, tunnel, events, event, seen }
}

test('introduces itself, gives signs of life, and says why it ends', async () => {
  const { server, tunnel, event } = await connecting()
  tunnel.start()
  const connection = await server.connection()
  expect(connection.headers).toMatchObject({
    authorization: 'Bearer token',
    'sec-websocket-protocol': 'plovin-support.v1',
  })
  connection.say(READY)
  expect(await event('frame')).toMatchObject({ frame: READY })
  vi.advanceTimersByTime(50_000)
  tunnel.stop('quit')
  await until(() => connection.closed)
  expect(connection).toMatchObject({
    frames: [
      { t: 'hello', idToken: 'token' },
      { t: 'ping', n: 1 },
      { t: 'ping', n: 2 },
      { t: 'bye', reason: 'quit' },
    ],
    closed: '1000 quit',
  })
  expect(tunnel.send({ t: 'ping', n: 3 })).toBe(false)
})

test.each([
  [401, { kind: 'refused', verdict: 'auth' }],
  [403, { kind: 'refused', verdict: 'refused' }],
  [404, { kind: 'refused', verdict: 'unsupported' }],
  [503, { kind: 'refused', verdict: 'disabled' }],
])('an upgrade refused with %i ends it', async (status, end) => {
  const { server, tunnel, event } = await connecting()
  server.refuseWith = status
  tunnel.start()
  expect(await event('ended')).toEqual({ type: 'ended', end })
})

test.each([
  [4401, { kind: 'closed', code: 4401 }],
  [4410, { kind: 'closed', code: 4410 }],
  ['replaced', { kind: 'end', reason: 'replaced' }],
])('a server that ends the session with %s ends it also after a reconnect', async (how, end) => {
  const { server, tunnel, event, seen } = await connecting()
  tunnel.start()
  const first = await server.connection()
  first.say(READY)
  await event('frame')
  first.say({ t: 'end', reason: 'server_shutdown' })
  first.socket.close(1012)
  expect(await event('down')).toEqual({ type: 'down', retryInMs: 1000, ready: true })
  vi.advanceTimersByTime(1000)
  const second = await server.connection(1)
  if (typeof how === 'number') second.socket.close(how)
  else second.say({ t: 'end', reason: how })
  expect(await event('ended')).toEqual({ type: 'ended', end })
  vi.advanceTimersByTime(60_000)
  expect([seen('down').length, server.connections.length]).toEqual([1, 2])
})

test('a server that falls silent is given up after a minute; whatever it says is a sign of life', async () => {
  const { server, tunnel, event, seen } = await connecting()
  tunnel.start()
  const connection = await server.connection()
  await event('open')
  vi.advanceTimersByTime(59_000)
  connection.say('{"t":"call","id"')
  connection.socket.send(Buffer.from('{"t":"end","reason":"no text"}'), { binary: true })
  connection.say(READY)
  await event('frame')
  vi.advanceTimersByTime(59_000)
  expect(seen('down')).toEqual([])
  vi.advanceTimersByTime(1000)
  expect(await event('down')).toMatchObject({ retryInMs: 1000 })
  await until(() => connection.closed)
  expect([connection.closed, seen('frame').length]).toEqual(['4000 no answer', 1])
})

test('before the session ever stood, three failures mean that there is no way', async () => {
  const { server, tunnel, event, seen } = await connecting()
  server.refuseWith = 0
  tunnel.start()
  for (const [number, retryInMs] of [1000, 2000].entries()) {
    await until(() => server.refused > number)
    vi.advanceTimersByTime(10_000)
    expect(await event('down', number + 1)).toEqual({ type: 'down', retryInMs, ready: false })
    vi.advanceTimersByTime(retryInMs)
  }
  await until(() => server.refused === 3)
  vi.advanceTimersByTime(10_000)
  expect(await event('ended')).toEqual({ type: 'ended', end: { kind: 'offline' } })
  expect(seen('down')).toHaveLength(2)
})

test('once it stood, it goes on trying until the session’s time is over', async () => {
  let tokens = 0
  let isTime = true
  const { server, tunnel, event, seen } = await connecting({
    getIdToken: async () => {
      if (tokens++) throw new Error('offline')
      return 'token'
    },
    mayReconnect: () => isTime,
  })
  tunnel.start()
  const connection = await server.connection()
  connection.say(READY)
  await event('frame')
  connection.socket.terminate()
  for (let number = 1; number <= 7; number++) {
    await event('down', number)
    isTime = number < 7
    vi.advanceTimersByTime(30_000)
  }
  expect(await event('ended')).toEqual({ type: 'ended', end: { kind: 'expired' } })
  expect(seen('down').map(down => down.type === 'down' && down.retryInMs / 1000)).toEqual([
    1, 2, 4, 8, 16, 30, 30,
  ])
})

test('renews the sign-in before it expires, and asks again while there is no newer one', async () => {
  const short = tokenUntil(30)
  const long = tokenUntil(3600, 'newer')
  const tokens = [short, short, short, long]
  const { server, tunnel, event } = await connecting({ getIdToken: async () => tokens.shift() ?? null })
  tunnel.start()
  const connection = await server.connection()
  await event('open')
  vi.advanceTimersByTime(0)
  await until(() => tokens.length === 2)
  await new Promise(resolve => setImmediate(resolve))
  vi.advanceTimersByTime(5000)
  await until(() => tokens.length === 1)
  await new Promise(resolve => setImmediate(resolve))
  vi.advanceTimersByTime(5000)
  await until(() => connection.frames.length === 2)
  expect(connection.frames[1]).toEqual({ t: 'auth', idToken: long })
  expect(await event('token', 2)).toEqual({ type: 'token', idToken: long })
  tunnel.stop()
})

test('who isn’t signed in ends it', async () => {
  const { tunnel, event } = await connecting({ getIdToken: async () => null })
  tunnel.start()
  expect(await event('ended')).toEqual({ type: 'ended', end: { kind: 'signed_out' } })
})

test.each([
  [null, 'retry'],
  [101, 'retry'],
  [200, 'unsupported'],
  [302, 'unsupported'],
  [400, 'unsupported'],
  [401, 'auth'],
  [403, 'refused'],
  [404, 'unsupported'],
  [408, 'retry'],
  [429, 'retry'],
  [500, 'retry'],
  [502, 'retry'],
  [503, 'disabled'],
])('%s means "%s"', (status, verdict) => expect(verdictOf(status)).toBe(verdict))

test('an upgrade that is taken when asked again is passing trouble, and so is no answer', async () => {
  const { server } = await connecting()
  expect(await probeUpgrade(tunnelUrl(server.address))).toBe(101)
  expect(await probeUpgrade('ws://127.0.0.1:1/')).toBeNull()
  expect(await probeUpgrade('nowhere')).toBeNull()
})
