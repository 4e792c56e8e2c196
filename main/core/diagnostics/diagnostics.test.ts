import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Shell } from '../../shell/types'
import { remember, run } from '../process'
import { setShell } from '../shell'
import {
  holdRetention,
  initDiagnostics,
  type NewEvent,
  readEntries,
  record,
  safeUrl,
  stopDiagnostics,
} from '.'
import type { DiagnosticsOptions } from './active'
import { defaultExportName, exportLogs } from './export'
import { hookProcess } from './hooks'
import type { DiagnosticsEvent } from './log'

const MINUTE = 60_000
const QUIET = { hookConsole: false, hookFetch: false, hookProcess: false }
const START = Date.parse('2026-03-01T12:00:00.000Z')

let folder: string
let time: number
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'diagnostics-'))
  time = START
})
afterEach(() => {
  stopDiagnostics()
  rmSync(folder, { recursive: true, force: true })
})

const open = (options: DiagnosticsOptions = QUIET) =>
  initDiagnostics(join(folder, 'logs'), { now: () => time, ...options })
const note = (message: string, more: Partial<NewEvent> = {}) =>
  record({ level: 'info', kind: 'console', message, ...more })
const saved = (): DiagnosticsEvent[] =>
  readFileSync(join(folder, 'logs/client.jsonl'), 'utf8')
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line))
const messages = (events: DiagnosticsEvent[]) => events.map(event => event.message)

