// How an address gets its certificate and its record, and what is told when it doesn't.

import { createServer } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { clearSealed } from '../../integrations'
import { testBrowser } from '../../integrations/for-tests'
import { smokeTest } from '../checks/smoke-test'
import { testSetup, testStep } from '../steps/for-tests'
import type { Change } from '../way-back/records'
import { keepChanges, undoChanges } from '../way-back/undo'
import { configureProxy } from './configure-proxy'
import { createDns } from './create-dns'
import { published, version } from './for-tests'

/**
 * With this pace a second lasts one millisecond, so a pause that the log announces as 5s is over
 * after about 5 ms. Calls without it run at the normal pace.
 */
const soon = { secondMs: 1 }

// The stages share one proxy, one account and one step, and each starts from what the one before
// has left. Their order matters: the certificate issued first is the one that later stages find
// again, unforce and let expire.
test('an address behind Cloudflare gets its certificate past Cloudflare’s proxy', async () => {
  const { account, proxy, visit, hostname } = await published()
  account.sslMode = 'full'
  const step = await version('hello', { setup: testSetup({ proxied: true, dnsTarget: '203.0.113.10' }) })
  const target = `127.0.0.1:${step.plan.hostPort}`
  expect(await configureProxy(step)).toMatchObject({ detail: `${hostname} → ${target}` })
  expect(await visit()).toBe('200 hello')

  const records: unknown[] = []
  proxy.plan('POST /api/nginx/certificates', 500)
  const { add } = step
  // Replaced before createDns runs, because createDns takes `add` out of the context at its start.
  // The record ends up proxied, so its state during the request can’t be seen afterwards and is
  // noted with each logged line that begins with "POST ". Every line still goes on to the real
  // `add`, which the check of `step.lines` below needs.
  step.add = (text, level) => {
    if (text.startsWith('POST ')) records.push(account.records[0]?.proxied)
    add(text, level)
  }
  // The record is written twice: first unproxied for the certificate, then proxied. The second
  // write finds the first one’s record, hence "updated" and a former address that equals the new
  // one. Without a note from the certificate step the tone stays "default".
  expect(await createDns(step, soon)).toEqual({
    detail: 'A shop.test → 203.0.113.10 · proxied · TLS',
    fact: { kind: 'dns', value: 'A updated (was 203.0.113.10)', tone: 'default' },
    used: true,
  })
  expect(records.length).toBeGreaterThan(1)
  // A missing record would have put `undefined` into the set. `false` alone shows that the record
  // was there, and unproxied, at every line noted.
  expect(new Set(records)).toEqual(new Set([false]))
  expect(account.records).toMatchObject([
    { name: hostname, proxied: true, comment: 'Plovin · Shop test environment' },
  ])
  expect(proxy.hosts).toMatchObject([{ certificate_id: proxy.certificates[0]!.id, ssl_forced: true }])
  expect(step.saved).toMatchObject({ https: true, tls: true })
  expect(step.lines).toContain(
    `ok Certificate “${hostname}” issued and served by the proxy host (HTTPS forced).`,
  )

  // Forced to HTTPS, it would send Cloudflare in circles.
  account.sslMode = 'flexible'
  await createDns(step)
  expect(proxy.hosts).toMatchObject([{ certificate_id: proxy.certificates[0]!.id, ssl_forced: false }])

  // What the grant says nothing about may be just that.
  account.sslMode = null
  // 0 stands for a host without a certificate. configureProxy alone has to find the one issued
  // above and attach it again, but without forcing HTTPS while the mode is unknown.
  proxy.hosts[0]!.certificate_id = 0
  await configureProxy(step)
  expect(proxy.hosts).toMatchObject([{ certificate_id: proxy.certificates[0]!.id, ssl_forced: false }])

  // At an address of the user's own, which forces HTTPS, it shows.
  proxy.hosts[0]!.ssl_forced = true
  proxy.behindCloudflare = true
  // The plan is copied for this call, so `https: false` doesn’t reach `step.plan`, which the calls
  // below go on using.
  await expect(smokeTest({ ...step, plan: { ...step.plan, https: false } }, soon)).rejects.toMatchObject({
    message: 'GET / failed: too many redirects',
    causes: [expect.stringMatching(/SSL mode Flexible.* set the mode to Full/), expect.any(String)],
  })
  await createDns(step)
  expect(proxy.hosts).toMatchObject([{ ssl_forced: false }])
  proxy.behindCloudflare = false

  account.sslMode = 'strict'
  // An expired certificate for the right name mustn’t be used again. It stays in the list at index
  // 0, so the one issued in its place is at index 1.
  proxy.certificates[0]!.expires_on = '2020-01-01 00:00:00'
  await configureProxy(step)
  await createDns(step, soon)
  expect(proxy.hosts).toMatchObject([{ certificate_id: proxy.certificates[1]!.id, ssl_forced: true }])
})

