/*
 * Runs the checks before a release against an imitated Docker host, proxy and Cloudflare account,
 * and compares what they tell the user. `shop` builds that world: an `ssh` script in a temporary
 * folder runs the host's commands locally, where planned answers take the place of Docker's. A
 * test then changes the record, the script or the proxy's hosts, and asks for the checks again.
 * Such changes stay for the rest of the test, so the order of its steps matters. Answers for
 * Docker have to be planned before the check that uses them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { programDoubles } from '../../../../test/doubles/programs'
import { config, setConfig } from '../../../core/config'
import { published } from '../../../deploy/publish/for-tests'
import { clearSealed } from '../../../integrations'
import { ADDRESS, memory, release, testProduction } from '../for-tests'
import { readLive } from '../record/live'
import { placeConfig } from '../record/load'
import { dockerChecks } from './on-docker'
import { readPreflight } from './read'
import { keptForRollback } from './rollback'

/** The commands for the shop's host are run right here, with a stand-in for Docker. */
async function shop() {
  const folder = mkdtempSync(join(tmpdir(), 'preflight-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const sshCommand = join(folder, 'ssh')
  // Each call overwrites the same script, so a test can change how the host behaves between two
  // checks while the record keeps pointing to the same command.
  const answersWith = (script: string) => writeFileSync(sshCommand, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // The empty loop leaves the last argument in `command`: of `ssh -p 22 host 'docker ps'` that is
  // `docker ps`, which then runs here. Through `exec`, its exit code becomes that of `ssh`.
  answersWith('for command; do :; done\nexec sh -c "$command"')
  const programs = programDoubles(folder, ['docker'])
  const world = await published({ sshCommand })
  const record = memory({ deployments: [release('v1')], setup: testProduction({ hostname: world.hostname }) })
  // With `given` filled in, `readGiven` returns at once instead of looking for the tested
  // container on the host.
  record.image!.given = { variables: [], hosts: [], mounts: [], settings: [] }
  record.proxyHost = '127.0.0.1'
  placeConfig(record)
  // One for each image.
  for (let count = 0; count < 2; count++) programs.plan('docker image inspect', { stdout: '[]' })
  // Flattens each row to one line, such as "no Docker isn’t responding … [docker]", so that
  // verdict, text and tool are compared together. `asks` and `advice` are dropped: a test that
  // needs them calls `dockerChecks` itself.
  const check = async () => {
    const checks = Object.entries(await dockerChecks(record, programs.env))
    return Object.fromEntries(
      checks.map(([key, { passed, detail, toolId }]) => [
        key,
        `${passed ? 'ok' : 'no'} ${detail}${toolId ? ` [${toolId}]` : ''}`,
      ]),
    )
  }
  return { ...world, record, programs, answersWith, check }
}

test('what a release onto a host needs is looked at, and told with the tool that mends it', async () => {
  const t = await shop()
  const first = await t.check()
  // This computer may have a Docker that answers, or none.
  delete first.stored_data
  // `toEqual` also fails on a row that isn't listed here, so this shows that a healthy setup
  // brings up no further questions. The later `toMatchObject` calls look only at the rows they
  // name.
  expect(first).toEqual({
    image_signed_scanned: 'ok acme/shop:v9 passed the test environment · on 10.0.0.5',
    cloudflare_token_valid: expect.stringMatching(/^ok Cloudflare answers with the grant on /),
    dns_tunnel_ready: expect.stringMatching(
      / · no certificate for .* yet, step 5 asks Let’s Encrypt for one/,
    ),
    rollback_target_kept: 'ok v1 is live: it stays on 10.0.0.5 for 7 days after the switch',
  })

  t.record.config = { ...t.record.config!, ports: [{ container: 3000, host: 9000 }] }
  // The container `blog` holds port 9000 of the host, the one the setup has just claimed. No new
  // answers are planned for `docker image inspect`: the first check had one for each image, and
  // now both count as gone.
  t.programs.plan('docker ps', { stdout: 'blog|other|0.0.0.0:9000->3000/tcp\n' })
  expect(await t.check()).toMatchObject({
    image_signed_scanned: 'no acme/shop:v9 isn’t on 10.0.0.5 anymore: deploy to test (stage 08) again.',
    dns_tunnel_ready: expect.stringMatching(
      /^no Ports 3000→9000: In use on the host: 9000 \(container blog\)/,
    ),
    rollback_target_kept: 'no v1’s image is gone from 10.0.0.5: a rollback couldn’t start it.',
  })

  // The host was cleaned, or is another one: that can't keep production down for ever.
  t.record.live = { version: null, container: null }
  // The texts use `called` where an entry has it, so the row below says v1.4.0 instead of v1.
  for (const entry of Object.values(t.record.entries)) entry.called = 'v1.4.0'
  expect((await t.check()).rollback_target_kept).toBe(
    'ok v1.4.0 is gone from 10.0.0.5, so there’s no rollback to it · nothing is live there',
  )

  // 255 is the code with which `ssh` reports its own failure, as opposed to that of a remote
  // command.
  t.answersWith('echo "Permission denied (publickey)." >&2; exit 255')
  // The image's name alone tells that the version was tested on Vercel, so that is the message
  // expected, even though the host refuses the login too. Once the name is a Docker image again,
  // the refusal shows up.
  t.record.image = { ...t.record.image!, name: 'vercel:shop' }
  clearSealed('nginx_proxy_manager', 'login')
  clearSealed('cloudflare', 'grant')
  expect(await t.check()).toMatchObject({
    image_signed_scanned: expect.stringMatching(
      /^no v9 was tested on Vercel, so there’s no image for 10\.0\.0\.5/,
    ),
    dns_tunnel_ready: expect.stringMatching(/^no Nginx Proxy Manager isn’t set up.*\[nginx_proxy_manager\]$/),
  })
  t.record.image = { ...t.record.image, name: 'acme/shop:v9' }
  expect((await t.check()).image_signed_scanned).toMatch(/^no .*\[docker\]$/)
  t.record.host = null
  placeConfig(t.record)
  expect((await t.check()).image_signed_scanned).toMatch(/^no The Docker host isn’t set up.*\[docker\]$/)
})

test('while Cloudflare can’t be asked, a person says whether a first release may take the address', async () => {
  const t = await shop()
  // Without entries there are no earlier plans by which `addressFreeCheck` could recognise the
  // name as this product's own, so it goes on to ask Cloudflare.
  Object.assign(t.record, { deployments: [], entries: {} })
  expect((await t.check()).address_free).toBeUndefined()
  t.account.refusal = { code: 10000, message: 'Authentication error' }
  // Calls the checks directly because `asks` matters here: it is the text that a person's
  // confirmation is stored and compared by.
  const { address_free } = await dockerChecks(t.record, t.programs.env)
  expect(address_free).toMatchObject({
    passed: false,
    detail: expect.stringMatching(/^Cloudflare can’t be asked/),
    asks: `unknown ${t.hostname}`,
  })
})

test('the version that is released once more isn’t one to go back to', () => {
  const record = memory({ deployments: [release('v1')] })
  expect(keptForRollback(record)).toMatchObject({ called: 'v1', upcoming: true })
  // The only earlier release is now also the version to be released, which leaves nothing
  // different to return to.
  record.image = { ...record.image!, version: 'v1' }
  expect(keptForRollback(record)).toBeNull()
})

test('a host that takes its time is asked until it tells what the live version has stored', async () => {
  const t = await shop()
  const path = t.programs.env.PATH
  // Only the listing of containers is delayed, by 5 seconds. The script sets PATH itself, since
  // `readLive` is called without the environment that leads to the planned Docker answers.
  t.answersWith(
    `for command; do :; done\ncase $command in *"docker ps -a"*) sleep 5;; esac\nexport PATH='${path}'\nexec sh -c "$command"`,
  )
  t.proxy.hosts.push({
    id: 1,
    domain_names: [ADDRESS],
    forward_scheme: 'http',
    forward_host: '10.0.0.5',
    forward_port: 24_000,
    certificate_id: 0,
    ssl_forced: false,
    http2_support: false,
    enabled: true,
  })
  // Port 24000 and the project's id have to agree with the proxy's entry and the record: that is
  // how this container is recognised as the live v1.
  const container = `shop-v1|running|acme/shop:v1|${t.record.project.id}|production|v1|24000||\n`
  for (let count = 0; count < 4; count++) t.programs.plan('docker ps', { stdout: container })
  // In the output of `docker diff`, A marks a path added since the container was created.
  t.programs.plan('docker diff', { stdout: 'A /orders\n' })
  // A screen looks meanwhile, and gives up soon.
  void readLive(t.record)
  // The look above isn't awaited, so both run at once. Its giving up early must not become the
  // answer of this check, which has to wait out the slow listing.
  expect((await t.check()).stored_data).toMatch(/^no v1 has stored \/orders in its container/)
})

test('a look that a way back has overtaken doesn’t tell of the version before it', async () => {
  const t = await shop()
  t.answersWith(`for command; do :; done\nexport PATH='${t.programs.env.PATH}'\nexec sh -c "$command"`)
  t.proxy.hosts.push({
    id: 1,
    domain_names: [ADDRESS],
    forward_scheme: 'http',
    forward_host: '10.0.0.5',
    forward_port: 24_000,
    certificate_id: 0,
    ssl_forced: false,
    http2_support: false,
    enabled: true,
  })
  const container = `shop-v1|running|acme/shop:v1|${t.record.project.id}|production|v1|24000||\n`
  for (let count = 0; count < 2; count++) t.programs.plan('docker ps', { stdout: container })
  expect(await readLive(t.record)).toMatchObject({ version: 'v1' })
  const look = readLive(t.record)
  const reading = readPreflight(t.record)
  // The list starts with the newest release, so this rollback to v0 becomes the latest one while
  // the look and the reading are still under way.
  t.record.deployments = [release('v0', { rollbackTargetDeploymentId: 'dep_v0' }), ...t.record.deployments]
  expect(await look).toBeNull()
  // Compares the promises themselves: after the rollback, a caller must get a new reading and not
  // the one begun before it.
  expect(readPreflight(t.record)).not.toBe(reading)
  await readPreflight(t.record)
})

test('what Docker can’t tell counts neither as gone nor as nothing stored', async () => {
  const t = await shop()
  const onIt = `export PATH='${t.programs.env.PATH}'\nexec sh -c "$command"`
  // Makes only those commands fail that contain `asked`, with a message like Docker's when the
  // connection breaks. The others still reach the planned answers.
  const cutOff = (asked: string) =>
    t.answersWith(
      `for command; do :; done\ncase $command in *"${asked}"*) echo 'error during connect: EOF' >&2; exit 1;; esac\n${onIt}`,
    )
  t.proxy.hosts.push({
    id: 1,
    domain_names: [ADDRESS],
    forward_scheme: 'http',
    forward_host: '10.0.0.5',
    forward_port: 24_000,
    certificate_id: 0,
    ssl_forced: false,
    http2_support: false,
    enabled: true,
  })
  cutOff('docker')
  const away = await t.check()
  expect(away.image_signed_scanned).toBe(
    'no Docker isn’t responding on 10.0.0.5: error during connect: EOF [docker]',
  )
  // No row at all, instead of one that says the image is gone: an unanswered question is no
  // evidence about v1.
  expect(away.rollback_target_kept).toBeUndefined()
  cutOff('docker ps -a')
  expect((await t.check()).stored_data).toMatch(/^no 10.0.0.5 can’t tell now whether v1 has stored/)

  // The live version has ended: what it has stored is still in it.
  cutOff('nothing')
  // "exited" instead of "running" is what matters here: the files in a container's own layer
  // outlast its end, so they still have to be reported.
  const container = `shop-v1|exited|acme/shop:v1|${t.record.project.id}|production|v1|24000||\n`
  t.programs.plan('docker ps', { stdout: container })
  t.programs.plan('docker diff', { stdout: 'A /orders\n' })
  expect((await t.check()).stored_data).toMatch(/^no v1 has stored \/orders in its container/)
})

test('a site that takes longer to answer than a screen waits isn’t said to be gone', async () => {
  const t = await shop()
  t.answersWith('true')
  t.proxy.hosts.push({
    id: 1,
    domain_names: [ADDRESS],
    forward_scheme: 'http',
    forward_host: '10.0.0.9',
    forward_port: 24_000,
    certificate_id: 0,
    ssl_forced: false,
    http2_support: false,
    enabled: true,
  })
  let asked = 0
  // Counts the request but never answers it, so the connection stays open until the caller gives
  // up.
  const slow = createServer(() => void asked++)
  await new Promise<void>(resolve => slow.listen(0, '127.0.0.1', resolve))
  // `close` alone would wait for the unanswered request, so its connection is cut as well.
  onTestFinished(() => void slow.close().closeAllConnections())
  setConfig({ ...config(), testProxyPort: (slow.address() as AddressInfo).port })
  // Null means that nobody can tell, unlike a result whose `version` is null, which says that
  // nothing is live.
  expect(await readLive(t.record, 8000)).toBeNull()
  expect(asked).toBe(1)
})

test('a host that is gone for good, with all that was on it, doesn’t keep the next release from another one', async () => {
  const t = await shop()
  // The new one has the tested image, and nothing else.
  t.answersWith(
    'for command; do :; done\ncase $command in *"image inspect"*v9*) echo present;; *"image inspect"*) echo gone;; esac',
  )
  t.proxy.hosts.push({
    id: 1,
    domain_names: [ADDRESS],
    forward_scheme: 'http',
    forward_host: '10.0.0.9',
    forward_port: 24_000,
    certificate_id: 0,
    ssl_forced: false,
    http2_support: false,
    enabled: true,
  })
  // The proxy goes on trying to reach the old one.
  const trying = createServer(() => {})
  await new Promise<void>(resolve => trying.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void trying.close().closeAllConnections())
  setConfig({ ...config(), testProxyPort: (trying.address() as AddressInfo).port })
  const { rollback_target_kept, stored_data } = await t.check()
  // The row passes although v1 can't be restored: failing would block the release to the new host
  // for good.
  expect(rollback_target_kept).toBe(
    'ok v1 is gone from 10.0.0.5, so there’s no rollback to it · nothing is live there',
  )
  expect(stored_data).toBeUndefined()
})
