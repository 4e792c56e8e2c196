/*
 * Runs the proxy client against a double of Nginx Proxy Manager over real HTTP on this machine.
 * Each test gets a double and a session of its own, changes the double's state or plans its
 * answers, and then calls the client. Results are checked in what the client returns, in what the
 * double has stored, and in what a visitor of the name sees. Failures go on into proxyCauses and
 * certificateCauses, so the wording of errors and the causes read from it are tested together.
 * Steps within a test build on each other, so their order matters.
 */
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { startProxyManager } from '../../../test/doubles/proxy-manager'
import { within } from '../../core/time-limit'
import { certificateCauses, proxyCauses } from './causes'
import {
  disableProxyHost,
  findCertificate,
  findProxyHost,
  mayBeHidden,
  pointProxyHost,
  requestCertificate,
  setCertificate,
  signIn,
  upsertProxyHost,
} from './client'
import { type ProxyError, req } from './request'

const SHOP = 'shop.example.com'

/**
 * Has to be called while a test runs, since onTestFinished ties the closing of the double to that
 * test.
 */
async function manager() {
  const proxy = await startProxyManager()
  onTestFinished(() => proxy.close())
  return { proxy, session: await signIn(proxy.login) }
}

/** A version of the product, which tells its own name. */
async function version(name: string) {
  // The answer has the Host header too, so "one shop.example.com" shows both which version was
  // reached and that the proxy passed the name on. Port 0 has the system choose a free one.
  const server = createServer((request, response) => response.end(`${name} ${request.headers.host}`))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  return { hostname: SHOP, forwardHost: '127.0.0.1', forwardPort: port }
}

/**
 * Connects to the proxy's port and names the shop only in the Host header, so no DNS is needed.
 * Without an agent, each visit opens a new connection. Resolves to status and body, such as "200
 * one shop.example.com".
 */
const visit = (port: number) =>
  new Promise<string>((resolve, reject) =>
    get({ host: '127.0.0.1', port, headers: { host: SHOP }, agent: false }, async response => {
      let text = `${response.statusCode} `
      for await (const piece of response) text += piece
      resolve(text)
    }).on('error', reject),
  )

test('a name leads to the version that it was pointed at last', async () => {
  const { proxy, session } = await manager()
  const one = await version('one')
  const two = await version('two')
  // Visits again until the answer matches or the poll's time runs out, so a change needn't show at
  // once.
  const sees = (answer: RegExp | string) => expect.poll(() => visit(proxy.port)).toMatch(answer)
  await sees(/^200 Congratulations/)

  const requests: string[] = []
  const host = await upsertProxyHost(session, undefined, one, undefined, undefined, line =>
    requests.push(line),
  )
  expect(requests).toEqual([`POST ${proxy.login.url}/api/nginx/proxy-hosts`])
  await sees(`200 one ${SHOP}`)

  // What somebody has set there by hand stays.
  Object.assign(proxy.hosts[0]!, { advanced_config: 'client_max_body_size 1g;', certificate_id: 7 })
  await disableProxyHost(session, host.id)
  await sees(/^200 Congratulations/)
  // Capitals in the name make no difference, as findProxyHost compares in lower case.
  const existing = await findProxyHost(session, 'Shop.Example.com')
  // The host has certificate 7 already, so the offered 9 is left out of the request. Without a
  // mark, advanced_config isn't sent either. The disabled host comes back enabled.
  const moved = await upsertProxyHost(session, existing, two, { id: 9, name: 'other' })
  expect(moved).toMatchObject({ id: host.id, enabled: true, certificate_id: 7 })
  expect(proxy.hosts).toMatchObject([{ advanced_config: 'client_max_body_size 1g;', certificate_id: 7 }])
  await sees(`200 two ${SHOP}`)

  await pointProxyHost(session, host, { forward_host: one.forwardHost, forward_port: one.forwardPort })
  await sees(`200 one ${SHOP}`)
  // Nothing is expected to listen on port 1, so the proxy itself answers with 502.
  await pointProxyHost(session, host, { forward_host: '127.0.0.1', forward_port: 1 })
  await sees(/^502 /)
})

test('a certificate is issued by old and new releases, and served', async () => {
  const { proxy, session } = await manager()
  const lines: string[] = []
  // The double refuses the email at first. The three lines are the first request, the note that it
  // is asked again, and the second request.
  const issued = await requestCertificate(session, [SHOP], 'ana@example.com', undefined, line =>
    lines.push(line),
  )
  expect(lines).toHaveLength(3)
  expect(lines[1]).toMatch(/asking again without it\.$/)
  proxy.takesEmail = true
  expect(await requestCertificate(session, ['b.example.com'], 'ana@example.com')).toMatchObject({ id: 2 })

  expect(await findCertificate(session, [SHOP])).toEqual(issued)
  // The certificate doesn't say isForced, which counts as forced.
  const host = await upsertProxyHost(session, undefined, await version('one'), issued)
  expect(host).toMatchObject({ certificate_id: issued.id, ssl_forced: true, http2_support: true })
  // HTTP/2 stays on, since it depends on the certificate's id being above 0 and not on `forced`.
  await setCertificate(session, host.id, issued.id, { forced: false })
  expect(proxy.hosts[0]).toMatchObject({ certificate_id: issued.id, ssl_forced: false, http2_support: true })

  proxy.canIssueCertificates = false
  const refused = await requestCertificate(session, ['c.example.com'], 'ana@example.com').catch(
    error => error,
  )
  expect(refused).toMatchObject({
    network: false,
    status: 500,
    message: expect.stringMatching(/→ 500: Some challenges have failed\.$/),
  })
  // The message speaks of challenges and not of a rate limit, so the unreachable name is the cause
  // given.
  expect(certificateCauses(refused, 'c.example.com')[0]).toContain('http://c.example.com/.well-known/')
})