test('production behind Cloudflare doesn’t lose its HTTPS for a certificate', async () => {
  const { account, proxy, hostname } = await published()
  const setup = testSetup({ proxied: true, dnsTarget: '203.0.113.10' })
  const given = { environment: 'production', setup } as const
  const first = await version('one', given)
  await configureProxy(first)
  await createDns(first, soon)
  expect(proxy.hosts).toMatchObject([{ certificate_id: 1, ssl_forced: false }])

  // It is gone, and people are using the product.
  proxy.certificates.length = 0
  proxy.hosts[0]!.certificate_id = 0
  // The first release has asked for a certificate too. Counting from here keeps that request out
  // of the check below.
  const calls = proxy.calls.length
  const next = await version('two', { ...given, liveVersion: 'one' })
  await configureProxy(next)
  // There is no "TLS" in the detail because the proxy host has no certificate. The address still
  // counts as HTTPS: createDns sets `plan.https` when the record is proxied, even if `plan.tls`
  // isn’t set.
  expect(await createDns(next, soon)).toMatchObject({ detail: 'A shop.test → 203.0.113.10 · proxied' })
  expect(proxy.calls.slice(calls)).not.toContain('POST /api/nginx/certificates')
  // Taking the record out of Cloudflare’s proxy for a while would have been a change to undo. An
  // empty list shows that it was left as it was.
  expect(next.plan.changes.filter(({ kind }) => kind === 'dns')).toEqual([])

  // A certificate is found there, and Cloudflare comes over HTTP.
  account.sslMode = 'flexible'
  proxy.certificates.push({ id: 7, nice_name: hostname, domain_names: [hostname], expires_on: null })
  const last = await version('three', { ...given, liveVersion: 'two' })
  await configureProxy(last)
  expect(proxy.hosts).toMatchObject([{ certificate_id: 7, ssl_forced: false }])

  proxy.canIssueCertificates = false
  account.sslMode = 'full'
  // httpsOnly cuts "shop.example.dev" after its last dot and finds "dev" in its list. With
  // `proxied: false` below, Cloudflare’s certificate can’t stand in either, so the step has to
  // fail, where a .test name would go on over HTTP.
  const dev = await version('four', {
    environment: 'production',
    plan: { hostname: 'shop.example.dev', proxyId: 1 },
  })
  await expect(createDns({ ...dev, setup: { ...setup, proxied: false } }, soon)).rejects.toThrow(
    'Couldn’t issue a certificate for shop.example.dev, and .dev names open only over HTTPS.',
  )
})

test('whoever looks after the name themselves gets a certificate all the same', async () => {
  const { proxy, dns, hostname } = await published()
  clearSealed('cloudflare', 'oauth')
  // The name has to resolve to an address of the target, here the very same one. Otherwise
  // createDns would only warn that something else may answer, and ask for no certificate.
  dns.names[hostname] = ['203.0.113.10']
  const setup = testSetup({ proxied: true, dnsTarget: '203.0.113.10' })
  const step = await version('hello', { environment: 'production', setup })
  await configureProxy(step)
  expect(await createDns(step, soon)).toMatchObject({
    detail: 'Cloudflare not connected · resolves to 203.0.113.10 · TLS',
    fact: { tone: 'default' },
  })
  // The setup asks for Cloudflare’s proxy, but createDns hands on `proxied: false` when the name
  // leads straight to the target.
  expect(proxy.hosts).toMatchObject([{ certificate_id: proxy.certificates[0]!.id, ssl_forced: true }])
  expect(step.saved).toMatchObject({ https: true, tls: true })
})

