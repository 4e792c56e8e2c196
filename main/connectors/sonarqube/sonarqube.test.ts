/*
 * Drives the SonarQube connector through its public calls against a SonarQube double on this
 * machine and doubled command line programs. `setUp` starts the double, points the settings at it
 * and registers the connectors. The tests then change the double's fields, or plan single answers,
 * between calls to bring the connector into its next state. Steps within a test build on what was
 * saved before, so their order matters. The table at the end needs no server, as it checks
 * `loginFrom` directly.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startSonarQube } from '../../../test/doubles/sonarqube'
import { config, setConfig } from '../../core/config'
import { within } from '../../core/time-limit'
import { connectorFor } from '../../integrations/connector'
import { testContext, testTools } from '../../integrations/for-tests'
import { registerConnectors, scannerAccess } from '..'
import { loginFrom } from './settings'

async function setUp(...programs: string[]) {
  const tools = testTools(...programs)
  const sonar = await startSonarQube()
  // Registered right after the start, so that the server is closed even when a later assertion
  // fails.
  onTestFinished(() => sonar.close())
  // The Cloud inputs below carry no address, so these two settings are what leads them to the
  // double. The rest of the configuration is kept.
  setConfig({ ...config(), sonarCloudUrl: sonar.url, sonarCloudMcpUrl: `${sonar.url}/mcp` })
  registerConnectors()
  const connector = connectorFor('sonarqube')!
  // The default signal is never aborted. A test that wants to cancel passes its own.
  const configure = (input: object, signal = new AbortController().signal) =>
    connector.configure!(input, signal)
  const onServer = { platform: 'server', url: sonar.url, token: sonar.token }
  return { tools, sonar, connector, configure, onServer }
}

/**
 * A string has to equal the whole message, while a pattern may match a part of it.
 */
const refusal = (message: string | RegExp) => ({
  ok: false,
  error: { message: typeof message === 'string' ? message : expect.stringMatching(message) },
})

test('a server with an MCP server of its own is connected with a user’s token', async () => {
  const { sonar, connector, configure, onServer } = await setUp()
  expect(await connector.test()).toMatchObject({
    ok: false,
    onlyHere: true,
    message: 'Add your SonarQube user token first.',
  })
  expect(await scannerAccess()).toBeNull()

  // The offset has to be counted in: 10:00 at +0100 is 09:00 UTC, which the test result below
  // expects as an ISO string.
  sonar.tokenExpiry = '2027-03-01T10:00:00+0100'
  // The slash at the end must not be kept: `configFor` is expected to give the address without it,
  // and `/mcp` is appended to that.
  const saved = await configure({ ...onServer, url: `${sonar.url}/` })
  const instance = 'SonarQube Server 2025.1 · Enterprise Edition'
  expect(saved).toMatchObject({
    ok: true,
    data: { authorized: true, error: null, app: null, sonar: { instance, user: 'ines.halden', projects: 2 } },
  })
  const passed = await connector.test()
  expect(passed).toMatchObject({
    ok: true,
    message: `${instance} · Vendor MCP 2.0.0 · 3 tools · 2 projects`,
    tokenExpiry: '2027-03-01T09:00:00.000Z',
  })
  expect(connector.configFor(passed.status)).toMatchObject({ instance: sonar.url, url: `${sonar.url}/mcp` })
  expect(await scannerAccess()).toEqual({
    platform: 'server',
    label: 'SonarQube Server',
    url: sonar.url,
    organization: null,
    token: sonar.token,
  })

  // Without a token the kept one goes on, but never to another address.
  expect(await configure({ ...onServer, token: '' })).toMatchObject({ ok: true })
  const elsewhere = await startSonarQube()
  onTestFinished(() => elsewhere.close())
  const moved = { ...onServer, url: elsewhere.url, token: '' }
  expect(await configure(moved)).toMatchObject(refusal('Paste a SonarQube user token.'))
  // The message alone wouldn't show that the kept token stayed here. An empty list of calls proves
  // that the other server wasn't even contacted.
  expect(elsewhere.calls).toEqual([])

  // What is refused, or canceled at any point, leaves everything as it was.
  expect(await configure({ ...onServer, token: 'squ_other' })).toMatchObject(
    refusal(/^SonarQube rejected the token/),
  )
  // The MCP request gets no answer, so the attempt is still waiting when the signal from
  // `within(500)` cancels it.
  sonar.plan('POST /mcp', 'silence')
  expect(await configure(onServer, within(500))).toMatchObject(refusal('Canceled.'))
  // Neither the rejected token nor the canceled attempt has replaced the saved login.
  expect(await connector.status()).toMatchObject({ authorized: true, sonar: { via: 'hosted' } })

  // A token is one person's; a server that is away is away for everybody.
  sonar.token = null
  expect(await connector.test()).toMatchObject({
    ok: false,
    onlyHere: true,
    status: { sonar: { user: null } },
  })
  // `setUp` closes the same server again when the test ends, so the double has to bear a second
  // call.
  await sonar.close()
  expect(await connector.test()).toMatchObject({ ok: false, onlyHere: false })
  await connector.forget!()
  expect(await scannerAccess()).toBeNull()
})

