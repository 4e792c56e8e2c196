import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fakeShell } from '../for-tests/fake-shell'
import { setShell } from '../shell'
import { clearAccountData, executablePath, setupEcosystemState } from './publish'
import { sanitizeRecent } from './status'

const folder = mkdtempSync(join(tmpdir(), 'plovin-ecosystem-'))
const read = () => JSON.parse(readFileSync(join(folder, 'apps', 'arbenza.json'), 'utf8'))

beforeAll(() => {
  vi.stubEnv('PLOVIN_ECOSYSTEM_DIR', ` ${folder} `)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test('the file follows the application from its start to its end', () => {
  const shell = fakeShell(folder)
  setShell(shell)
  setupEcosystemState()
  shell.emit('ready')
  expect(read()).toEqual({
    schema: 1,
    app: 'arbenza',
    version: '1.2.3',
    executable: '/opt/plovin/plovin',
    status: 'running',
    lastOpenedAt: expect.any(String),
    updatedAt: expect.any(String),
    pid: process.pid,
    notifications: 0,
    recent: [],
  })
  expect(Object.keys(read()).slice(5, 8)).toEqual(['lastOpenedAt', 'updatedAt', 'pid'])

  const say = (patch: unknown) => {
    shell.tell('ecosystem:update', patch)
    vi.advanceTimersByTime(1000)
    return read()
  }
  const recent = [{ id: 'run_1', title: 'Shop', at: '2026-01-02T03:04:05.000Z' }]
  shell.tell('ecosystem:update', { status: 'busy', message: ' Testing ', notifications: 3 })
  shell.tell('ecosystem:update', { highlight: 'Two stages wait for you', recent })
  expect(read().status).toBe('running')
  vi.advanceTimersByTime(1000)
  const busy = { status: 'busy', message: 'Testing', highlight: 'Two stages wait for you', notifications: 3 }
  expect(read()).toMatchObject({ ...busy, recent })
  expect(say('nonsense')).toMatchObject(busy)
  expect(say({ status: 'stopped', notifications: 2.5 })).toMatchObject({ status: 'busy', notifications: 0 })
  expect(say({ status: 'running' })).not.toHaveProperty('message')

  const hidden = say({ maintenance: true })
  for (const field of ['notifications', 'recent', 'highlight']) expect(hidden).not.toHaveProperty(field)
  expect(say({ recent, highlight: 'x' })).not.toHaveProperty('highlight')

  clearAccountData()
  expect(read()).toMatchObject({ status: 'running', notifications: 0, recent: [] })
  say({ status: 'busy', message: 'Deploying', recent })
  shell.app.quit()
  clearAccountData()
  const stopped = read()
  expect(stopped).toMatchObject({ status: 'stopped', recent })
  for (const field of ['pid', 'message']) expect(stopped).not.toHaveProperty(field)
})

test('a folder that can’t be made costs a warning and nothing else', async () => {
  vi.resetModules()
  const file = join(folder, 'a file')
  writeFileSync(file, '')
  vi.stubEnv('PLOVIN_ECOSYSTEM_DIR', file)
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const shell = fakeShell(folder)
  const core = await import('../shell')
  const ecosystem = await import('./publish')
  core.setShell(shell)
  ecosystem.setupEcosystemState()
  shell.emit('ready')
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    '[ecosystem] não foi possível publicar o estado',
    expect.any(Error),
  )
})

test('recent items are cleaned, each id once, the newest twenty', () => {
  const at = '2026-01-02T03:04:05Z'
  expect(
    sanitizeRecent([
      { id: 'a', title: ' A ', at, url: 'http://plain.example', detail: ' ' },
      { id: 'a', title: 'again', at },
      { id: 'b', title: `${'x'.repeat(199)}😀`, at: '2026-02-02', url: 'PLOVIN-SDLC://runs/1' },
      { id: 'c', title: 'C', at: 'some day' },
      { id: 'd', title: ' ', at },
      null,
      'text',
    ]),
  ).toEqual([
    { id: 'b', title: 'x'.repeat(199), at: '2026-02-02T00:00:00.000Z', url: 'PLOVIN-SDLC://runs/1' },
    { id: 'a', title: 'A', at: '2026-01-02T03:04:05.000Z' },
  ])
  const many = Array.from({ length: 25 }, (_, day) => ({
    id: `${day}`,
    title: 'x',
    at: new Date(day * 1e9).toISOString(),
  }))
  expect(sanitizeRecent(many).map(item => item.id)).toEqual(Array.from({ length: 20 }, (_, n) => `${24 - n}`))
  expect(sanitizeRecent({ length: 2 })).toEqual([])
})

test.each([
  ['darwin', '/Applications/Plovin.app/Contents/MacOS/plovin', '/Applications/Plovin.app'],
  ['linux', '/tmp/.mount/plovin', '/home/ana/Plovin.AppImage'],
  ['win32', 'C:\\Plovin\\plovin.exe', 'C:\\Plovin\\plovin.exe'],
] as const)('on %s, %s is opened as %s', (platform, path, opened) =>
  expect(executablePath(path, platform, { APPIMAGE: '/home/ana/Plovin.AppImage' })).toBe(opened),
)
