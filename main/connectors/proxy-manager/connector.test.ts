/*
 * Drives the Nginx Proxy Manager connector against a test proxy, from typed input through sign-in
 * to the kept login, and from there to the test message and the config. Tests change the proxy
 * while it runs: `proxy.user` alters rights, `proxy.plan` sets the next answers to a request, and
 * `proxy.close` takes it away. Steps within a test build on each other, since a saved login and
 * changed rights last until something replaces them. Two tests also go through the services, to
 * cover the workspace record and a disconnect during a check.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startProxyManager } from '../../../test/doubles/proxy-manager'
import { within } from '../../core/time-limit'
import { connectorFor } from '../../integrations/connector'
import { testTools } from '../../integrations/for-tests'
import { testConnection } from '../../integrations/service/connection-test'
import { disconnect, mcpConfigure } from '../../integrations/service/services'
import { get, putRecord } from '../../integrations/service/workspace-records'
import { must, testServices } from '../../session/for-tests'
import { registerConnectors } from '..'
import { loginFrom, readProxyLogin } from './login'

/**
 * Programs named here count as installed; with none, the status has no server. Connectors must be
 * registered before `connectorFor` can find one. The signal of `configure` never aborts unless a
 * test passes its own.
 */
async function setUp(...programs: string[]) {
  const tools = testTools(...programs)
  const proxy = await startProxyManager()
  onTestFinished(() => proxy.close())
  registerConnectors()
  const connector = connectorFor('nginx_proxy_manager')!
  const configure = (input: unknown, signal = new AbortController().signal) =>
    connector.configure!(input, signal)
  return { tools, proxy, connector, configure }
}

const refusal = (message: string | RegExp) => ({
  ok: false,
  error: { message: typeof message === 'string' ? message : expect.stringMatching(message) },
})

test('a login that works is kept, with no other program installed', async () => {
  const { proxy, connector, configure } = await setUp()
  const { url, email, password } = proxy.login
  expect(await connector.test()).toMatchObject({
    ok: false,
    onlyHere: true,
    message: 'Add the address and login of your Nginx Proxy Manager first.',
  })

  // `loginFrom` takes off /api/ and the spaces around the email, so the login read back equals
  // `proxy.login` exactly.
  const saved = await configure({ url: `${url}/api/`, email: ` ${email} `, password })
  expect(saved).toMatchObject({ ok: true, data: { authorized: true, error: null } })
  expect(await readProxyLogin()).toEqual(proxy.login)
  const passed = await connector.test()
  const host = new URL(url).host
  expect(passed).toMatchObject({ ok: true, message: `Nginx Proxy Manager 2.13.5 · ${host} · user` })
  expect(connector.configFor(passed.status)).toEqual({
    instance: host,
    version: '2.13.5',
    role: 'User · proxy hosts: manage · certificates: manage',
    auth: expect.stringMatching(/^Email \+ password · /),
  })

  // Without a password the kept one goes on, but never to another address.
  expect(await configure({ url, email })).toMatchObject({ ok: true })
  // A second proxy has another address, so `loginFrom` finds no password to reuse and throws
  // before `checkLogin` runs. The empty list of calls shows that the saved password was never sent
  // there.
  const elsewhere = await startProxyManager()
  onTestFinished(() => elsewhere.close())
  expect(await configure({ url: elsewhere.login.url, email })).toMatchObject(refusal('Enter the password.'))
  expect(elsewhere.calls).toEqual([])

  // What is refused, or canceled, leaves the login as it was.
  expect(await configure({ url, email, password: 'wrong' })).toMatchObject(
    refusal('Nginx Proxy Manager rejected the email or password.'),
  )
  // Leaves the sign-in without an answer, so the signal ends the wait. `keep` runs only after
  // `checkLogin` has returned, which is why neither this nor the wrong password above replaces the
  // saved login.
  proxy.plan('POST /api/tokens', 'silence')
  const canceled = configure({ url, email, password: 'another' }, within(300))
  expect(await canceled).toMatchObject(refusal('Canceled.'))
  expect(await readProxyLogin()).toEqual(proxy.login)

  await connector.forget!()
  expect(await readProxyLogin()).toBeNull()
})

test('a user needs both permissions, or to be an administrator', async () => {
  const { proxy, connector, configure } = await setUp()
  // A missing right doesn't refuse the login: it is saved, with `authorized` false. The later
  // steps can therefore call `connector.test()` alone, which asks the proxy anew.
  proxy.user.certificates = 'view'
  expect(await configure(proxy.login)).toMatchObject({ ok: true, data: { authorized: false } })
  proxy.user.visibility = 'user'
  const message = expect.stringContaining('Plovin can’t manage SSL Certificates, which stage 08 needs.')
  expect(await connector.test()).toMatchObject({ ok: false, onlyHere: true, message })
  proxy.user.certificates = 'manage'
  const own = expect.stringMatching(/user, who sees only their own items$/)
  expect(await connector.test()).toMatchObject({ ok: true, message: own })
  // Visibility is still `user` here, but `roleText` puts the administrator role first.
  proxy.user.admin = true
  expect(await connector.test()).toMatchObject({ ok: true, message: expect.stringMatching(/administrator$/) })

  // The proxy still answers, so the failure concerns this login only. Once it is closed, the
  // failure concerns everybody, and `onlyHere` turns false.
  proxy.user.disabled = true
  expect(await connector.test()).toMatchObject({ ok: false, onlyHere: true })
  // Nobody can deploy while it is away.
  await proxy.close()
  expect(await connector.test()).toMatchObject({ ok: false, onlyHere: false })
})