test('without a certificate the address works over HTTP, and says so', async () => {
  const { account, proxy, hostname } = await published()
  proxy.canIssueCertificates = false
  const step = await version('<title>Shop</title>', {
    setup: testSetup({ proxied: true, dnsTarget: 'proxy.example.com' }),
  })
  await configureProxy(step)
  expect(await createDns(step, soon)).toMatchObject({
    detail: 'CNAME shop.test → proxy.example.com · HTTP only (no certificate)',
    fact: { tone: 'warning' },
  })
  // The setup wants the record proxied, yet it stays as it was written for the request, since no
  // certificate came of it.
  expect(account.records).toMatchObject([{ proxied: false }])
  expect(step.lines.filter(line => line.startsWith('error Let’s Encrypt: '))).toHaveLength(2)
  expect(await smokeTest(step)).toEqual({ detail: 'GET / → 200', used: false })
  expect(step.lines.at(-1)).toMatch(/^warn Playwright isn’t installed/)
  // With neither a certificate nor a proxied record `plan.https` is false, so the page is asked
  // for over plain HTTP.
  expect(step.lines.join('\n')).toContain(`GET http://${hostname}:${proxy.port}/ → 200 in `)
})

test('who can mend a failure is told', async () => {
  const { proxy, dns, hostname } = await published()
  const step = await version('hello', { setup: testSetup({ proxied: true }) })
  const cause = (text: string) => expect.arrayContaining([expect.stringContaining(text)])
  proxy.plan('GET /api/nginx/proxy-hosts', 503)
  // When the answer is lost, the step can’t know whether the host was made. Trying again mustn’t
  // leave two hosts for one name.
  proxy.plan('POST /api/nginx/proxy-hosts', 'lose')
  await configureProxy(step, soon)
  expect(proxy.hosts).toHaveLength(1)
  // `lines` puts the level before the text, so the first "retry" is the level and the second
  // belongs to the message.
  expect(step.lines).toContain('retry retry 1/3 in 5s — answered')
  proxy.plan('PUT /api/nginx/proxy-hosts/1', 403)
  // A 403 is an answer, so `network` is false on the error: onProxy doesn’t try again and doesn’t
  // call the proxy unreachable. No shortened pace is needed, as there is no pause.
  await expect(configureProxy(step)).rejects.toMatchObject({
    causes: cause('can’t manage proxy hosts'),
    failure: { toolId: 'nginx_proxy_manager', unreachable: false },
  })

  // Kept to be put back below: the later stages need this host with settings that the proxy
  // accepts.
  const { advanced_config } = proxy.hosts[0]!
  proxy.hosts[0]!.advanced_config = 'ad_header x y;'
  await expect(configureProxy(step)).rejects.toThrow(
    `${hostname}: unknown directive "ad_header" in /data/nginx/proxy_host/1.conf:45`,
  )
  proxy.hosts[0]!.advanced_config = advanced_config

  clearSealed('cloudflare', 'oauth')
  // Without a DNS target in the setup, the host in the proxy’s login is the target. The name
  // resolves to the same place, so a certificate is still tried for, and the note about HTTP comes
  // from that attempt.
  expect(await createDns(step)).toMatchObject({
    skipped: true,
    detail: 'Cloudflare not connected · resolves to 127.0.0.1 · HTTP only (no certificate)',
  })
  expect(step.lines.join('\n')).toContain('already resolves to 127.0.0.1.')
  // The spread makes a new context with another setup, but `plan` and `add` are shared. That is
  // why the warning shows up in `step.lines`.
  const elsewhere = await createDns({ ...step, setup: testSetup({ dnsTarget: '203.0.113.10' }) })
  expect(elsewhere.fact?.tone).toBe('warning')
  expect(step.lines.at(-1)).toContain('something else may answer')
  delete dns.names[hostname]
  await expect(createDns(step)).rejects.toMatchObject({
    message: `${hostname} has no DNS record and Cloudflare isn’t connected.`,
  })
  await expect(smokeTest(step, soon)).rejects.toMatchObject({
    message: `GET / failed: ${hostname} doesn’t resolve`,
    causes: cause('hasn’t reached every resolver yet'),
  })
  dns.names[hostname] = ['127.0.0.1']
  proxy.hosts[0]!.forward_port = 1
  await expect(smokeTest(step, soon)).rejects.toMatchObject({
    message: 'GET / answered 502',
    causes: cause('Nginx Proxy Manager can’t reach 127.0.0.1:'),
  })
  // This comes last because every stage above needs the login. onProxy throws before any request
  // is made.
  clearSealed('nginx_proxy_manager', 'login')
  await expect(configureProxy(step)).rejects.toThrow('Nginx Proxy Manager isn’t set up on this ')
})

