import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { testSetup } from '../../../deploy/steps/for-tests'
import type { Run, Stage } from '../../../session/records'
import type { newestRun } from '../../common/record'
import { approves } from '../approves'
import { newEntry } from '../drive/plan'
import { entryFor, logged, memory, release, testProduction } from '../for-tests'
import type { Stage10Memory } from '../memory'
import { asTestedChecks } from '../preflight/as-tested'
import { failureOf } from '../record/failure'
import { placeConfig } from '../record/load'
import { redeployBlockers } from '../record/phase'
import { appliedOf } from '../setup/fingerprint'
import { setupForSteps } from '../setup/for-steps'
import { view } from './view'

const userData = mkdtempSync(join(tmpdir(), 'view '))
beforeAll(() => setShell(fakeShell(userData)))
afterAll(() => rmSync(userData, { recursive: true }))

const v1 = release('v1')
const v2 = release('v2')
const failed = release('v3', { at: 'configure_proxy', error: 'The proxy said no:' })
const running = (version: string | null): Stage10Memory['live'] => ({
  version,
  container: version && `plovin-shop-production-${version}`,
})
const live = { status: 'done' as const, live: running('v2') }
const rollback = release('v1', { id: 'dep_back', rollbackTargetDeploymentId: v1.id })

test.each<[string, Parameters<typeof memory>[0], string]>([
  ['before the validation is approved', { validation: 'running' }, 'locked'],
  ['before production is set up', { config: null }, 'setup'],
  ['without a Docker host', { host: null }, 'setup'],
  ['with everything there', {}, 'ready'],
  ['without a tested version', { image: null }, 'blocked'],
  [
    'with a check that failed',
    { local: { dns_tunnel_ready: { passed: false, detail: 'No.', toolId: null } } },
    'blocked',
  ],
  ['after a failure', { deployments: [failed, v1] }, 'failed'],
  ['after a release', { deployments: [v2], ...live }, 'live'],
  ['after a release that nobody can ask about', { deployments: [v2], status: 'done' }, 'live'],
  ['when it was cut off', { deployments: [release('v3', { at: 'push', status: 'running' })] }, 'interrupted'],
  ['in the next iteration', { deployments: [v2], validation: 'running' }, 'locked'],
  [
    'in the next iteration, when the last release had failed',
    { deployments: [failed], validation: 'running' },
    'locked',
  ],
  [
    'when a way back was cut off during the next iteration',
    { deployments: [{ ...rollback, result: 'in_progress' }, v2], validation: 'running' },
    'interrupted',
  ],
  [
    'when a way back has failed during the next iteration',
    { deployments: [{ ...rollback, result: 'failed' }, v2], validation: 'running' },
    'failed',
  ],
])('%s, the stage is %s', (_when, given, phase) => {
  expect(view(memory(given)).phase).toBe(phase)
})

test('a release whose approval is missing is finished, unless another version has passed everything since', () => {
  const unsaid = { ...v2, runIds: ['run_1'] }
  const run = { id: 'run_1', number: 1, status: 'canceled', drive: null } as NonNullable<
    ReturnType<typeof newestRun>
  >
  const record = memory({ deployments: [unsaid], live: running('v2'), runs: [run] })
  record.postValidation = { status: 'passed', passed: 1, total: 1, note: null }
  // What was seen of the last release says nothing of the next one.
  expect(view(record)).toMatchObject({ phase: 'ready', postValidation: null })
  record.upstream = { ...record.upstream!, stale: true }
  expect(view(record)).toMatchObject({ phase: 'interrupted', postValidation: { passed: 1 } })
  const same = { ...record.image!, version: 'v2' }
  expect(view(memory({ ...record, image: same, status: 'not_started', validation: 'done' })).phase).toBe(
    'interrupted',
  )
})