test('on SonarQube Cloud the organization follows from the token, when there is only one', async () => {
  const { sonar, configure } = await setUp()
  const input = { platform: 'cloud', token: sonar.token }
  // The double starts without organizations, so a valid token alone isn't enough here.
  expect(await configure(input)).toMatchObject(
    refusal('ines.halden doesn’t belong to any organization on SonarQube Cloud.'),
  )
  sonar.organizations = ['halden']
  expect(await configure(input)).toMatchObject({
    data: { serverUrl: `${sonar.url}/mcp`, sonar: { instance: 'SonarQube Cloud', organization: 'halden' } },
  })
  sonar.organizations = ['halden', 'acme']
  expect(await configure(input)).toMatchObject(refusal(/several organizations: halden, acme\. Enter the one/))
  expect(await configure({ ...input, organization: 'other' })).toMatchObject(
    refusal('ines.halden isn’t a member of “other”. Organizations for this token: halden, acme.'),
  )
  // The spaces around the key are trimmed before it is compared with the token's organizations.
  expect(await configure({ ...input, organization: ' acme ' })).toMatchObject({ ok: true })
})

async function setUpContainer() {
  const world = await setUp()
  // This machine may have a Docker of its own.
  vi.stubEnv('PATH', join(world.tools.folder, 'bin'))
  // Without an MCP server at the SonarQube address, the connector falls back to running one in
  // Docker. `message` runs the connector's test anew at each call, so it reflects what has changed
  // since.
  world.sonar.hostsMcp = false
  return { ...world, message: async () => (await world.connector.test()).message }
}

const IMAGE = 'sonarsource/sonarqube-mcp'

test('another server’s MCP server runs in a container, once its image is there', async () => {
  const { tools, sonar, connector, configure, onServer, message } = await setUpContainer()
  sonar.edition = 'community'
  sonar.version = '25.6.0.109173'
  // Saving succeeds although the image is missing: `authorized` is false, but `error` stays null,
  // since a download that is still to be done isn't a failure. The version 25.6.0.109173 is
  // shortened to 25.6.
  expect(await configure(onServer)).toMatchObject({
    data: {
      authorized: false,
      error: null,
      sonar: { instance: 'SonarQube Community Build 25.6', via: 'docker', image: { present: false } },
    },
  })
  // From here on one obstacle is removed at a time: Docker isn't installed, then isn't running,
  // then lacks the image. Each message names the first one that is left.
  expect(await message()).toMatch(/^The SonarQube MCP server runs in Docker, and Docker isn’t installed on/)
  tools.add('docker')
  tools.set('docker', { off: true })
  expect(await message()).toBe('Docker isn’t running, so the SonarQube MCP server can’t start.')
  tools.set('docker', {})
  expect(await message()).toBe(`Download the ${IMAGE} image first.`)

  const { context, steps } = testContext(tools.env)
  expect(await connector.installServer!(context)).toMatchObject({ ok: true })
  expect(steps[0]).toEqual({ type: 'command', command: `docker pull ${IMAGE}` })
  expect(steps.at(-1)).toEqual({ type: 'exit', code: 0, ok: true })
  expect(await message()).toBe(
    'SonarQube Community Build 25.6 · sonarqube-mcp-server 1.4.0 · 2 tools · 1 project',
  )
  const started = tools.calls().findLast(({ call }) => call.startsWith('docker run'))!
  expect(started.call).not.toContain(sonar.token)
  expect(started.env).toMatchObject({
    SONARQUBE_TOKEN: sonar.token,
    SONARQUBE_URL: sonar.url.replace('127.0.0.1', 'host.docker.internal'),
  })
})

