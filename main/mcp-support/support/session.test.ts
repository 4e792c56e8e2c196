import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bearer, PASSWORD, send, testServices } from '../../../services/for-tests/server'
import { assistantOf } from '../../../services/gateway/for-tests'
import { loadConfig, setConfig } from '../../core/config'
import { initDiagnostics } from '../../core/diagnostics'
import { fakeShell } from '../../core/for-tests/fake-shell'
import type { Result } from '../../core/result'
import { setShell } from '../../core/shell'
import { registerReposHandlers } from '../../git'
import { gitHubMirror } from '../../integrations'
import { sessionChanged, setIdTokenSource } from '../../session/id-token'
import type { RemoteSupportStatus } from '../records'
import { agentKeys } from './agent-keys'
import { tokenUntil, tunnelServer } from './for-tests'
import { endRemoteSupport, registerRemoteSupport } from './index'
import { hashCode } from './support-code'
import type { SupportTool } from './tool'

const KEY = 'local-key-0123456789'

const catalog = vi.hoisted(() => ({ tools: [] as unknown[], prepared: Promise.resolve() }))
vi.mock('./catalog', () => ({
  supportTools: () => catalog.tools,
  prepareCatalog: () => catalog.prepared,
}))

const tool = (name: string, group: SupportTool['group'], run: SupportTool['run']): SupportTool => ({
  name,
  group,
  description: `Does ${name}.`,
  inputSchema: { type: 'object' },
  run,
})

const folder = mkdtempSync(join(tmpdir(), 'support-'))
const [home, userData, projects] = ['home', 'user', 'projects'].map(name => join(folder, name)) as [
  string,
  string,
  string,
]
mkdirSync(userData)
const shell = fakeShell(userData)
setShell(shell)
registerReposHandlers(gitHubMirror)
registerRemoteSupport()
const log = initDiagnostics(join(folder, 'logs'), { hookProcess: false, hookConsole: false })
const window = shell.windows.create()

const ask = (what: string, ...args: unknown[]) =>
  shell.ask(`remote-support:${what}`, ...args) as Promise<Result<RemoteSupportStatus>>
const status = () => shell.ask('remote-support:status') as Promise<RemoteSupportStatus>
/** What the window was told last. */
const shown = () => window.pushed.at(-1)?.[1] as RemoteSupportStatus
const phase = (name: string) => expect.poll(() => shown()?.phase).toBe(name)

beforeEach(() => {
  catalog.tools = []
  catalog.prepared = Promise.resolve()
  setIdTokenSource(async () => tokenUntil(3600))
  for (const name of ['ada', 'bo']) {
    mkdirSync(join(projects, name, '.git/plovin'), { recursive: true })
    writeFileSync(join(projects, name, '.git/HEAD'), '')
    writeFileSync(join(projects, name, '.git/plovin/own'), join(projects, name))
  }
  writeFileSync(
    join(userData, 'checkouts.json'),
    JSON.stringify({ p1: join(projects, 'bo'), p2: join(projects, 'ada'), p3: join(projects, 'gone') }),
  )
})
afterEach(async () => {
  await ask('stop')
  await ask('stop')
  await ask('set-screenshot', true)
  vi.useRealTimers()
})
afterAll(() => {
  log.stop()
  rmSync(folder, { recursive: true, force: true })
})

const connect = (server: { address: string }) =>
  setConfig(
    loadConfig({
      PLOVIN_B2C_URL: server.address,
      PLOVIN_PIPELINE_API_URL: `${server.address}/v1`,
      PLOVIN_SHELL_ENV: 'inherit',
    }),
  )

/** Begun, and known to the server. */
async function begun(expiresAt = new Date(Date.now() + 3_600_000).toISOString()) {
  const server = await tunnelServer()
  connect(server)
  await ask('start')
  const connection = await server.connection()
  connection.say({ t: 'ready', expiresAt })
  await phase('waiting')
  return { server, connection }
}

