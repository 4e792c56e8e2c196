// What visitors of an address get while versions follow one another behind it, and what may pass for the new one.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { addScript } from '../../../test/doubles/desktop-app'
import { config, setConfig } from '../../core/config'
import { smokeTest } from '../checks/smoke-test'
import { testSetup } from '../steps/for-tests'
import { recordComment } from '../steps/names'
import { undoChanges } from '../way-back/undo'
import { cleanUp } from './clean-up'
import { configureProxy } from './configure-proxy'
import { createDns } from './create-dns'
import { published, version } from './for-tests'
import { guardAddresses } from './guard'

/**
 * Passed to the DNS step and the smoke test, so that what they count in seconds goes by in
 * milliseconds.
 */
const soon = { secondMs: 1 }
const production = { environment: 'production', liveVersion: 'one' } as const

// Each failing version is put behind an address where version one still answers 200. A check that
// took any good answer for the new version's would pass here, so the smoke test has to name the
// failure of the new one: 500 or 502.
test('the version before doesn’t pass for one that fails, or that nobody reaches', async () => {
  const { proxy, visit } = await published()
  await configureProxy(await version('one'))
  expect(await visit()).toBe('200 one')

  const broken = await version('two', {}, 500)
  // Nobody here gets through to the proxy but by the address.
  const settings = config()
  // Port 1 is set only while the proxy is configured. The settings read before are put back at
  // once, because the smoke test and the undoing further down need the real port.
  setConfig({ ...settings, testProxyPort: 1 })
  await configureProxy(broken)
  setConfig(settings)
  expect(await visit()).toBe('200 one')
  await expect(smokeTest(broken, soon)).rejects.toThrow('GET / answered 500')
  expect(await undoChanges(broken)).toMatchObject([{ error: null }])
  expect(await visit()).toBe('200 one')

  // This version itself answers properly, but its plan names port 1, so the 502 stands for a
  // version that isn't reached, unlike the 500 above, which is the version's own answer.
  const away = await version('three', { plan: { hostPort: 1 } })
  await configureProxy(away)
  await expect(smokeTest(away, soon)).rejects.toThrow('GET / answered 502')
  await undoChanges(away)
  expect(await visit()).toBe('200 one')
  // What the user finds there is as it was.
  expect(proxy.hosts).toMatchObject([{ advanced_config: '' }])
})

test('a password before an address outlives its certificate and its way back into service, and the smoke test', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ssh-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  // Writes a shell script that takes the place of ssh. Its loop leaves the last argument, the
  // remote command, in `last`. Only a command that mentions curl is answered; others end with
  // success and no output. The folder goes to the end of PATH, so a curl that the machine has is
  // found first.
  const answerWith = (command: string) =>
    writeFileSync(
      sshCommand,
      `#!/bin/sh\nfor last; do :; done\ncase "$last" in *curl*) PATH="$PATH:${folder}"; ${command};; esac\n`,
      { mode: 0o755 },
    )
  // Runs the remote command on this machine, so the smoke test's request really reaches the
  // version's port.
  answerWith('exec sh -c "$last"')
  // Where this machine has none itself.
  addScript(join(folder, 'curl'), join(import.meta.dirname, 'curl.fixture.mjs'))
  // Somebody has set a password (access list 3) on the host and switched it off. The next version
  // has to put it back into service and keep the password, even though no certificate can be
  // issued.
  const { proxy, visit } = await published({ sshCommand })
  proxy.canIssueCertificates = false
  const setup = testSetup({ dnsTarget: '203.0.113.10' })
  const first = await version('one', { setup, env: process.env })
  await configureProxy(first)
  Object.assign(proxy.hosts[0]!, { access_list_id: 3, enabled: false })

  // The 401 shows two things at once: the host is enabled again, and the password is still asked
  // for. Only the guest's visit further down shows that version two is behind it.
  const second = await version('two', { setup, env: process.env })
  await configureProxy(second)
  expect(await visit()).toBe('401 Authorization Required')
  await createDns(second, soon)
  expect(await visit()).toBe('401 Authorization Required')
  expect(await proxy.visitAsGuest(second.plan.hostname)).toBe('200 two')
  expect(await smokeTest({ ...second, env: process.env }, soon)).toMatchObject({
    detail: 'GET / → 200 on testhost · visitors are asked for the proxy’s password',
  })

  const broken = await version('three', { setup, env: process.env }, 500)
  await configureProxy(broken)
  await expect(smokeTest(broken, soon)).rejects.toThrow('GET / answered 500')
  // From now on the script prints “none” in place of the command's result. The smoke test must
  // then say that it lacks a tool, and not blame the version as it did just before.
  answerWith('echo none')
  await expect(smokeTest(broken, soon)).rejects.toThrow('neither curl nor wget is on testhost')
})