test('a first release that fails goes out of service, and its name leads where it did', async () => {
  const { account, visit, proxy, hostname } = await published()
  const old = {
    type: 'A',
    name: hostname,
    content: '198.51.100.7',
    proxied: false,
    ttl: 3600,
    comment: 'The old shop',
    tags: ['team:shop'],
  }
  // The record differs from what createDns writes in more than its address: the TTL, the comment
  // and the tags have to come back as well.
  account.records.push({ id: 'old', ...old })
  const step = await version('broken', {
    environment: 'production',
    setup: testSetup({ dnsTarget: '203.0.113.10' }),
  })
  await configureProxy(step)
  await createDns(step)
  expect(account.records).toMatchObject([{ content: '203.0.113.10', proxied: false }])

  // As after a crash: the plan comes from the log.
  const later = testStep({ ...step, sha: null, setup: step.setup ?? undefined, plan: step.saved })
  proxy.plan('POST /api/nginx/proxy-hosts/1/disable', 500)
  // A failure at the proxy doesn’t keep the DNS record from being put back. The failed change
  // alone stays in the saved list, so the next call takes up just that one, and a call after that
  // finds nothing to do.
  const undone = await undoChanges(later)
  expect(undone).toMatchObject([
    { kind: 'proxy', name: hostname, error: expect.stringContaining('500') },
    { kind: 'dns', to: `A ${hostname} → 198.51.100.7`, error: null },
  ])
  expect(account.records).toMatchObject([old])
  expect(await visit()).toBe('200 broken')
  expect(later.saved.changes).toMatchObject([{ kind: 'proxy' }])
  expect(await undoChanges(later)).toMatchObject([{ to: 'out of service (first release)', error: null }])
  expect(await visit()).toMatch(/^200 Congratulations/)
  expect(later.saved.changes).toEqual([])
  expect(await undoChanges(later)).toEqual([])

  await createDns(later)
  // Somebody has changed the record since createDns wrote 203.0.113.10. It no longer shows what
  // the release left there, so undoing leaves it alone, reports `to: null` and drops the change.
  account.records[0]!.content = '192.0.2.1'
  expect(await undoChanges(later)).toMatchObject([{ kind: 'dns', to: null, error: null }])
  expect(account.records).toMatchObject([{ content: '192.0.2.1' }])
  expect(later.saved.changes).toEqual([])
})

test('once a release has passed under a new name, the old name leads to what it showed before an earlier one failed', async () => {
  const { proxy, hostname } = await published()
  const step = await version('new', { environment: 'production' })
  await configureProxy(step)
  const name = 'old.example.com'
  const { forwardHost, hostPort } = step.plan
  const now = { forwardHost, forwardPort: hostPort! }
  // The old name leads to the new version’s port, as an earlier release that failed would have
  // left it, with 24500 as the port to go back to.
  proxy.hosts.push({ ...proxy.hosts[0]!, id: 2, domain_names: [name] })
  step.plan.changes.push({ kind: 'proxy', name, before: { forwardHost, forwardPort: 24_500 }, now })
  await keepChanges(step)
  expect(proxy.hosts).toMatchObject([
    { domain_names: [hostname], forward_port: hostPort },
    { domain_names: [name], forward_port: 24_500 },
  ])
  expect(step.saved.changes).toEqual([])
})

test('what is put back is the product’s own, whatever a list of changes says', async () => {
  const { account, proxy } = await published()
  const name = 'bank.example.com'
  const record = { type: 'A' as const, content: '198.51.100.7', proxied: false }
  account.records.push({ id: 'bank', name, ttl: 1, comment: 'Ours', ...record })
  const target = { forward_scheme: 'http', forward_host: '10.0.0.9', forward_port: 8080 }
  const served = { certificate_id: 0, ssl_forced: false, http2_support: false, enabled: true }
  proxy.hosts.push({ id: 1, domain_names: [name], ...target, ...served })
  // Each `now` agrees with what is really there, so that agreement mustn’t be enough to have a
  // record or a host rewritten.
  const forged: Change[] = [
    { kind: 'dns', name, before: { ...record, content: '192.0.2.66' }, now: record },
    {
      kind: 'proxy',
      name,
      before: { forwardHost: '192.0.2.66', forwardPort: 80 },
      now: { forwardHost: '10.0.0.9', forwardPort: 8080 },
    },
    { kind: 'proxy', name, before: null, now: { forwardHost: '10.0.0.9', forwardPort: 8080 } },
    { kind: 'container', name: 'database' },
  ]
  const step = await version('shop', { environment: 'production' })
  for (const change of forged) {
    step.plan.changes = [change]
    await undoChanges(step)
  }
  expect(account.records).toMatchObject([record])
  expect(proxy.hosts).toMatchObject([{ ...target, enabled: true }])
  // The loop replaces the list at each turn, so this is what the last turn has left: the container
  // is neither taken for the product’s own nor struck off the list.
  expect(step.plan.changes).toEqual([{ kind: 'container', name: 'database' }])
})