test('a damaged image is removed before it is downloaded again', async () => {
  const { tools, connector, configure, onServer } = await setUpContainer()
  tools.add('docker')
  tools.set('docker', { images: [IMAGE], damaged: [IMAGE] })
  expect(await configure(onServer)).toMatchObject({
    data: {
      error: expect.stringMatching(/ is damaged \(Invalid or corrupt jarfile .*\)\. Download it again\.$/),
      sonar: { image: { damaged: true } },
    },
  })
  // The planned failure is used up by the first download, so the second `installServer` below
  // succeeds without further preparation.
  tools.plan('docker pull', { stderr: 'toomanyrequests: slow down\n', code: 1 })
  const { context, steps } = testContext(tools.env)
  expect(await connector.installServer!(context)).toEqual({
    ok: false,
    message: 'toomanyrequests: slow down',
  })
  // Joined with `&&`, the download starts only after the removal has worked.
  expect(steps[0]).toMatchObject({ command: `docker image rm ${IMAGE} && docker pull ${IMAGE}` })
  expect(steps.at(-1)).toEqual({ type: 'exit', code: 1, ok: false })
  expect(await connector.installServer!(testContext(tools.env).context)).toMatchObject({ ok: true })
  expect(await connector.status()).toMatchObject({ authorized: true, error: null })
})

test('what answers differently, or is too old, is told apart', async () => {
  const { sonar, configure, onServer } = await setUp()
  // The two planned answers are used in turn: the first `configure` meets the redirect, the second
  // the 404. After that the double answers with its `version` again.
  sonar.plan('GET /api/server/version', 302, 404)
  expect(await configure(onServer)).toMatchObject(refusal(/ redirects \(HTTP 302\)\. Enter the address/))
  expect(await configure(onServer)).toMatchObject(
    refusal(/ doesn’t answer like a SonarQube server \(HTTP 404/),
  )
  sonar.version = '10.7.0.96327'
  expect(await configure(onServer)).toMatchObject(
    refusal(/^SonarQube 10\.7 is too old for the SonarQube MCP/),
  )
})

// `constructor` is a name that plain objects inherit, so a careless lookup of the platform would
// find something under it. It has to be refused like any unknown platform.
test.each([
  [null, 'Choose SonarQube Cloud or SonarQube Server.'],
  [{ platform: 'constructor' }, 'Choose SonarQube Cloud or SonarQube Server.'],
  [
    { platform: 'server', url: 'http://sonar.example.com', token: 'squ_1' },
    /^Use https for a server outside/,
  ],
  [{ platform: 'cloud', organization: 'a b', token: 'squ_1' }, 'That isn’t a valid organization key.'],
  [{ platform: 'cloud', token: ' ' }, 'Paste a SonarQube user token.'],
  [{ platform: 'cloud', token: 'squ_1 squ_2' }, 'That doesn’t look like a SonarQube token.'],
  [{ platform: 'cloud', token: 'sqp_1' }, /^That is an analysis token/],
])('%j can’t be saved', async (input, message) => {
  // `loginFrom` throws, where `configure` answers with a refusal. A string given to `toThrow`
  // needs to be only a part of the message.
  testTools()
  await expect(loginFrom(input)).rejects.toThrow(message)
})