test('a password before an address outlives a request for a certificate whose end nobody hears', async () => {
  const { proxy, visit } = await published()
  const setup = testSetup({ dnsTarget: '203.0.113.10' })
  await configureProxy(await version('one', { setup }))
  proxy.hosts[0]!.access_list_id = 3
  const second = await version('two', { setup, liveVersion: 'one' })
  await configureProxy(second)
  // Longer than it takes to put the password back.
  proxy.takesEmail = true
  // The certificate is refused only after 3000 ms, and the answer to the request is cut off, so
  // the step can't learn from it when the proxy is through.
  proxy.canIssueCertificates = false
  proxy.issuingMs = 3000
  proxy.plan('POST /api/nginx/certificates', 'cut')
  // At 40 ms for a second, the proxy's 3000 ms are as long as 75 seconds. The password is looked
  // at only after that time, so that a late change by the proxy would show.
  await createDns(second, { secondMs: 40 })
  // It has surely ended by then.
  await wait(proxy.issuingMs)
  expect(await visit()).toBe('401 Authorization Required')
})

test('a password before an address comes back when the application has ended while a certificate was asked for', async () => {
  const { proxy, visit } = await published()
  const setup = testSetup({ dnsTarget: '203.0.113.10' })
  await configureProxy(await version('one', { setup }))
  proxy.hosts[0]!.access_list_id = 3
  const second = await version('two', { setup, liveVersion: 'one' })
  await configureProxy(second)
  // Not awaited, so that the test can step in halfway. Once the request for a certificate is the
  // newest call, the next three PUTs are made to fail, and with them the attempts to put the
  // password back.
  const asks = createDns(second, soon)
  await expect.poll(() => proxy.calls.at(-1)).toBe('POST /api/nginx/certificates')
  // What comes after it doesn't reach the proxy any more.
  proxy.plan('PUT', 500, 500, 500)
  await expect(asks).rejects.toThrow('may be open to everybody')
  // Visitors get in without a password now, which is what the error's words warn of.
  expect(await visit()).toBe('200 two')

  // The note is in the host's own configuration at the proxy, so it's still there for the guard
  // after the step has failed.
  const isNoted = () => proxy.hosts[0]?.advanced_config?.includes('asked for a certificate')
  // It may go on for so long.
  const guarded = guardAddresses(50)
  // The guard is still running here. The password has to be back while the note stays, and the
  // note may go only when the guard has ended. Awaiting the guard first would hide that order.
  await expect.poll(visit).toBe('401 Authorization Required')
  expect(isNoted()).toBe(true)
  await guarded
  expect(isNoted()).toBe(false)
})

test('a first release runs on until its name leads to the site before it again', async () => {
  const { account, hostname: name } = await published()
  const now = { type: 'A', content: '127.0.0.1', proxied: false } as const
  const taken = { kind: 'dns', name, before: { ...now, content: '203.0.113.9' }, now } as const
  const step = await version('one', production)
  step.plan.tookOver = [taken]
  step.plan.changes = [taken, { kind: 'started', name: step.plan.container }]
  account.records.push({ ...now, id: '1', name, ttl: 1, comment: recordComment(step) })
  account.refusal = 'Unauthorized to access requested resource'
  // The account refuses to change the record, so the name still leads to the new container.
  // Stopping it now would leave visitors with nothing, which is why the second change fails too.
  expect(await undoChanges(step)).toMatchObject([
    { kind: 'dns', error: expect.any(String) },
    { kind: 'started', error: 'Visitors are still led to it.' },
  ])
  account.refusal = null
  expect(await undoChanges(step)).toMatchObject([
    { kind: 'dns', error: null },
    { kind: 'started', error: null },
  ])
  expect(account.records).toMatchObject([{ content: '203.0.113.9' }])
})