test('a colleague looks on with the code, sees no more than is allowed, and is gone when the user says so', async () => {
  const free = createServer().listen(0, '127.0.0.1')
  await new Promise(resolve => free.once('listening', resolve))
  const { port } = free.address() as AddressInfo
  await new Promise(resolve => free.close(resolve))
  const team = await testServices({ team: { host: '127.0.0.1', port }, now: () => new Date() })
  const link = team.services.firstLink?.split('/').pop()
  const person = { email: 'ines@example.com', password: PASSWORD }
  const { portal } = team.at
  await send('POST', `${portal}/account/api/password`, { link, ...person }, { origin: portal })
  const { idToken } = await team.signIn(person.email)
  await send('POST', `${team.at.pipeline}/workspace`, { name: 'Halden' }, bearer(idToken))
  setConfig(loadConfig({ ...team.services.addresses, PLOVIN_SHELL_ENV: 'inherit' }))
  setIdTokenSource(async () => idToken)

  let code = ''
  catalog.tools = [
    tool('logs_tail', 'diagnostics', () => [
      { type: 'text', text: `${code.toLowerCase()} ${idToken} is on` },
    ]),
    tool('code_read_file', 'code', (_, { allowedProjects }) => [
      {
        type: 'text',
        text: allowedProjects()
          .map(({ name }) => name)
          .join(),
      },
    ]),
    tool('logs_tail', 'pipeline', () => []),
    tool('No name', 'pipeline', () => []),
  ]
  expect(await ask('start')).toMatchObject({ ok: true, data: { phase: 'connecting' } })
  await phase('waiting')
  code = shown().code ?? ''

  const rui = await assistantOf(team.services.addresses, person)
  const use = async (name: string, args = {}) => {
    const { content } = await rui.callTool({ name, arguments: args })
    return (content as { text: string }[])[0]?.text
  }
  const offered = JSON.parse((await use('support_connect', { code })) ?? '')
  expect(offered.tools).toMatchObject([{ name: 'logs_tail', description: 'Does logs_tail.' }])
  await phase('attached')
  expect(shown().staff).toMatchObject({ email: person.email })
  const read = (args = {}) => use('support_call', { tool: 'code_read_file', arguments: args })
  expect(await use('support_call', { tool: 'logs_tail' })).toBe(
    '[redacted support code] [redacted id token] is on',
  )
  expect(await read()).toBe('permission_off: Reading project files is off on this computer.')

  shell.answers.push(0)
  await ask('allow-code', ['p2'])
  expect(await read({ projectId: 'p2' })).toBe('ada')
  expect(await read({ projectId: 'p1' })).toBe(
    'permission_off: This project’s files aren’t shared on this computer.',
  )

  await team.restart()
  await phase('reconnecting')
  await phase('attached')
  expect(await read({ projectId: 'p2' })).toBe('ada')
  await ask('revoke-code')
  expect(await read({ projectId: 'p2' })).toBe(
    'permission_off: Reading project files is off on this computer.',
  )

  await ask('stop')
  expect(await status()).toMatchObject({
    phase: 'ended',
    endedReason: 'user_ended',
    code: null,
    codeProjects: [],
    activity: ['denied', 'ok', 'denied', 'ok', 'denied', 'ok'].map(outcome => ({ outcome })),
  })
  await expect.poll(() => use('support_list_tools')).toMatch(/^You aren’t connected/)
  expect(readFileSync(log.file, 'utf8')).not.toContain(code)
})

test('two clicks begin one session, and only its hash tells of the code', async () => {
  const server = await tunnelServer()
  connect(server)
  const [one, other] = await Promise.all([ask('start'), ask('start')])
  expect(one).toEqual(other)
  const { frames } = await server.connection()
  const { code } = await status()
  expect(frames).toMatchObject([
    {
      t: 'hello',
      v: 1,
      codeHash: hashCode(code),
      ttlMin: 60,
      app: { version: '1.2.3', platform: process.platform, arch: process.arch },
      groups: { diagnostics: true, pipeline: true, screenshot: true, code: false },
      tools: [],
    },
  ])
  expect(JSON.stringify(frames)).not.toContain(code?.slice(4))
  expect(server.connections).toHaveLength(1)
})