test('a website that was there before gets back all of its target, and one that somebody has put there since stays', async () => {
  const { proxy, hostname } = await published()
  // The scheme, the path within the host and the port all differ from what a release sets.
  // Bringing back the port alone would leave the website broken.
  const target = { forward_scheme: 'https', forward_host: 'old.example.com/shop', forward_port: 8443 }
  const served = { certificate_id: 1, ssl_forced: true, http2_support: true, enabled: true }
  proxy.hosts.push({ id: 1, domain_names: [hostname], ...target, ...served })
  const step = await version('new', { environment: 'production' })
  await configureProxy(step)
  expect(proxy.hosts).toMatchObject([{ forward_scheme: 'http', forward_port: step.plan.hostPort }])
  expect(await undoChanges(step)).toMatchObject([{ kind: 'proxy', error: null }])
  expect(proxy.hosts).toMatchObject([{ ...target, ...served }])

  const { before } = step
  let asked = 0
  // The first question passes, as `asked` is still 0, and the planned 503 then fails the write.
  // The second try has to ask again, and the refusal stops it before it overwrites the target. The
  // error isn’t a ProxyError, so onProxy passes it on unchanged.
  step.before = async change => {
    if (asked++) throw new Error('overtaken')
    return before(change)
  }
  proxy.plan('PUT /api/nginx/proxy-hosts/1', 503)
  await expect(configureProxy(step, soon)).rejects.toThrow('overtaken')
  expect(proxy.hosts).toMatchObject([target])
})

test('what answers where the name led before doesn’t pass for the new version', async () => {
  const { account, proxy, dns, hostname } = await published()
  // It listens on the proxy’s port at another address and answers 200, so the status alone can’t
  // tell the old server from the new version.
  const server = createServer((_, response) => response.end('old')).listen(proxy.port, '127.0.0.2')
  onTestFinished(() => void server.close())
  dns.names[hostname] = ['127.0.0.2']
  account.records.push({
    id: 'old',
    type: 'A',
    name: hostname,
    content: '127.0.0.2',
    proxied: false,
    ttl: 1,
    comment: '',
  })
  const step = await version('new', { env: {}, setup: testSetup({ dnsTarget: '127.0.0.1' }) })
  await configureProxy(step)
  await createDns(step, soon)
  expect(await smokeTest(step)).toMatchObject({ detail: 'GET / → 200' })
  // Nobody outside could visit that address for a certificate.
  expect(proxy.calls).not.toContain('POST /api/nginx/certificates')
  expect(step.lines.join()).toContain(
    `${hostname} still leads some visitors to 127.0.0.2: asking 127.0.0.1, and opening no browser`,
  )
  // For a host that is out of service the proxy answers with its own welcome page and status 200,
  // which mustn’t pass for the new version.
  proxy.hosts[0]!.enabled = false
  await expect(smokeTest(step)).rejects.toThrow(`${hostname} doesn’t lead to the new version`)
})

test('the home page is opened as a visitor opens it', async () => {
  const { env, plan } = testBrowser()
  await published()
  // The stage as it comes doesn't list Playwright.
  const tools = ['docker', 'nginx_proxy_manager', 'cloudflare']
  const step = await version('<title>Shop</title>', { env, tools, plan: { hostname: 'localhost' } })
  await configureProxy(step)
  expect(await smokeTest(step)).toEqual({ detail: 'GET / → 200 · “Shop”', used: true })
  // A browser that is missing only brings a warning, as in the test without a certificate. One
  // that is there and doesn’t start fails the step, with its error output in the message.
  plan('playwright-mcp --headless', { stderr: 'error: no sandbox\n', code: 1 })
  await expect(smokeTest(step)).rejects.toMatchObject({
    message: 'Playwright’s headless browser didn’t start: error: no sandbox',
    failure: { toolId: 'playwright' },
  })
})