// To be taken, a pattern must equal the name or "*.example.com", and the certificate must be good
// for more than 24 hours: 48 will do, 12 won't. Null stands for no expiry date, which counts as
// not expiring.
test.each([
  ['*.example.com', 48, true],
  ['*.Example.com', 48, true],
  ['*.example.com', 12, false],
  ['*.com', 48, false],
  ['example.com', 48, false],
  ['SHOP.example.com', null, true],
])('a certificate for %s, good for %s hours, is taken: %s', async (pattern, hours, taken) => {
  const { proxy, session } = await manager()
  const end = new Date(Date.now() + (hours ?? 0) * 3_600_000).toISOString()
  // Cuts "2027-03-01T10:00:00.000Z" down to "2027-03-01 10:00:00", the form that the client reads
  // as UTC.
  const expires_on = hours === null ? null : end.slice(0, 19).replace('T', ' ')
  // The fitting name comes second, so the client has to look at more than the first. With an empty
  // nice_name, the found name is made of the domain names.
  proxy.certificates.push({ id: 4, nice_name: '', domain_names: ['a.test', pattern], expires_on })
  const expected = taken ? { id: 4, name: `a.test, ${pattern}` } : undefined
  expect(await findCertificate(session, [SHOP])).toEqual(expected)
})

test('failures tell whether to try again, and what is likely behind them', async () => {
  const { proxy, session } = await manager()
  const { url } = proxy.login
  // Turns the expected rejection into a value. Work that succeeds fails the test, as the second
  // handler doesn't catch what the first one throws.
  const failure = (work: Promise<unknown>) =>
    work.then(
      () => expect.unreachable(),
      (error: ProxyError) => error,
    )
  const hosts = () => failure(findProxyHost(session, SHOP))
  const first = (error: ProxyError) => proxyCauses(error, url)[0]

  // The planned answers are used up one for each request: 503 for the first call below, 400 for
  // the second.
  proxy.plan('GET /api/nginx', 503, 400)
  expect(await hosts()).toMatchObject({ network: true, status: 503 })
  expect(await hosts()).toMatchObject({
    network: false,
    message: `GET ${url}/api/nginx/proxy-hosts → 400: As planned`,
  })
  // Something on the way answers in its place.
  proxy.plan(/\/api\/nginx/, 200, 200)
  expect(await hosts()).toMatchObject({ message: 'Nginx Proxy Manager didn’t return its proxy hosts.' })
  expect(await failure(upsertProxyHost(session, undefined, await version('one')))).toMatchObject({
    message: 'Nginx Proxy Manager didn’t return the proxy host.',
  })
  // Everything new comes to nothing there, and its answer doesn't say why.
  proxy.nginxError = 'nginx: [emerg] unknown directive "x" in /data/nginx/custom/http.conf:1'
  expect(first(await failure(upsertProxyHost(session, undefined, await version('one'))))).toContain(
    'nginx -t',
  )
  proxy.nginxError = null
  // The failed request above has still left its host in the double. With another owner, it becomes
  // the one that the saved user isn't shown further down.
  proxy.hosts[0]!.owner_user_id = 2
  expect(first(await failure(findProxyHost({ ...session, token: 'old' }, SHOP)))).toContain('signs in again')
  proxy.user.visibility = 'user'
  expect(await mayBeHidden(session, SHOP)).toBe(true)
  // The double's message that the name is in use decides here; proxyCauses looks for it before the
  // general causes of a 400.
  expect(first(await failure(upsertProxyHost(session, undefined, await version('one'))))).toMatch(
    /has a proxy host that the saved user can’t see/,
  )
  proxy.user.proxyHosts = 'hidden'
  expect(first(await hosts())).toMatch(/^The saved user can’t manage proxy hosts/)

  const wrong = await failure(signIn({ ...proxy.login, password: 'wrong' }))
  expect(wrong).toMatchObject({ network: false, message: expect.stringContaining('refused the saved login') })
  // signIn sets `refused`, which leads to this cause whatever the status was.
  expect(first(wrong)).toMatch(/^The user’s password changed/)
  proxy.user.twoFactor = true
  expect((await failure(signIn(proxy.login))).message).toMatch(/two-factor/)

  // One silence for each of the two requests below: the first runs into its limit of 200 ms, the
  // second is stopped after 50 ms, and a stop doesn't count as a network failure.
  proxy.plan('GET /api/users', 'silence', 'silence')
  const slow = { token: session.token, timeoutMs: 200 }
  const late = await failure(req(url, '/api/users/me', slow))
  expect(late).toMatchObject({
    network: true,
    message: expect.stringMatching(/^connect ETIMEDOUT .* in 0\.2 s\)$/),
  })
  const stopped = failure(req(url, '/api/users/me', { ...slow, signal: within(50) }))
  expect(await stopped).toMatchObject({ network: false, message: 'Canceled.' })

  await proxy.close()
  const { port } = new URL(url)
  // A connection that was kept open breaks off first.
  await expect.poll(async () => (await hosts()).message).toBe(`connect ECONNREFUSED 127.0.0.1:${port}`)
  const refused = await hosts()
  expect(refused.network).toBe(true)
  expect(refused.frame).toMatch(/^at /)
  // Without a status, a network failure means that nothing answered, so the causes are those of a
  // stopped container, with the port second.
  expect(proxyCauses(refused, url)[1]).toBe(`Port ${port} is blocked by a firewall change on 127.0.0.1.`)
})