test('what only the compose file gives the tested version holds the release, by name', () => {
  const compose = { file: 'compose.yaml', service: 'web' }
  const env = {
    DATABASE_URL: 'postgres://shop:secret@database:5432/shop',
    REDIS_HOST: 'cache',
    HOME_URL: 'https://database.example.com',
  }
  const record = memory({ testSetup: testSetup({ compose, env }) })
  const given = {
    variables: ['DATABASE_URL', 'QUEUE_URL'],
    hosts: ['bank'],
    mounts: [],
    settings: ['command'],
  }
  record.image = { ...record.image!, services: ['database', 'cache'], given }
  record.local = asTestedChecks(record)
  expect(view(record)).toMatchObject({
    preflightPassed: false,
    blockers: [
      expect.stringContaining(
        'v9 was tested with QUEUE_URL, the host bank, its command, and production’s container',
      ),
      expect.stringContaining(
        'DATABASE_URL, REDIS_HOST lead to “database”, “cache” of the compose file, which',
      ),
    ],
    steps: expect.arrayContaining([
      expect.objectContaining({
        detail: expect.stringContaining('v9 · without QUEUE_URL, the host bank, its command ·'),
      }),
    ]),
  })
  record.setup = testProduction({
    env: { DATABASE_URL: 'postgres://db.example.com/shop', REDIS_HOST: 'cache', QUEUE_URL: '' },
  })
  record.setup.extraHosts = ['cache:10.0.0.7', 'bank:10.0.0.8']
  placeConfig(record)
  expect(Object.values(asTestedChecks(record)).map(({ asks }) => asks)).toEqual(['lacks its command'])
})

test('in every phase the version before can be brought back', () => {
  const now = new Date().toISOString()
  const deployments = [{ ...v2, finishedAt: now }, v1]
  const phases = [
    { deployments, ...live },
    { deployments, live: running('v2'), validation: 'running' as const },
    { deployments: [failed, ...deployments], live: running('v2') },
    { deployments: [{ ...failed, result: 'in_progress' as const }, ...deployments], live: running('v2') },
  ].map(given => view(memory(given)))
  expect(phases.map(({ phase }) => phase)).toEqual(['live', 'locked', 'failed', 'interrupted'])
  for (const { production } of phases) {
    expect(production.previous).toMatchObject({ version: 'v1', deploymentId: v1.id })
  }
})

test('a colleague’s release is theirs, also a way back, which has no run', () => {
  const drive = { number: 1, device: 'Desk', memberId: 'mbr_1', quietMs: 3000 }
  const run = { id: 'run_1', number: 4, status: 'running', drive } as NonNullable<
    ReturnType<typeof newestRun>
  >
  expect(view(memory({ runs: [run] }))).toMatchObject({
    phase: 'running',
    elsewhere: drive,
    nextRunNumber: 5,
  })
  const going = { ...rollback, result: 'in_progress' as const }
  const sign = { type: 'sign', deploymentId: going.id, device: 'Desk', since: '', over: false } as const
  const events = [{ ...sign, ts: new Date().toISOString() }]
  const seen = view(memory({ deployments: [going, v2], events, validation: 'running' }))
  expect(seen).toMatchObject({ phase: 'running', elsewhere: { device: 'Desk' } })
})

test('what the checklist says is the service’s, then this computer’s', () => {
  const record = memory()
  const [first, ...items] = record.checklist!.items
  record.checklist = { items: [{ ...first!, passed: false, detail: 'Not tested.' }, ...items] }
  const local = (passed: boolean, detail: string) => ({ passed, detail, toolId: null })
  record.local = {
    image_signed_scanned: local(true, 'On the host.'),
    cloudflare_token_valid: { ...local(false, 'Expired.'), toolId: 'cloudflare' },
    dns_tunnel_ready: local(true, 'Through the proxy.'),
  }
  record.summary = { ...record.summary, migrations: 2 }
  const { preflight, blockers, preflightPassed } = view(record)
  expect(preflight).toMatchObject([
    { passed: false, detail: 'Not tested.', source: 'api', stageNumber: 8 },
    { passed: true, detail: 'Validation-report.md approved · 09:12 UTC' },
    { passed: true, detail: '2 migrations in this release, validated in stage 09' },
    { passed: true, detail: 'Fine.', source: 'api' },
    { passed: false, detail: 'Expired.', source: 'plovin', toolId: 'cloudflare' },
    { passed: true, detail: 'Through the proxy.', source: 'plovin' },
  ])
  expect(preflightPassed).toBe(false)
  expect(blockers).toEqual(['image_signed_scanned: Not tested.', 'cloudflare_token_valid: Expired.'])
  record.project = { ...record.project, stages: [] }
  expect(view(record).preflight[0]).toMatchObject({
    detail: expect.stringContaining('switch to a template that does'),
    stageNumber: null,
  })
  // What is live already needs nothing of the next version.
  expect(redeployBlockers(record)).toEqual(['cloudflare_token_valid: Expired.'])
})

