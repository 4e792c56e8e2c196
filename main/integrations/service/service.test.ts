/*
 * Drives the integrations' handlers through their channel names, as a window would, and compares
 * the answers with what the workspace's record says afterwards. A test gets its surroundings from
 * testScreens and, where it needs a service, registers a made-up connector whose outcome it can
 * change between calls. The order of calls inside a test matters, because the record left by one
 * call is what the next starts from. Some functions, such as assertToolsReady, recordUse and
 * markUnreachable, are called directly and work on the same workspace.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ConnectorStatus } from '../../../common/connections'
import { attentionMessage } from '../../../common/tools'
import { call } from '../../session'
import { must, testServices } from '../../session/for-tests'
import { activeWorkspaceId, holdWorkspace, inWorkspace } from '../../session/workspace/active'
import { type Connector, registerConnector } from '../connector'
import { testTools } from '../for-tests'
import { laterAreas, provideLaterAreas } from '../later-areas'
import type { IntegrationRecord } from '../records'
import type { TerminalEvent } from '../tool-adapter'
import { isExpiring } from './connection-test'
import { registerIntegrationsHandlers } from './handlers'
import { cancelAll } from './lock'
import { assertToolsReady } from './readiness'
import { markUnreachable, noteSuccessfulUse, putRecord, recordUse } from './workspace-records'

/** The screens, tools on this machine, and a workspace that Ines works in. */
async function testScreens(...programs: string[]) {
  const tools = testTools(...programs)
  const services = await testServices()
  registerIntegrationsHandlers()
  // A sign-in or test may still be running when an expectation fails halfway. Canceling it keeps
  // it from reaching into the next test.
  onTestFinished(cancelAll)
  const ask = (channel: string, ...args: unknown[]) =>
    services.shell.ask(`integrations:${channel}`, ...args) as Promise<{
      ok: boolean
      /**
       * `never` fits every type, so an answer can be handed on without stating what each channel
       * returns.
       */
      data: never
      error: never
    }>
  // The list grows over the whole test and is empty while there is no window, so it can be polled
  // from the start. Whoever waits for a second prompt has to count, since the first one is still
  // in it.
  const events = () =>
    services.shell.windows.all()[0]?.pushed.map(([, event]) => event as TerminalEvent) ?? []
  // Asks the services themselves, in the workspace that is active at the time of the call. That is
  // why one test wraps it in `inWorkspace`.
  const record = async (tool: string) => must(await call<IntegrationRecord>('GET', `/integrations/${tool}`))
  return { ...tools, ...services, ask, events, record }
}

/**
 * The 7 ms are there so that a test can see them taken out of the answer of mcp-status. The
 * address comes back as the card's `url` row by way of `configFor`.
 */
const status = (toolId: string): ConnectorStatus => ({
  toolId,
  product: toolId,
  kind: 'token',
  transport: 'http',
  serverUrl: 'https://acme.example',
  authorized: true,
  app: null,
  server: null,
  tools: [],
  error: null,
  checkedAt: new Date().toISOString(),
  latencyMs: 7,
})

/** A service whose test passes until it doesn't. */
function testConnector(toolId: string, more: Partial<Connector> = {}) {
  // The caller gets this very object and the connector reads it at each test, so setting a field
  // changes the next outcome without registering again.
  const outcome = { ok: true, onlyHere: false, tokenExpiry: null as string | null }
  // `more` is spread last and so replaces the defaults. Some tests register the same tool twice
  // and count on the later connector being used.
  registerConnector(toolId, {
    status: async () => status(toolId),
    test: async () => ({
      ...outcome,
      latencyMs: 12,
      message: outcome.ok ? 'Fine.' : 'Gone.',
      status: status(toolId),
    }),
    configFor: ({ serverUrl }) => ({ url: serverUrl }),
    ...more,
  })
  return outcome
}