test('goes on with what is left of the last minutes', () => {
  open()
  note('old')
  time += 3 * MINUTE
  note('young')
  stopDiagnostics()
  const file = join(folder, 'logs/client.jsonl')
  writeFileSync(file, `${readFileSync(file, 'utf8')}\nnot JSON\n{"ts":1}\nnull\n`)
  time += 3 * MINUTE
  open()
  expect(messages(saved())).toEqual(['young', 'diagnostics started'])
  expect(saved()[1]).toEqual({
    ts: new Date(time).toISOString(),
    level: 'info',
    kind: 'console',
    message: 'diagnostics started',
  })
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('an event is in the file at once, and gone with the first compaction after five minutes', () => {
  open()
  note('first')
  expect(messages(saved())).toContain('first')
  time += 5 * MINUTE
  for (let i = 3; i < 40; i++) note('more')
  expect(messages(saved())).toContain('first')
  time += 1
  note('the 40th')
  expect(messages(saved())).toEqual([...Array(37).fill('more'), 'the 40th'])
})

test('a hold keeps what went before it, up to a limit, until it is released', () => {
  const log = open()
  note('before')
  time += 4 * MINUTE
  const release = holdRetention()
  time += 60 * MINUTE
  log.compact()
  expect(messages(readEntries().entries)).toContain('before')
  for (let i = 0; i < 1500; i++) note('€'.repeat(2000))
  log.compact()
  expect(readEntries().oldest).toBe(new Date(time).toISOString())
  expect(statSync(log.file).size).toBeGreaterThan(8 * 2 ** 20 - 6200)
  expect(statSync(log.file).size).toBeLessThanOrEqual(8 * 2 ** 20)
  release()
  release()
  time += 6 * MINUTE
  log.compact()
  expect(readEntries().total).toBe(0)
})

test('pages lead back through every match once', () => {
  open()
  for (let i = 0; i < 250; i++) note(`event ${i}`, { level: i % 2 ? 'warn' : 'info' })
  const seen: (string | undefined)[] = []
  for (let cursor: string | null | undefined; cursor !== null; ) {
    const page = readEntries({ level: 'warn', cursor, limit: 50 })
    expect(page.total).toBe(125)
    seen.unshift(...messages(page.entries))
    cursor = page.nextCursor
  }
  expect(seen).toEqual(Array.from({ length: 125 }, (_, i) => `event ${2 * i + 1}`))
  const counts = [0, 0.5, 500, undefined].map(limit => readEntries({ limit }).entries.length)
  expect(counts).toEqual([100, 1, 200, 100])
})

test('finds events by kind, time and text', () => {
  open()
  note('one', { kind: 'cli', bin: 'git', args: ['push', 'origin'] })
  time += 1000
  note('two', { kind: 'http', url: 'https://a.example/Projects' })
  const found = (query: object) => messages(readEntries(query).entries)
  expect(found({ search: ' projects ', kind: 'http' })).toEqual(['two'])
  expect(found({ search: 'PUSH origin' })).toEqual(['one'])
  expect(found({ since: new Date(time).toISOString() })).toEqual(['two'])
  expect(found({ since: 'yesterday', level: 'odd', cursor: 'x' })).toHaveLength(3)
})

test('no secret reaches the file, wherever it stands', () => {
  const secret = 'p@ss/word+with blanks'
  remember('DB', secret)
  open()
  note(`${'x'.repeat(1995)}${secret}`)
  note(`${'x'.repeat(39_990)}${secret}`)
  note('all', {
    args: ['--password', secret, ...Array(20).fill('more')],
    url: `https://ana:${encodeURIComponent(secret)}@host/${encodeURIComponent(secret)}/x?q=${encodeURIComponent(secret)}#${secret}`,
    reason: secret,
    output: 'origin https://ana:nobody-knows-it@git.example/shop.git',
  })
  const [, cut, , all] = saved()
  expect(cut?.message).toBe(`${'x'.repeat(1995)}[reda…`)
  expect(all).toMatchObject({
    reason: '[redacted DB]',
    output: 'origin https://ana:[redacted]@git.example/shop.git',
    url: 'https://host/[redacted DB]/x?q=%5Bredacted%5D',
  })
  expect(all?.args).toHaveLength(16)
  expect(readFileSync(join(folder, 'logs/client.jsonl'), 'utf8')).not.toMatch(/p@ss|p%40ss/)
})

test.each([
  ['https://a.example:8443/x?b=1&a=%20#part', 'https://a.example:8443/x?b=1&a=%20'],
  [
    'https://a.example/?access_token=1&n=2&code=3&code=4',
    'https://a.example/?access_token=%5Bredacted%5D&n=2&code=%5Bredacted%5D&code=%5Bredacted%5D',
  ],
  [`https://a.example/?q=${'y'.repeat(81)}`, 'https://a.example/?q=%5Bredacted%5D'],
  ['plovin-sdlc://run/1', 'plovin-sdlc://run/1'],
  ['/v1/x?token=1', '/v1/x'],
])('%s is logged as %s', (address, logged) => expect(safeUrl(address)).toBe(logged))

test('a folder that can’t be written costs one line on the console and no event', () => {
  const print = vi.spyOn(console, 'error').mockReturnValue()
  writeFileSync(join(folder, 'logs'), 'a file where the folder should be')
  open({ ...QUIET, hookConsole: true })
  for (let i = 0; i < 100; i++) note('kept')
  expect(readEntries({ search: 'kept' }).total).toBe(100)
  expect(readEntries({ search: 'couldn’t write' }).total).toBe(0)
  expect(print).toHaveBeenCalledOnce()
  rmSync(join(folder, 'logs'))
  stopDiagnostics()
  expect(messages(saved()).filter(message => message === 'kept')).toHaveLength(100)
  print.mockRestore()
})

test('hears the console, HTTP calls and child processes, and lets go of them', async () => {
  const server = createServer((request, response) => {
    response.statusCode = request.url === '/missing' ? 404 : 200
    response.end('body')
  }).listen(0, '127.0.0.1')
  await new Promise(resolve => server.once('listening', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const before = [console.warn, fetch]
  open({ hookProcess: false })
  console.warn('careful %d', 1, { a: 1 })
  expect(await (await fetch(`${address}/found`, { method: 'post' })).text()).toBe('body')
  await fetch(new Request(`${address}/missing`))
  await new Promise(resolve => server.close(resolve))
  await expect(fetch(new URL(address))).rejects.toThrow('fetch failed')
  await run('/bin/sh', ['-c', 'echo out; echo oh >&2; exit 2'])
  await run('/bin/sh', ['-c', 'kill -9 $$'])
  await run('/bin/sleep', ['60'], { timeoutMs: 50 })
  const events = readEntries()
    .entries.slice(1)
    .map(({ ts, ms, ...event }) => event)
  expect(events).toMatchObject([
    { level: 'warn', kind: 'console', message: 'careful 1 { a: 1 }' },
    { level: 'info', kind: 'http', method: 'POST', url: `${address}/found`, status: 200 },
    { level: 'error', method: 'GET', url: `${address}/missing`, status: 404, message: 'HTTP 404' },
    { level: 'error', status: 0, message: expect.stringMatching(/^fetch failed \(\w+\)$/) },
    { level: 'error', kind: 'cli', bin: 'sh', code: 2, message: 'oh' },
    { level: 'info', code: null },
    { level: 'error', bin: 'sleep', args: ['60'], code: null, message: 'timed out' },
  ])
  stopDiagnostics()
  expect([console.warn, fetch]).toEqual(before)
})

test('an ordinary answer of git is no error, and a failure is one', async () => {
  open({ hookProcess: false })
  const git = (...args: string[]) => run('git', ['-C', folder, ...args])
  await git('init', '-q')
  await git(
    '-c',
    'user.name=I',
    '-c',
    'user.email=i@example.com',
    'commit',
    '-q',
    '--allow-empty',
    '-m',
    'One',
  )
  const asked = [
    ['rev-parse', '--verify', '--quiet', 'gone'],
    ['show', 'HEAD:gone.md'],
    ['log', 'gone', '--'],
    ['merge-base', '--is-ancestor', 'gone', 'HEAD'],
    ['config', 'gone.away'],
    ['checkout', 'gone'],
    ['commit', '-m', 'Nothing'],
  ]
  for (const args of asked) await git(...args)
  const levels = readEntries().entries.slice(-asked.length)
  expect(levels.map(({ level }) => level)).toEqual([...Array(5).fill('info'), 'error', 'error'])
})

test('records what nobody caught', () => {
  const events: NewEvent[] = []
  hookProcess(event => events.push(event))
  const [exception, rejection] = ['uncaughtExceptionMonitor', 'unhandledRejection'].map(name => {
    const hear = process.listeners(name as 'exit').at(-1) as (reason: unknown) => void
    process.off(name, hear)
    return hear
  })
  exception?.(new TypeError('broken'))
  rejection?.(new RangeError('too far'))
  rejection?.('plain')
  expect(events.map(event => event.message)).toEqual([
    expect.stringMatching(/^TypeError: broken\nTypeError: broken\n +at /),
    'RangeError: too far',
    'unhandledRejection plain',
  ])
})

test('saves a copy where the user chooses', async () => {
  let path: string | null = null
  const save = vi.fn(async () => path)
  const reveal = vi.fn(async () => {
    throw new Error('no file manager')
  })
  setShell({
    app: { version: '1.2 beta', path: () => folder },
    dialogs: { save },
    system: { reveal },
  } as unknown as Shell)
  expect(await exportLogs()).toEqual({ ok: true, data: null })
  path = join(folder, 'copy.jsonl')
  expect(await exportLogs()).toEqual({ ok: true, data: path })
  expect(readFileSync(path, 'utf8')).toBe('')
  open()
  await exportLogs()
  expect(readFileSync(path, 'utf8')).toContain('diagnostics started')
  path = join(folder, 'none/copy.jsonl')
  expect(await exportLogs()).toMatchObject({
    ok: false,
    error: {
      code: 'save_failed',
      message: expect.stringMatching(/^Couldn’t save plovin-arbenza-1\.2-beta-logs-\d{8}-\d{6}\.jsonl: /),
    },
  })
  expect(defaultExportName(new Date(START), '')).toBe('plovin-arbenza-dev-logs-20260301-120000.jsonl')
})