test('what nobody has looked at yet has neither passed nor failed', () => {
  const { phase, preflight, preflightPassed, blockers } = view(memory({ checking: true }))
  expect(preflight.map(({ passed }) => passed)).toEqual([null, true, true, true, null, null])
  expect([phase, preflightPassed, blockers]).toEqual(['ready', false, []])
})

test('without a validation stage, the stage before stands for it', () => {
  const record = memory()
  record.upstream = { ...record.upstream!, kind: 'deploy_test', number: 8, name: 'Deploy' }
  record.checklist = { items: record.checklist!.items.map(item => ({ ...item, passed: false })) }
  expect(view(record).preflight.slice(0, 3)).toMatchObject([
    { passed: false },
    { passed: true, detail: 'Stage 08 (Deploy) passed · no validation stage in this template' },
    { passed: true, detail: 'No migrations in this release' },
  ])
})

const WORKFLOW = { workflow: 'deploy.yml', workflowId: 1, runId: null, runUrl: null, url: null }

test.each<[string, Partial<Stage10Memory>, RegExp]>([
  [
    'nothing was moved',
    { live: running('v2') },
    /^The proxy said no\. Nothing new was exposed: v2 is still live\. Its migrations have run, and stay\.$/,
  ],
  ['nothing answers', { live: running(null) }, /Nothing answers at shop\.example\.com\./],
  ['the failed one is what visitors see', { live: running('v3') }, /shop\.example\.com shows v3\./],
  [
    'a workflow has run',
    { entries: { [failed.id]: entryFor(failed, { githubActions: { ...WORKFLOW, runId: 7 } }) } },
    /What the workflow has deployed by then stays: see what shop\.example\.com shows\./,
  ],
])('a failure tells what visitors see when %s', (_when, more, body) => {
  const { outcome, leftovers } = view(memory({ deployments: [failed, v2], ...more }))
  expect(outcome).toMatchObject({ tone: 'danger', title: 'Deployment stopped at step 4 of 6' })
  expect(outcome?.body).toMatch(body)
  expect(leftovers).toEqual([])
})

test.each(['docker', 'vercel'] as const)(
  'a version that fails behind the switch was there for visitors to see (%s)',
  route => {
    const late = release('v3', { route, at: 'smoke_test', status: 'failed' })
    const { outcome } = view(memory({ deployments: [late, v2], live: running('v2') }))
    expect(outcome?.body).toContain('Visitors may have seen v3 for a moment: v2 is live again.')
  },
)

test('whoever cancels a release in the middle of its migrations hears that they go on', () => {
  const canceled = release('v3', { at: 'push' })
  const { id: deploymentId } = canceled
  const steps = canceled.steps.map(step =>
    step.key === 'push' ? { ...step, status: 'skipped' as const } : step,
  )
  const events = logged(
    { type: 'step', deploymentId, key: 'push', status: 'skipped', detail: 'Canceled', isCut: true },
    { type: 'canceled', deploymentId },
  )
  const { outcome } = view(memory({ deployments: [{ ...canceled, steps }, v2], events }))
  expect(outcome).toMatchObject({
    title: 'The release was canceled',
    body: 'Nothing new was exposed: v2 is still live. Its migrations may still run, and what they change stays: the next release waits for them.',
  })
})

test.each([
  ['failed', 'What its migrations had changed by then stays in production’s data, under v2.'],
  ['begun', 'Its migrations may still run, and what they change stays: the next release waits for them.'],
  [undefined, 'Nothing new was exposed: v2 is still live.'],
] as const)('a release that stopped at its migrations tells what they did (%s)', (migrations, end) => {
  const stopped = release('v3', { at: 'push', error: 'It stopped.' })
  const entries = { [stopped.id]: entryFor(stopped, { migrations }) }
  const { outcome } = view(memory({ deployments: [stopped, v2], live: running('v2'), entries }))
  expect(outcome?.body).toMatch(/^It stopped\. Nothing new was exposed: v2 is still live\./)
  expect(outcome?.body.endsWith(end)).toBe(true)
})