test('installs a tool, signs in and connects it; who lacks it here stops nobody else', async () => {
  const screens = await testScreens()
  const { ask, events, record, set, shell } = screens
  // Read before it is replaced, so that it can be put back at the end: the later areas are shared
  // beyond this test.
  const { worksAgain } = laterAreas()
  const working: string[] = []
  provideLaterAreas({ worksAgain: tool => void working.push(tool) })
  onTestFinished(() => provideLaterAreas({ worksAgain }))
  // A failed test is still a successful answer, with `ok: false` inside its data. It creates no
  // record for a tool that was never connected, as the next call shows.
  expect(await ask('test-connection', 'chatgpt')).toMatchObject({
    data: { ok: false, integration: null, mirrorError: null },
  })
  expect(await ask('get', 'chatgpt')).toMatchObject({ error: { code: 'not_found' } })
  expect(await ask('sign-in', 'chatgpt', 'device')).toMatchObject({ error: { code: 'not_installed' } })
  expect(await ask('install', 'chatgpt', 'brew')).toMatchObject({
    error: { code: 'unavailable', message: expect.stringMatching(/^brew not found on /) },
  })

  set('codex', { account: null })
  expect(await ask('install', 'chatgpt', 'npm')).toMatchObject({
    data: { state: 'ready', auth: { state: 'signed_out' } },
  })
  expect(await ask('sign-in', 'chatgpt', '--evil')).toMatchObject({ error: { code: 'validation_failed' } })
  // Neither an installation that leaves the tool signed out nor a refused sign-in counts as the
  // tool working again.
  expect(working).toEqual([])
  expect(await ask('sign-in', 'chatgpt', 'device')).toMatchObject({ data: { auth: { label: 'ChatGPT' } } })
  expect(working).toEqual(['chatgpt'])
  expect(shell.done).toEqual(['openAddress https://auth.openai.com/codex/device'])
  expect(events()).toContainEqual({
    toolId: 'chatgpt',
    op: 'install',
    type: 'command',
    command: 'npm install -g --allow-scripts=@openai/codex @openai/codex@latest',
  })

  expect(await ask('test-connection', 'chatgpt')).toMatchObject({
    data: {
      ok: true,
      message: 'Codex CLI 0.177.3 · signed in with ChatGPT',
      integration: {
        status: 'connected',
        connectionType: 'terminal',
        config: { version: '0.177.3', auth: 'ChatGPT' },
      },
    },
  })
  expect(await ask('run-probe', 'chatgpt')).toMatchObject({ data: { ok: true, reply: 'PLOVIN_OK' } })
  // The connection test and the probe together have added one entry to that of the sign-in.
  expect(working).toEqual(['chatgpt', 'chatgpt'])
  expect((await record('chatgpt')).lastUsedAt).not.toBeNull()
  // The newest check comes first: that of the probe, then that of the connection test.
  expect(await ask('list-checks', 'chatgpt')).toMatchObject({
    data: [{ ok: true, message: expect.stringMatching(/^Run test prompt: Answered in /) }, { ok: true }],
  })

  // A program missing on this computer says nothing about the others. The record stays connected,
  // no third check is added, and the stage may start.
  screens.remove('codex')
  expect(await ask('test-connection', 'chatgpt')).toMatchObject({
    data: {
      ok: false,
      message: expect.stringMatching(/^Codex CLI is not installed on /),
      integration: { status: 'connected' },
    },
  })
  expect((await ask('list-checks', 'chatgpt')).data).toHaveLength(2)
  expect(await assertToolsReady({ number: 8, tools: ['chatgpt'] })).toBeNull()
  expect(must(await ask('disconnect', 'chatgpt'))).toBeNull()
})