test.each([
  [async () => null, 'not_signed_in'],
  [async () => Promise.reject(new Error('offline')), 'network_error'],
])('without a sign-in that can be shown, nothing begins', async (source, code) => {
  setIdTokenSource(source)
  expect(await ask('start')).toMatchObject({ ok: false, error: { code } })
  expect(await status()).toMatchObject({ phase: 'off' })
})

test.each([
  [4401, 'ended', 'auth_failed', 'auth_failed'],
  [4403, 'unavailable', null, 'disabled'],
  [4409, 'ended', 'code_in_use', 'code_in_use'],
  [4410, 'ended', 'expired', undefined],
  ['replaced', 'ended', 'replaced', 'replaced'],
  ['staff_ended', 'ended', 'staff_ended', undefined],
] as const)('when the server ends it with %s, the user reads why', async (how, phase, endedReason, error) => {
  const { connection } = await begun()
  if (typeof how === 'number') connection.socket.close(how)
  else connection.say({ t: 'end', reason: how })
  await expect.poll(() => shown().phase).toBe(phase)
  expect(shown()).toMatchObject({ code: null, expiresAt: null, endedReason })
  expect(shown().lastError?.code).toBe(error)
  await ask('stop')
  expect(await status()).toMatchObject({ phase: 'off', endedReason: null, lastError: null, activity: [] })
})

test.each([
  ['signed_out', 'signed_out', () => sessionChanged()],
  ['quit', 'user_ended', () => endRemoteSupport()],
  [
    'expired',
    'expired',
    () => {
      // The computer has slept past the end, and its timers with it.
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3_600_000 })
      shell.emit('resume')
    },
  ],
])('the server is told that it is over: %s', async (reason, endedReason, end) => {
  const { connection } = await begun()
  end()
  expect(await status()).toMatchObject({ phase: 'ended', endedReason })
  await expect.poll(() => connection.closed).toBe(`1000 ${reason}`)
  expect(connection.frames.at(-1)).toEqual({ t: 'bye', reason })
})

test('a session lasts as long as the server says, also when that is longer than a timer can wait', async () => {
  await begun('2199-01-01T00:00:00Z')
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(await status()).toMatchObject({ phase: 'waiting', expiresAt: '2199-01-01T00:00:00.000Z' })
})

test('a computer whose clock is far ahead gets a session all the same', async () => {
  await begun(new Date(Date.now() - 3_600_000).toISOString())
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(await status()).toMatchObject({ phase: 'waiting', expiresAt: null })
})

test('what the user switches is announced, and screenshots stay as they were chosen', async () => {
  catalog.tools = [tool('screenshot', 'screenshot', () => [])]
  const { connection } = await begun()
  expect(await ask('set-screenshot', 'no')).toMatchObject({ error: { code: 'invalid_input' } })
  await ask('set-screenshot', false)
  await expect
    .poll(() => connection.frames.at(-1))
    .toMatchObject({ t: 'caps', groups: { screenshot: false }, tools: [] })
  await ask('stop')
  const { connection: next } = await begun()
  expect(next.frames).toMatchObject([{ groups: { screenshot: false }, tools: [] }])
})