test.each([
  ['push', 'begun', /^Its migrations may still run, and what they change stays/],
  ['configure_proxy', undefined, /^Its migrations have run, and stay\.$/],
  ['push', undefined, null],
] as const)(
  'a release that was cut off at “%s” tells what stays in production’s data (migrations: %s)',
  (at, migrations, body) => {
    const cutOff = release('v3', { at, status: 'running' })
    const entries = { [cutOff.id]: entryFor(cutOff, { migrations }) }
    const { phase, outcome } = view(memory({ deployments: [cutOff, v2], live: running('v2'), entries }))
    expect(phase).toBe('interrupted')
    expect(outcome).toEqual(
      body && { tone: 'warning', title: expect.any(String), body: expect.stringMatching(body) },
    )
  },
)

test('a step that is tried again says what it will do, and no longer how it ended', () => {
  const again = release('v3', { at: 'configure_proxy', status: 'running' })
  const { id: deploymentId } = again
  const ended = (key: 'configure_proxy' | 'smoke_test', status: 'failed' | 'skipped', detail: string) =>
    ({ type: 'step', deploymentId, key, status, detail }) as const
  const events = logged(
    ended('configure_proxy', 'failed', 'The proxy said no.'),
    ended('smoke_test', 'skipped', 'Not run: an earlier step failed'),
  )
  const { steps } = view(memory({ deployments: [again, v2], events }))
  expect(steps.slice(3).map(({ detail }) => detail)).toEqual([
    'shop.example.com → the new container, only once it’s healthy · v2 runs on for 1 h, with its background jobs',
    'shop.example.com → proxy.example.com',
    'GET / on shop.example.com · the home page in a browser',
  ])
})

test('a failure that sends the work back in its loop says so, also after a restart', () => {
  const record = memory({ deployments: [failed, v2] })
  const from = { stageNumber: 10, runId: 'run_1' }
  const build = { ...record.stage, number: 6, name: 'Build', status: 'queued' as const }
  record.runs = [{ id: 'run_1', status: 'failed', error: { message: 'GET / answered 500' } } as Run]
  expect(failureOf(record)?.message).toBe('GET / answered 500')
  record.project = {
    ...record.project,
    stages: [{ ...build, loopReturn: { from, attempts: 1, maxAttempts: 3 } } as unknown as Stage],
  }
  expect(failureOf(record)?.message).toBe(
    'GET / answered 500. The loop went back to 06 · Build (attempt 1 of 3): it runs again, then the release.',
  )
})

test('what couldn’t be put back is told with the way to do it by hand', () => {
  const target = { forwardHost: '10.0.0.5', forwardPort: 24_000 }
  const name = 'shop.example.com'
  const changes = [
    { kind: 'container' as const, name: 'shop-v2' },
    { kind: 'proxy' as const, name, before: target, now: { ...target, forwardPort: 24_001 } },
    { kind: 'proxy' as const, name, before: { ...target, forwardPort: 24_001 }, now: target },
  ]
  const undone = [{ kind: 'proxy' as const, name, to: null, error: 'No answer.' }]
  const { outcome, leftovers } = view(
    memory({
      deployments: [failed, v2],
      entries: { [failed.id]: entryFor(failed, { changes }) },
      events: logged({ type: 'undone', deploymentId: failed.id, undone }),
    }),
  )
  expect(outcome?.body).toContain('shop.example.com couldn’t be put back: No answer.')
  expect(leftovers).toMatchObject([
    { command: "docker start 'shop-v2'" },
    { byHand: expect.stringContaining('10.0.0.5, port 24000'), command: null },
  ])
  // Whoever has put production back may have had no way to tell.
  const back = { ...running('v2')!, runningContainers: ['shop-v2'] }
  const entry = { [failed.id]: entryFor(failed, { changes: changes.slice(0, 1), host: 'ana@10.0.0.5' }) }
  const left = (now: typeof back) =>
    view(memory({ deployments: [failed, v2], entries: entry, live: now })).leftovers
  expect(left(back)).toEqual([])
  expect(left({ ...back, runningContainers: [] })).toHaveLength(1)
  // The release's migrations may go on after a cancel, and have the data for themselves.
  const entries = { [failed.id]: entryFor(failed, { changes, alone: true }) }
  expect(view(memory({ deployments: [failed, v2], entries })).leftovers[0]?.byHand).toContain(
    'only once no migrations run there',
  )
})