test('an instance that is away takes nothing from colleagues who use another', async () => {
  const { proxy, configure } = await setUp()
  await testServices()
  must(await configure(proxy.login))
  const known = must(await testConnection('nginx_proxy_manager')).integration!
  expect(known).toMatchObject({ status: 'connected' })
  await proxy.close()
  // The record now names another instance than the login on this machine, so the failed test must
  // leave its status alone. With the earlier record back, the same failure does set `unreachable`.
  must(
    await putRecord(known.toolId, { ...known, config: { ...known.config, instance: 'proxy.example.com' } }),
  )
  expect(must(await testConnection(known.toolId))).toMatchObject({ ok: false })
  expect(must(await get(known.toolId)).status).toBe('connected')
  must(await putRecord(known.toolId, known))
  await testConnection(known.toolId)
  expect(must(await get(known.toolId)).status).toBe('unreachable')
})

test('nothing is kept of a login that is still being checked when the tool is disconnected', async () => {
  const { proxy } = await setUp()
  await testServices()
  proxy.plan('POST /api/tokens', 'silence')
  const saving = mcpConfigure('nginx_proxy_manager', proxy.login)
  // Waits until the sign-in has reached the proxy. A disconnect before that could come ahead of
  // the check, and the overlap would go untested.
  await expect.poll(() => proxy.calls).toContain('POST /api/tokens')
  must(await disconnect('nginx_proxy_manager'))
  expect(await saving).toMatchObject({ ok: false, error: { code: 'canceled' } })
  expect(await readProxyLogin()).toBeNull()
})

test('what answers differently is told apart', async () => {
  const { proxy, configure } = await setUp()
  // Planned answers are used up one per request: the first `configure` meets 302, the second 404.
  // Later cases rely on the path answering normally again.
  proxy.plan('GET /api/', 302, 404)
  expect(await configure(proxy.login)).toMatchObject(refusal(/ redirects \(HTTP 302\)\. Enter the address/))
  expect(await configure(proxy.login)).toMatchObject(
    refusal(/ doesn’t answer like .* \(HTTP 404 at \/api\/\)/),
  )
  proxy.plan('GET /api/', 502)
  expect(await configure(proxy.login)).toMatchObject(refusal(/is still starting \(HTTP 502\)/))
  proxy.plan('POST /api/tokens', 500)
  expect(await configure(proxy.login)).toMatchObject(refusal(/couldn’t sign in \(HTTP 500: As planned\)/))
  proxy.user.twoFactor = true
  expect(await configure(proxy.login)).toMatchObject(refusal(/two-factor authentication/))
})

// Each row fails one check later in `loginFrom` than the row before: input, address, email,
// password. Only the last gets as far as looking for a saved password, and there is none.
test.each([
  [null, 'Enter the address and login of your Nginx Proxy Manager.'],
  [{ url: 'http://proxy.example.com', email: 'a@b.c', password: 'x' }, /^Use https for an instance outside/],
  [{ url: 'proxy.example.com', email: 'a b@c.d', password: 'x' }, 'Enter the email you sign in with.'],
  [{ url: 'proxy.example.com', email: 'a@b.c', password: '' }, 'Enter the password.'],
])('%j is no login', async (input, message) => {
  testTools()
  await expect(loginFrom(input)).rejects.toThrow(message)
})

test('the maker’s MCP server is shown where it is installed, and holds nothing back', async () => {
  const { tools, proxy, connector, configure } = await setUp('proxydesk-mcp-server')
  const program = { path: '', error: null, hosts: { proxy: 3, redirection: 1 } }
  expect(await configure(proxy.login)).toMatchObject({
    data: { proxyManager: { program: { ...program, path: expect.stringMatching(/proxydesk-mcp-server$/) } } },
  })
  expect((await connector.test()).message).toMatch(/· user · proxydesk 1\.2\.0 · 3 tools · 3 proxy hosts$/)

  // `explain` cuts off the bracketed prefix. The test still passes because the program's error
  // stays in `proxyManager.program`, apart from the status's own `error`.
  tools.set('proxydesk-mcp-server', { trouble: '[proxydesk] Node.js 24 is needed.' })
  expect(await connector.test()).toMatchObject({
    ok: true,
    status: {
      proxyManager: { program: { error: 'The MCP server didn’t answer: Node.js 24 is needed.' } },
    },
  })
})