test('one operation at a time for each tool, which can be typed to and canceled', async () => {
  const { ask, set, events, calls } = await testScreens('claude', 'codex')
  // Asking for a code keeps the sign-in running, and with it the tool occupied, until something is
  // typed.
  set('claude', { account: null, asksForCode: true })
  expect(await ask('send-input', 'claude_code', 'x')).toMatchObject({ error: { code: 'not_waiting' } })
  const signingIn = ask('sign-in', 'claude_code', 'browser')
  // Only once the prompt has been shown is the program known to be waiting for input.
  await vi.waitFor(() => expect(events().some(({ type }) => type === 'prompt')).toBe(true))
  expect(await ask('install', 'claude_code', 'npm')).toMatchObject({ error: { code: 'busy' } })
  expect(await ask('local-status', 'chatgpt')).toMatchObject({ data: { state: 'ready' } })
  // Blank or overlong input is refused without ending the sign-in, as the code sent after it still
  // arrives.
  expect(await ask('send-input', 'claude_code', ' \n')).toMatchObject({
    error: { code: 'validation_failed' },
  })
  expect(await ask('send-input', 'claude_code', 'x'.repeat(4097))).toMatchObject({
    error: { code: 'validation_failed' },
  })
  expect(await ask('send-input', 'claude_code', ' code-from-page\r\n')).toMatchObject({ ok: true })
  expect(await signingIn).toMatchObject({ data: { auth: { state: 'signed_in' } } })
  // The code goes to the program as typed input and must not turn up among the recorded commands.
  expect(JSON.stringify(calls())).not.toContain('code-from-page')

  set('claude', { account: null, asksForCode: true })
  const again = ask('sign-in', 'claude_code', 'browser')
  // The prompt of the first sign-in is still in the list. Waiting for just one would pass at once,
  // and the cancel could come too early.
  await vi.waitFor(() => expect(events().filter(({ type }) => type === 'prompt')).toHaveLength(2))
  await ask('cancel', 'claude_code')
  // The first sign-in isn't over yet, but nothing has to be waited for.
  const next = ask('sign-in', 'claude_code', 'nope')
  expect(await again).toMatchObject({ error: { message: 'Sign-in canceled.' } })
  // The complaint is about the mode, not that the tool is busy, so the canceled sign-in no longer
  // stood in the way.
  expect(await next).toMatchObject({ error: { message: 'Unknown sign-in mode.' } })
})

test('what a page names and nobody knows becomes no command', async () => {
  const { ask, calls } = await testScreens('claude')
  // Besides unknown names, these are path pieces, names that plain objects inherit and would
  // therefore find in a lookup, and values that aren't strings.
  const names = ['', 'nope', '../../x', '__proto__', 'constructor', null, { toolId: 'claude_code' }]
  for (const name of names) {
    for (const channel of [
      'local-status',
      'mcp-status',
      'mcp-open-app',
      'test-connection',
      'run-probe',
      'rotate-token',
    ]) {
      expect(await ask(channel, name), `${channel} ${name}`).toMatchObject({ error: { code: 'unsupported' } })
    }
  }
  expect(await ask('install', 'claude_code', 'npm; rm -rf /')).toMatchObject({
    error: { code: 'validation_failed' },
  })
  expect(calls()).toEqual([])
})

test('services are connected, and hold a stage back before their token expires', async () => {
  const { ask, record } = await testScreens()
  const outcome = testConnector('sonarqube')
  const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString()
  // Eight days are more than the week from which a token counts as expiring, six days are less.
  outcome.tokenExpiry = inDays(8)
  expect(await ask('test-connection', 'sonarqube')).toMatchObject({
    data: {
      mcp: { toolId: 'sonarqube' },
      integration: { status: 'connected', config: { url: 'https://acme.example' } },
    },
  })
  outcome.tokenExpiry = inDays(6)
  await ask('test-connection', 'sonarqube')
  expect(await record('sonarqube')).toMatchObject({
    status: 'token_expiring',
    tokenExpiry: outcome.tokenExpiry,
  })
  // Slack has no record, so it has no status that could block. SonarQube is tested again first,
  // but its token still ends in six days, so it stays in the message.
  expect(await assertToolsReady({ number: 8, tools: ['slack', 'sonarqube'] })).toMatchObject({
    error: {
      message: expect.stringMatching(
        /^SonarQube’s token is expiring\. Test its connection \(or rotate its token\)/,
      ),
    },
  })
  // The connector has no `rotate`, so the sentence comes from the tool's own entry and no test
  // follows.
  expect(await ask('rotate-token', 'sonarqube')).toMatchObject({
    error: { message: 'Paste a new SonarQube user token to rotate it.' },
  })
  const answer = await ask('mcp-status', 'sonarqube')
  expect(answer.data).not.toHaveProperty('latencyMs')
})