test('notes that are corrected after their release don’t name the next one, nor does the screen call it so', () => {
  const notes = { version: 'v1.5.0', body: 'Tickets', updatedAt: '2030-01-01T00:00:00.000Z' }
  const record = memory({ deployments: [v1], notes })
  expect(view(record).releaseNotes?.version).toBe('v1.5.0')
  record.entries[v1.id] = { ...entryFor(v1), called: 'v1.5.0' }
  expect(newEntry(record, v2, { version: 'v2', image: 'acme/shop:v2', sha: null }).called).toBeNull()
  expect(view(record).releaseNotes).toMatchObject({ version: null, body: 'Tickets' })
  // A version that goes out again keeps its name.
  expect(newEntry(record, v2, { version: 'v1', image: 'acme/shop:v1', sha: null }).called).toBe('v1.5.0')
})

test('a release keeps its number after it went out', () => {
  const names = { v1: 'v1.4.0', v2: 'v1.5.0' }
  const told = (given: Parameters<typeof memory>[0]) => {
    const record = memory({ ...live, ...given })
    for (const each of record.deployments) {
      record.entries[each.id]!.called = names[each.imageTag as keyof typeof names] ?? null
    }
    const { outcome } = view(record)
    return `${outcome?.title}. ${outcome?.body}`
  }
  expect(told({ deployments: [v2, v1] })).toMatch(/^v1\.5\.0 is in production/)
  expect(told({ deployments: [v2, v1], live: running('v1') })).toMatch(
    /^v1\.5\.0 isn’t live .* see v1\.4\.0 at/,
  )
  expect(told({ deployments: [rollback, v2, v1], live: running('v1') })).toMatch(/^Rolled back to v1\.4\.0/)
  expect(told({ deployments: [failed, v2] })).toContain('v1.5.0 is still live')
  const entry = { ...entryFor(v2, { changes: [{ kind: 'started', name: 'shop-v2' }] }), called: 'v1.5.0' }
  const halfWay = memory({ deployments: [{ ...v2, result: 'failed' }, v1], entries: { [v2.id]: entry } })
  expect(view(halfWay).leftovers[0]?.text).toBe('v1.5.0 works on, on the same data (shop-v2).')
})

test('what goes live is told, and when it isn’t live any more', () => {
  const outcome = (more: Parameters<typeof memory>[0]) => view(memory({ ...live, ...more })).outcome
  expect(outcome({ deployments: [v2] })).toMatchObject({ tone: 'success', title: 'v2 is in production' })
  const again = { ...entryFor(v2), redeploy: true }
  expect(outcome({ deployments: [v2], entries: { [v2.id]: again } })?.title).toBe('v2 redeployed')
  const back = { deployments: [rollback, { ...v2, result: 'rolled_back' as const }, v1], live: running('v1') }
  expect(outcome(back)?.title).toBe('Rolled back to v1')
  expect(outcome({ ...back, validation: 'running' })?.title).toBe('Rolled back to v1')
  const previous = { container: 'shop-v2', version: 'v2', port: 24_001 }
  const entries = { [rollback.id]: entryFor(rollback, { previous }) }
  const stillUp = { version: 'v1', container: 'shop-v1', runningContainers: ['shop-v1', 'shop-v2'] }
  expect(outcome({ ...back, entries, live: stillUp })?.body).toContain('v2 still runs there, with its jobs')
  expect(outcome({ deployments: [v2, v1], live: running('v1') })).toMatchObject({ tone: 'warning' })
  // Somebody has stopped its container: the next version could go out, and customers have nothing.
  expect(outcome({ deployments: [v2, v1], live: { version: null, container: null } })).toMatchObject({
    tone: 'danger',
    title: 'v2 isn’t live any more',
    body: expect.stringContaining('nothing answers at shop.example.com. Roll back to start it again.'),
  })
})