test('an address that is in use isn’t taken offline again for a certificate that was refused', async () => {
  const { proxy, hostname } = await published()
  proxy.canIssueCertificates = false
  const setup = testSetup({ dnsTarget: '203.0.113.10' })
  // Counts over the whole test. It is 2 after the first release and still 2 after the second, so
  // the second has asked for no certificate.
  const asked = () => proxy.calls.filter(call => call === 'POST /api/nginx/certificates').length
  const first = await version('one', { ...production, setup })
  await configureProxy(first)
  expect((await createDns(first, soon)).detail).toContain('HTTP only')
  expect(first.lines.join('\n')).toContain('Some challenges have failed.')
  expect(asked()).toBe(2)
  const second = await version('two', { ...production, setup })
  await configureProxy(second)
  expect((await createDns(second, soon)).detail).toContain('HTTP only')
  expect(asked()).toBe(2)

  // One that is refused nothing, and has a second name.
  proxy.canIssueCertificates = true
  // Certificate 7 covers only the first of the two names, so the plan has no TLS after the proxy
  // is configured. The DNS step then gets certificate 8 for both names, and the host uses it.
  const names = [hostname, 'www.shop.test']
  Object.assign(proxy.hosts[0]!, { domain_names: names, advanced_config: 'client_max_body_size 1g;' })
  proxy.certificates.push({ id: 7, nice_name: hostname, domain_names: [hostname], expires_on: null })
  const third = await version('three', { ...production, setup })
  await configureProxy(third)
  expect(third.plan.tls).toBe(false)
  await createDns(third, soon)
  expect(proxy.certificates[1]).toMatchObject({ domain_names: names })
  expect(proxy.hosts[0]).toMatchObject({ certificate_id: 8, ssl_forced: true })
})

test.each([
  [
    'a location of its own',
    { locations: [{ path: '/', forward_scheme: 'http', forward_host: 'old', forward_port: 80 }] },
  ],
  ['one in its own words', { advanced_config: 'location / {\n  proxy_pass http://old:80;\n}' }],
])('an address with %s, which no target changes, is refused', async (_, own) => {
  const { proxy } = await published()
  await configureProxy(await version('one'))
  Object.assign(proxy.hosts[0]!, own)
  // A deep copy, because the proxy changes its hosts in place: without it, the list would be
  // compared with itself.
  const before = structuredClone(proxy.hosts)
  await expect(configureProxy(await version('two'))).rejects.toThrow('has a location “/” of its own')
  expect(proxy.hosts).toEqual(before)
  // A location “/” alone is no reason to refuse. This one is built from the proxy's variables for
  // the host's target, so it follows when the target changes.
  proxy.hosts[0]!.locations = null
  proxy.hosts[0]!.advanced_config = 'location / {\n  proxy_pass $forward_scheme://$server:$port;\n}'
  await configureProxy(await version('three'))
})

test('the address that a test environment had before is closed, but none that has got the port of a stopped version', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ssh-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  // Makes ssh print one line for each container, whatever command it's given. Without containers,
  // printf still prints a single empty line.
  const hostHas = (...containers: string[]) =>
    writeFileSync(
      sshCommand,
      `#!/bin/sh\nprintf '%s\\n' ${containers.map(line => `'${line}'`).join(' ')}\n`,
      { mode: 0o755 },
    )
  hostHas()
  const { proxy } = await published({ sshCommand })
  const hostname = 'shop.example.com'
  const shop = await version('shop', { environment: 'production', setup: testSetup({ hostname }) })
  await configureProxy(shop)
  const next = await version('next')
  await configureProxy(next)

  // A container's line: name, state, project, environment, version and port, with some fields left
  // empty. Each has the port that the shop's address leads to.
  const onItsPort = (environment: string, state: string) =>
    `${environment}-1|${state}||${next.project.id}|${environment}|v1|${shop.plan.hostPort}||`
  hostHas(onItsPort('test', 'exited'), onItsPort('production', 'running'))
  expect(await cleanUp(next)).toEqual({ stopped: [], removed: ['test-1'], closed: [] })
  expect(await proxy.visit(hostname)).toBe('200 shop')

  // With production's container gone, a running one of the test environment has that port. The
  // address now counts as one that the test environment had before, and is closed.
  hostHas(onItsPort('test', 'running'))
  expect((await cleanUp(next)).closed).toEqual([hostname])
})