test('tools that are ready only later are announced then', async () => {
  let finish = () => {}
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  catalog.prepared = new Promise(resolve => {
    finish = resolve
  })
  const server = await tunnelServer()
  connect(server)
  const starting = ask('start')
  while ((await status()).phase === 'off') {
    vi.advanceTimersByTime(1000)
    await new Promise(resolve => setImmediate(resolve))
  }
  await starting
  const { frames } = await server.connection()
  expect(frames).toMatchObject([{ t: 'hello', tools: [] }])
  catalog.tools = [tool('list_projects', 'pipeline', () => [])]
  finish()
  vi.useRealTimers()
  await expect.poll(() => frames.at(-1)).toMatchObject({ t: 'caps', tools: [{ name: 'list_projects' }] })
})

test('who signs out while a session is being prepared gets none', async () => {
  const server = await tunnelServer()
  connect(server)
  const starting = ask('start')
  catalog.prepared = new Promise(resolve => setTimeout(resolve, 100))
  await new Promise(resolve => setTimeout(resolve, 20))
  sessionChanged()
  expect(await starting).toMatchObject({ ok: true, data: { phase: 'off' } })
  expect(server.connections).toEqual([])
})

test('project files are shared only by the user’s own click', async () => {
  expect(await ask('allow-code', 'p1')).toMatchObject({ error: { code: 'invalid_input' } })
  expect(await ask('allow-code', ['p1'])).toMatchObject({ error: { code: 'no_session' } })
  const { connection } = await begun()
  const candidates = [
    { projectId: 'p2', name: 'ada', root: join(projects, 'ada') },
    { projectId: 'p1', name: 'bo', root: join(projects, 'bo') },
  ]
  expect(await ask('code-candidates')).toEqual({ ok: true, data: candidates })
  expect(await ask('allow-code', ['p3'])).toMatchObject({ error: { code: 'no_projects' } })

  shell.answers.push(1)
  expect(await ask('allow-code', ['p1'])).toMatchObject({
    data: { groups: { code: false }, codeProjects: [] },
  })
  const question = shell.warnings.at(-1)
  expect(question).toMatchObject({
    message: 'Let Plovin support read this project’s files?',
    buttons: ['Allow', 'Cancel'],
    cancel: 1,
  })
  expect(question?.detail).toContain(`Folder:\n• bo — ${join(projects, 'bo')}\n\nDuring this session`)

  shell.answers.push(0)
  expect(await ask('allow-code')).toMatchObject({
    data: { groups: { code: true }, codeProjects: candidates },
  })
  await expect.poll(() => connection.frames.at(-1)).toMatchObject({ t: 'caps', groups: { code: true } })

  // A question that is still open when the session ends shares nothing with the next one.
  let click = (_: number) => {}
  shell.answers.push(
    new Promise<number>(resolve => {
      click = resolve
    }),
  )
  const asked = shell.warnings.length
  const late = ask('allow-code', ['p1'])
  await expect.poll(() => shell.warnings.length).toBe(asked + 1)
  await ask('stop')
  expect(shell.warnings.at(-1)?.signal?.aborted).toBe(true)
  await begun()
  click(0)
  await late
  expect(await status()).toMatchObject({ groups: { code: false }, codeProjects: [] })
})

test('the keys in the agents’ settings are known', async () => {
  mkdirSync(join(home, '.codex'), { recursive: true })
  writeFileSync(
    join(home, '.codex', 'auth.json'),
    JSON.stringify({ OPENAI_API_KEY: KEY, tokens: { account: 'short', access_token: `${KEY}-2` } }, null, 2),
  )
  vi.stubEnv('CODEX_HOME', join(home, '.codex'))
  vi.stubEnv('MY_SERVICE_TOKEN', `${KEY}-3`)
  vi.stubEnv('SSH_AUTH_SOCK', '/tmp/ssh-0123456789/agent.1')
  const { invalidateShellEnv } = await import('../../core/process')
  invalidateShellEnv()
  setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
  const keys = await agentKeys()
  vi.unstubAllEnvs()
  invalidateShellEnv()
  expect(keys).toEqual(expect.arrayContaining([KEY, `${KEY}-2`, `${KEY}-3`]))
  expect(keys.join()).not.toMatch(/short|agent\.1/)
})