test('only what is true is said of a first release, of fixed ports and of a version that dies later', () => {
  const outcome = (more: Parameters<typeof memory>[0]) => view(memory({ ...live, ...more })).outcome?.body
  expect(outcome({ deployments: [v2] })).toBe('shop.example.com answers.')
  const now = { ...v2, finishedAt: new Date().toISOString() }
  expect(outcome({ deployments: [now, v1] })).toContain('The previous release stays available')

  const entry = entryFor(failed)
  const ports = [{ container: 3000, host: 9000 }]
  const fixed = { ...entry, config: { ...entry.config, ports } }
  const stopped = ({ id: deploymentId }: typeof failed) => {
    const undone = [{ kind: 'container' as const, name: 'shop-v2', to: 'shop-v2 running again', error: null }]
    return logged({ type: 'undone', deploymentId, undone })
  }
  const more = {
    deployments: [failed, v2],
    entries: { [failed.id]: fixed, [v2.id]: entryFor(v2) },
    events: stopped(failed),
  }
  expect(outcome(more)).toContain('visitors may have seen it, or nothing, for a while. v2 is live again.')
  const early = release('v3', { at: 'push', status: 'failed' })
  const alone = { [early.id]: entryFor(early, { alone: true }) }
  const events = stopped(early)
  expect(outcome({ deployments: [early, v2], entries: alone, events })).toContain('visitors saw nothing for')
  // The disk was full, say, and so the live version was left alone.
  expect(outcome({ deployments: [early, v2], entries: alone })).toContain('Nothing new was exposed')
  const cut = {
    deploymentId: early.id,
    key: 'push',
    status: 'failed',
    detail: 'Broken pipe',
    isCut: true,
  } as const
  expect(outcome({ deployments: [early, v2], events: logged({ type: 'step', ...cut }) })).toContain(
    'Its migrations may still run',
  )

  const githubActions = { workflow: 'release.yml', workflowId: 1, runId: 7, runUrl: null, url: null }
  const told = { [v2.id]: entryFor(v2, { githubActions }) }
  expect(outcome({ deployments: [v2], entries: told, live: null })).toContain('is the word of release.yml')
  // The host has gone, with the proxy on it.
  const away = view(memory({ ...live, live: null, isUnseen: true, deployments: [v2] }))
  expect(away.outcome).toMatchObject({ tone: 'warning', title: 'v2 can’t be seen from here' })

  const dying = { ...running('v2')!, trouble: 'it has restarted 7 times, and isn’t up now' }
  const seen = view(memory({ ...live, live: dying, deployments: [v2] }))
  expect(seen.production.health).toBe('degraded')
  expect(seen.outcome).toMatchObject({ tone: 'warning', title: 'v2 isn’t healthy' })
})

test('before the word is typed, the differences to what is live are shown, and no value', () => {
  const env = { DATABASE_URL: 'postgres://a:hunter2@db.lan/shop', NODE_ENV: 'production', NEW: '1' }
  const record = memory({ deployments: [v2], ...live })
  record.testSetup = { ...record.testSetup!, env }
  const started = { DATABASE_URL: 'postgres://a:other2@db.lan/live', NODE_ENV: 'production', OLD: '1' }
  record.setup = testProduction({ env: started })
  const applied = appliedOf({ ...setupForSteps(record), env: started }, 24_000)
  record.entries = { [v2.id]: { ...entryFor(v2, { hostPort: 24_000 }), applied } }
  expect(view(record).differences).toEqual({ changed: ['NEW added'], testStores: [] })

  // Another computer has production's setup, but none of its variables.
  record.setup = testProduction()
  const seen = view(record)
  expect(seen.differences).toEqual({ changed: ['NEW added', 'OLD removed'], testStores: ['DATABASE_URL'] })
  expect(seen.redeploy).toMatchObject({ version: 'v2', changed: ['NEW added', 'OLD removed'] })
  expect(JSON.stringify(seen)).not.toMatch(/hunter2|other2/)
  record.entries = {}
  expect(view(record)).toMatchObject({ phase: 'live', redeploy: null })
})

test('a release stands for the version that was shown, also while another one is live', () => {
  const record = memory({ deployments: [v2], ...live })
  const shown = approves(record)
  expect(shown?.what).toBe('v9')
  // The same version may have been built anew.
  record.image = { ...record.image!, deploymentId: 'dep_u' }
  expect(approves(record)?.pieces).not.toEqual(shown?.pieces)
  record.image = { ...record.image, version: 'v2' }
  expect(approves(record)).toBeNull()
  expect(approves(memory({ validation: 'needs_review' }))).toBeNull()
})