test('a service that answers nobody holds a stage back, one that this user can’t use doesn’t', async () => {
  const { ask, record } = await testScreens()
  const outcome = testConnector('sonarqube')
  await ask('test-connection', 'sonarqube')
  outcome.ok = false
  // With `onlyHere` the failure concerns this user alone: the answer reports it, but the shared
  // record stays connected.
  outcome.onlyHere = true
  expect(await ask('test-connection', 'sonarqube')).toMatchObject({ data: { ok: false } })
  expect(await record('sonarqube')).toMatchObject({ status: 'connected' })

  outcome.onlyHere = false
  await ask('test-connection', 'sonarqube')
  // The start tests the service once more, and as that fails too, the stage is held back.
  expect(await assertToolsReady({ number: 8, tools: ['sonarqube'] })).toMatchObject({
    error: {
      code: 'integration_unreachable',
      message: 'SonarQube is unreachable. Test its connection in Integrations, then start the stage again.',
    },
  })
  expect(must(await ask('disconnect', 'sonarqube'))).toBeNull()
  // The connector would still fail, but a disconnected tool doesn't block.
  expect(await assertToolsReady({ number: 8, tools: ['sonarqube'] })).toBeNull()
})

test('a tool that is disconnected during its test stays disconnected', async () => {
  const { ask, record } = await testScreens()
  testConnector('linear')
  await ask('test-connection', 'linear')
  let answer = () => {}
  // The function given to a promise runs at once, so `answer` is already the real one when it is
  // called below.
  const slow = new Promise<void>(resolve => {
    answer = resolve
  })
  const test = vi.fn(async () => {
    await slow
    return { ok: true, latencyMs: 12, message: 'Fine.', status: status('linear') }
  })
  // The quick test before has created the record. This one hangs until `answer` is called, which
  // leaves time to disconnect in between.
  testConnector('linear', { test })
  const testing = ask('test-connection', 'linear')
  await vi.waitFor(() => expect(test).toHaveBeenCalled())
  // The test has asked what the workspace knows of it.
  await record('linear')
  must(await ask('disconnect', 'linear'))
  answer()
  // The connector reports success, yet the answer is a failure, and the record isn't set back to
  // connected.
  expect(await testing).toMatchObject({
    data: {
      ok: false,
      message: 'Linear was disconnected meanwhile.',
      integration: { status: 'disconnected' },
    },
  })
  expect(await record('linear')).toMatchObject({ status: 'disconnected' })
})

test('what a tool has to tell of many servers is noted down as far as there is room', async () => {
  const { ask, record } = await testScreens()
  // 27 characters repeated 200 times make 5400, more than a row of the card may hold.
  const long = 'staging (203.0.113.10:22), '.repeat(200)
  testConnector('ssh', {
    configFor: () => ({ servers: long }),
    test: async () => ({ ok: true, latencyMs: 12, message: long, status: status('ssh') }),
  })
  // The user gets the whole message. Only what is stored is shortened, and a null `mirrorError`
  // means that storing worked.
  expect(must(await ask('test-connection', 'ssh'))).toMatchObject({ message: long, mirrorError: null })
  expect((await record('ssh')).config.servers).toMatch(/^staging .+…$/)
})

test('a test whose outcome can’t be noted down still tells how the tool is', async () => {
  const { ask, stop } = await testScreens()
  testConnector('docker')
  await stop()
  expect(await ask('test-connection', 'docker')).toMatchObject({
    data: { ok: true, integration: null, mirrorError: expect.stringMatching(/^Couldn’t reach/) },
  })
  // The list of records can't be read, which counts as an empty list, so nothing blocks.
  expect(await assertToolsReady({ number: 8, tools: ['docker'] })).toBeNull()
})

test('setting a service up can be canceled, and a failure of its own code is an answer', async () => {
  const { ask } = await testScreens()
  testConnector('ollama', {
    // This settles only when the signal aborts, so the test would hang if the cancel didn't get
    // through. The code "x" is replaced by "canceled", while the message is kept.
    configure: (_, signal) =>
      new Promise(resolve =>
        signal.addEventListener('abort', () =>
          resolve({ ok: false, error: { code: 'x', message: 'Canceled.' } }),
        ),
      ),
  })
  const configuring = ask('mcp-configure', 'ollama', {})
  await ask('cancel', 'ollama')
  expect(await configuring).toMatchObject({ error: { code: 'canceled', message: 'Canceled.' } })
  testConnector('ollama', { configure: () => Promise.reject(new TypeError('url is undefined')) })
  expect(await ask('mcp-configure', 'ollama', null)).toMatchObject({ error: { code: 'internal_error' } })
})

