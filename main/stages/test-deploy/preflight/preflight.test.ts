/*
 * Runs the whole preflight against a real git repository, a proxy and a Cloudflare account made
 * for the test, and a host whose shell is this computer's. `shop` builds that world once per test
 * and hands out `check`, which runs the preflight on the latest commit and turns its event into
 * short lines. The record lives on between checks, so a later one finds what an earlier one has
 * filled in, and the order of the calls matters. The last table does without all this and calls
 * the check of HTTPS directly.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { programDoubles } from '../../../../test/doubles/programs'
import { published } from '../../../deploy/publish/for-tests'
import type { Deployment } from '../../../deploy/records'
import { testSetup, testStep } from '../../../deploy/steps/for-tests'
import { gitProject } from '../../../git/for-tests'
import { clearSealed } from '../../../integrations'
import { must } from '../../../session/for-tests'
import type { SetupInput } from '../../common/deploying/setup/records'
import { deployment, HOST, memory } from '../for-tests'
import type { PreflightResult, Stage08Event } from '../records'
import { saveSetup } from '../setup/store'
import type { DnsCheck } from './dns'
import { preflight } from './preflight'
import { checkTls } from './tls'

/** A host whose commands are run right here, with a stand-in for Docker. */
function testHost() {
  const folder = mkdtempSync(join(tmpdir(), 'preflight-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const sshCommand = join(folder, 'ssh')
  // The loop does nothing but leave the last argument in `$command`. So the options and the host
  // in front of it are ignored, and the remote command runs in a local shell. The mode makes the
  // script executable.
  writeFileSync(sshCommand, '#!/bin/sh\nfor command; do :; done\nexec sh -c "$command"\n', { mode: 0o755 })
  return { sshCommand, programs: programDoubles(folder, ['docker']) }
}

/**
 * `input` goes into the saved setup, but `compose` only into the step's plan, from which the
 * checks read it.
 */
async function shop(input: SetupInput = {}, compose: { file: string; service: string } | null = null) {
  const { sshCommand, programs } = testHost()
  const world = await published({ sshCommand })
  const repository = gitProject()
  // `input` is spread last, so that a test can replace the address or the port.
  const typed = { hostname: world.hostname, containerPort: 3000, ...input }
  const record = memory({ setup: must(await saveSetup('p', typed, 'docker')) })
  /** "status label: detail" of each row, and what keeps it from deploying. */
  const check = async (missing: string[] = []) => {
    // Read anew at each check, so that what a test has committed since the last one counts.
    const sha = repository.git('rev-parse', 'HEAD')
    const context = testStep({
      host: HOST,
      checkout: repository.checkout,
      project: record.project,
      env: programs.env,
      sha,
      setup: record.setup!,
      plan: { compose: compose && { ...compose, project: '', images: [], stack: [] } },
    })
    // TypeScript doesn't see that `tell` assigns this, and takes it for null further down. Hence
    // the cast by way of `unknown`.
    let told: PreflightResult | null = null
    const tell = (event: Stage08Event) => {
      if (event.type === 'preflight') told = event.preflight
    }
    const problem = await preflight(record, context, tell, missing)
    const { checks, needs } = told as unknown as PreflightResult
    return {
      problem,
      needs,
      rows: checks.map(({ status, label, detail }) => `${status} ${label}: ${detail}`),
    }
  }
  return { ...world, ...repository, programs, record, check }
}

test('what a deployment needs is found, filled in or told', async () => {
  // Of the three names in the example file, this one is set already, APP_URL can be derived, and
  // the Stripe key is left for the user. So the second check at the end counts 2 of 3.
  const t = await shop({ env: { GREETING: 'hello' } })
  t.write('.env.example', 'GREETING=hi\nAPP_URL=http://localhost:3000\nSTRIPE_SECRET_KEY=\n')
  // Indented and in lower case, the instruction still counts: its 8080 differs from the setup's
  // 3000 and gives the last row.
  t.commit('Dockerfile', 'FROM node\n  expose 8080\n')
  // Only what is committed counts.
  t.write('.env.example', 'OTHER=\n')
  const first = await t.check(['Phase 2 isn’t on main yet.'])
  // Compares the order too, which comes from `PREFLIGHT_KEYS` and not from which check ends first.
  // Three kinds of warnings stand here, and `problem` is still null.
  expect(first).toEqual({
    problem: null,
    needs: [{ name: 'STRIPE_SECRET_KEY', example: null }],
    rows: [
      'warn Approved work: Phase 2 isn’t on main yet.',
      'ok Test host: testhost · Docker 28.2.2 · builds there',
      expect.stringMatching(/^ok Host ports: 2\d{4} \/ 2\d{4} \(automatic\)$/),
      expect.stringMatching(/^ok Nginx Proxy Manager: 127\.0\.0\.1:\d+ · signed in$/),
      'ok Cloudflare: Zone example.com · DNS only',
      `fixed HTTPS: No certificate for ${t.hostname} yet: step 5 issues one with Let’s Encrypt`,
      'fixed Variables: Filled 1: APP_URL (the test address)',
      'warn Variables to set: Not set (the app may need them): STRIPE_SECRET_KEY',
      'warn Container port: The Dockerfile EXPOSEs 8080; the setup says 3000',
    ],
  })
  expect(t.record.setup).toMatchObject({ env: { APP_URL: `https://${t.hostname}` }, derived: ['APP_URL'] })
  expect((await t.check()).rows).toContain('ok Variables: 2 of 3 from .env.example set')
})

test('what another computer has generated for the running version is taken over, and stays secret', async () => {
  const t = await shop({}, { file: 'ops/compose.yaml', service: 'web' })
  t.write('ops/.env.example', 'APP_KEY=\nLOGIN=\nNODE_ENV=\n')
  // The backslash keeps JavaScript from filling in `${REDIS_URL}`, so the compose file gets it as
  // it stands. Its value can then be worked out from the `cache` service that the commit adds.
  const compose = `services:\n  web: { build: .., ports: ["80:3000"], environment: { REDIS_URL: "\${REDIS_URL}" } }\n`
  t.commit('ops/compose.yaml', `${compose}  cache: { image: redis }\n`)
  // The first is the deployment under way, which the search for an earlier one skips. The second
  // has started, and the record's index doesn't have it, so it counts as deployed by another
  // computer.
  t.record.deployments = [deployment({ at: 'build_image' }), deployment()]
  t.programs.plan('docker ps -a', { stdout: 'shop-1|running|shop|p|test|v1|20000||2026\n' })
  t.programs.plan('docker inspect', { stdout: 'compose-project=\n' })
  // NODE_ENV has a value here that must not be taken over: the setup ends up with `production`.
  const env = { APP_KEY: 'a key', LOGIN: 'ana', NODE_ENV: 'other' }
  const lines = Object.entries(env).map(pair => `${pair.join('=')}\n`)
  const kept = join(t.programs.env.HOME!, '.plovin')
  mkdirSync(kept)
  // Named after the container that `docker ps` lists above. The values expected below for APP_KEY
  // and LOGIN come from here.
  writeFileSync(join(kept, 'shop-1.env'), lines.join(''))
  const { rows } = await t.check()
  expect(rows.find(row => row.includes('Variables'))).toMatch(
    /^fixed Variables: Filled 4: APP_KEY \(the version/,
  )
  // `derived` has only two of the four names: those taken from the running version are saved as if
  // the user had typed them.
  expect(t.record.setup).toMatchObject({
    env: { APP_KEY: 'a key', LOGIN: 'ana', NODE_ENV: 'production', REDIS_URL: 'redis://cache:6379' },
    derived: ['NODE_ENV', 'REDIS_URL'],
  })
  // From `80:3000` the port inside the container counts, not the one on the host.
  expect(rows).toContain('ok Container port: 3000')

  // One that takes in others is read among all files of the commit.
  t.commit('ops/compose.yaml', `include: [../README.md]\n${compose}`)
  expect((await t.check()).rows).toContain('ok Container port: 3000')
})

test('an example that a version has passed with stays, and a secret that one has run with', async () => {
  // Both equal their examples, so only the history of deployments decides whether they are real
  // values.
  const env = { ENCRYPTION_KEY: 'changeme', CORS_ORIGIN: '*' }
  const t = await shop({ env })
  t.write('.env.example', 'ENCRYPTION_KEY=changeme\nCORS_ORIGIN=*\n')
  t.commit('Dockerfile', 'FROM node\n')
  const filledAfter = async (...deployments: Deployment[]) => {
    t.record.deployments = deployments
    await t.check()
    return t.record.setup?.env
  }
  // One version has passed, which proves both values, though the newest deployment has only come
  // to its build.
  expect(await filledAfter(deployment({ at: 'build_image' }), deployment())).toEqual(env)
  const filled = { ...env, CORS_ORIGIN: `https://${t.hostname}` }
  // Started but not passed: the key stays, since data may be encrypted with it, while the address
  // is filled in.
  expect(await filledAfter(deployment({ at: 'smoke_test' }))).toEqual(filled)
  const made = expect.stringMatching(/^[\da-f]{64}$/)
  // Nothing has started, so the example key gives way to a generated one of 64 hex digits. This
  // call has to be the last, because the record would carry the new key into the others.
  expect(await filledAfter(deployment({ at: 'build_image' }))).toEqual({ ...filled, ENCRYPTION_KEY: made })
})

// Each case has a title, what goes wrong, the expected `problem` (null when the deployment may go
// on) and a part of the row that tells it.
test.each<[string, (t: Awaited<ReturnType<typeof shop>>) => unknown, string | null, string]>([
  [
    'a stopped Docker',
    t => t.programs.set('docker', { off: true }),
    'Docker isn’t responding on testhost: Cannot connect to the Docker daemon. Is the docker daemon running?',
    'fail Test host',
  ],
  [
    'a newer Docker that is stopped',
    t =>
      t.programs.plan('docker version', {
        stdout: 'failed to connect to the docker API at unix:///var/run/docker.sock',
        code: 1,
      }),
    'Docker isn’t responding on testhost: failed to connect to the docker API at unix:///var/run/docker.sock',
    'fail Test host',
  ],
  [
    'a Docker that isn’t the user’s',
    t => t.programs.plan('docker version', { stderr: 'permission denied', code: 1 }),
    'Docker isn’t usable on testhost: permission denied',
    'fail Test host',
  ],
  [
    'a host that lets nobody in',
    t => t.programs.plan('docker version', { stdout: 'Connection refused', code: 255 }),
    'ssh: connect to 10.0.0.5:22: connection refused.',
    'fail Test host',
  ],
  ['a proxy that restarts', t => t.proxy.plan('POST /api/tokens', 502), null, 'warn Nginx Proxy Manager'],
  [
    'a user who may not see whose the address is',
    t => {
      t.proxy.user.visibility = 'user'
    },
    null,
    'warn Nginx Proxy Manager',
  ],
  [
    'a domain that has left Cloudflare',
    t => {
      t.account.zoneStatuses['example.com'] = 'moved'
    },
    'Cloudflare’s zone example.com is moved: a record for shop.test.example.com there would lead nobody (the domain’s name servers at the registrar must be Cloudflare’s).',
    'fail Cloudflare',
  ],
  [
    'another password of the proxy',
    t => t.proxy.plan('POST /api/tokens', 401),
    'Nginx Proxy Manager: Nginx Proxy Manager refused the saved login (wrong email or password).',
    'fail Nginx Proxy Manager',
  ],
  [
    'no login for the proxy',
    () => clearSealed('nginx_proxy_manager', 'login'),
    'Nginx Proxy Manager isn’t set up on this computer.',
    'fail Nginx Proxy Manager',
  ],
  [
    'no Cloudflare, and so no certificate',
    () => clearSealed('cloudflare', 'oauth'),
    null,
    'warn HTTPS: No certificate for shop.test.example.com: it’s served over HTTP.',
  ],
])('%s is told', async (_, happens, problem, row) => {
  const t = await shop()
  t.commit('.env.example', 'APP_URL=\n')
  // Comes after `shop` has saved the setup and the logins, so each case spoils a world that
  // worked. `await` also takes the cases that return nothing.
  await happens(t)
  const checked = await t.check()
  expect(checked.problem?.problem ?? null).toBe(problem)
  expect(checked.rows).toContainEqual(expect.stringContaining(row))
  // Only the case without a certificate has this text. The derived address must then begin with
  // `http:`, as HTTPS would lead nowhere.
  if (row.includes('HTTP.')) expect(t.record.setup?.env.APP_URL).toMatch(/^http:/)
})

// The last two columns are the status of the row and whether visitors get HTTPS. An undefined
// status means that there is no row at all, as when the address is proxied but Cloudflare isn't
// connected.
test.each<[boolean, boolean, DnsCheck['mode'], string | undefined, boolean]>([
  [true, true, 'flexible', 'ok', true],
  [true, true, 'off', 'ok', false],
  [true, true, 'full', 'fixed', true],
  [false, true, 'flexible', 'fixed', true],
  [true, false, null, undefined, true],
  [false, false, null, 'warn', false],
])(
  'proxied %s, Cloudflare connected %s and %s, no certificate: %s',
  (proxied, isConnected, mode, ...told) => {
    const setup = testSetup({ proxied })
    const { plan } = testStep({ host: HOST, checkout: { path: '', display: '' }, sha: null, setup })
    // The certificate is null in each case, so the differences come from `proxied`, the connection
    // and the mode alone: proxied with `flexible` gives HTTPS even so, with `off` it doesn't.
    const { rows, https } = checkTls({ plan, setup }, { certificate: null }, { isConnected, mode })
    expect([rows[0]?.status, https]).toEqual(told)
  },
)