test('uses are noted down now and then', async () => {
  const { ask } = await testScreens()
  testConnector('cloudflare')
  await ask('test-connection', 'cloudflare')
  const checks = async () => ((await ask('list-checks', 'cloudflare')).data as unknown[]).length
  const failed = { ok: false, message: 'x'.repeat(600), lasting: true }
  // A passing failure returns before the time is remembered, so it doesn't use up the ten minutes
  // for the lasting one that follows.
  await recordUse('cloudflare', { ok: false, message: 'Busy.' })
  expect(await checks()).toBe(1)
  await recordUse('cloudflare', failed)
  await recordUse('cloudflare', failed)
  // The connection test made the first check and the first lasting failure the second. The repeat
  // falls within ten minutes and is dropped, until `force` lets one through.
  expect(await checks()).toBe(2)
  await recordUse('cloudflare', failed, { force: true })
  expect(await checks()).toBe(3)
  // Without a record there is nothing to note the use in, and none is created.
  await recordUse('vercel', failed)
  expect(await ask('get', 'vercel')).toMatchObject({ error: { code: 'not_found' } })
})

test('a use is noted where it happened, also when the user looks at another workspace right after', async () => {
  const { ask, record } = await testScreens()
  testConnector('vercel')
  await ask('test-connection', 'vercel')
  const mine = activeWorkspaceId()
  noteSuccessfulUse('vercel')
  // The note is written a second later, when the other workspace is already active. It has to land
  // in the one that was active when the use was reported.
  holdWorkspace('wks_other')
  const noted = () => inWorkspace(mine, async () => (await record('vercel')).lastUsedAt)
  await expect.poll(noted, { timeout: 20_000 }).not.toBeNull()
})

test('a tool that one computer couldn’t reach holds nobody back who does', async () => {
  const { ask, record } = await testScreens()
  const outcome = testConnector('cloudflare')
  await ask('test-connection', 'cloudflare')
  await markUnreachable('cloudflare', 'No answer.', 20_000)
  expect(await record('cloudflare')).toMatchObject({ status: 'unreachable' })
  expect(await ask('list-checks', 'cloudflare')).toMatchObject({
    data: [{ ok: false, latencyMs: 20_000 }, {}],
  })
  const stage = { number: 8, tools: ['cloudflare'] }
  outcome.ok = false
  expect(await assertToolsReady(stage)).toMatchObject({ error: { code: 'integration_unreachable' } })
  outcome.ok = true
  // The record still says unreachable when the stage asks. The new test passes and sets it to
  // connected, so the second look finds nothing blocking.
  expect(await assertToolsReady(stage)).toBeNull()
  expect(await record('cloudflare')).toMatchObject({ status: 'connected' })

  // Everybody has a token of their own, and a colleague's ends soon.
  const colleague = { ...(await record('cloudflare')), status: 'token_expiring' as const }
  must(await putRecord('cloudflare', colleague))
  // The test with this user's token, which has no end date, overwrites the colleague's status.
  expect(await assertToolsReady(stage)).toBeNull()

  await markUnreachable('vercel', 'No answer.', null)
  expect(await ask('get', 'vercel')).toMatchObject({ error: { code: 'not_found' } })
})

// Seven days to the second still count as expiring, one second more doesn't. A token already ended
// counts too, but a missing or unreadable date doesn't.
test.each([
  [null, false],
  ['2030-01-08T00:00:00Z', true],
  ['2030-01-08T00:00:01Z', false],
  ['2029-01-01T00:00:00Z', true],
  ['soon', false],
])('a token that ends at %s is expiring: %s', (expiry, expiring) =>
  expect(isExpiring(expiry, Date.parse('2030-01-01T00:00:00Z'))).toBe(expiring),
)

test('several tools share one message', () => {
  const tools = [
    { name: 'GitHub', status: 'unreachable' as const },
    { name: 'Vercel', status: 'token_expiring' as const },
  ]
  // The hint about rotating appears because one of the tools has an expiring token. For a tool
  // that is only unreachable it is left out.
  expect(attentionMessage(tools)).toBe(
    'GitHub is unreachable and Vercel’s token is expiring. Test its connection (or rotate its token) in Integrations, then start the stage again.',
  )
})
