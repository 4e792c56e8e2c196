import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { loadConfig, setConfig } from '../../../core/config'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import type { EnvironmentRecord } from '../../../deploy/records'
import { testSetup } from '../../../deploy/steps/for-tests'
import type { Undone } from '../../../deploy/way-back/records'
import type { IntegrationRecord } from '../../../integrations/records'
import { deployment, logged, memory, planFor, testRun } from '../for-tests'
import type { Stage08Memory } from '../memory'
import type { Diagnosis, Stage08Event } from '../records'
import { view } from './view'

const userData = mkdtempSync(join(tmpdir(), 'view '))
beforeAll(() => {
  setShell(fakeShell(userData))
  setConfig(loadConfig({}))
})
afterAll(() => rmSync(userData, { recursive: true }))

const old = deployment({ id: 'old', imageTag: 'v1' })
const failed = deployment({
  id: 'new',
  imageTag: 'v2',
  at: 'smoke_test',
  error: 'GET / answered 500.',
  likelyCauses: ['A bug.'],
})
const cut = deployment({ id: 'new', imageTag: 'v2', at: 'configure_proxy', status: 'running' })
const undone = (error: string | null, kind: Undone['kind'] = 'proxy'): Stage08Event => ({
  type: 'undone',
  deploymentId: 'new',
  undone: [{ kind, name: 'shop', to: null, error }],
})
const canceled: Stage08Event = { type: 'canceled', deploymentId: 'new' }
const HOSTNAME = 'shop.test.example.com'

const byWorkflow = (more: Parameters<typeof deployment>[0] = {}, runId: number | null = 7) => {
  const newest = deployment({ id: 'new', imageTag: 'v2', route: 'github_actions', ...more })
  const githubActions = { workflow: 'deploy.yml', workflowId: 1, runId, runUrl: null, url: null }
  const events = logged({ type: 'plan', plan: planFor(newest, { githubActions }) })
  return { deployments: [newest, old], tools: ['github_actions'], events }
}

test('what production would miss is told while the product can still be changed, and no value of it', () => {
  const newest = deployment({ id: 'new', imageTag: 'v2' })
  const compose = { file: 'compose.yaml', service: 'web', project: 'shop', images: [], stack: ['db'] }
  const given = { variables: ['DATABASE_URL', 'KEY'], hosts: [], mounts: [], settings: ['user'] }
  const events = logged(
    { type: 'plan', plan: planFor(newest, { compose }) },
    { type: 'given', deploymentId: 'new', given, stored: '/app/shop.db' },
  )
  const setup = testSetup({ env: { KEY: 'secret', QUEUE: 'amqp://db' } })
  const record = memory({ deployments: [newest], events, setup })
  expect(view(record).production).toMatch(
    /^It wouldn’t have DATABASE_URL, its user. QUEUE leads to “db” of the compose file, which only tests have. Each version would start without .app.shop.db, .* VOLUME/,
  )
  const production = {
    env: { DATABASE_URL: 'postgres://ana:secret@db.example.com/shop', QUEUE: 'amqp://queue.example.com' },
  }
  expect(view({ ...record, production }).production).toMatch(/^It wouldn’t have its user. Each/)
  expect(view({ ...record, deployments: [failed] }).production).toBeNull()
})

test.each<[string, Parameters<typeof memory>[0], string | null]>([
  ['nothing', {}, null],
  [
    'a failure beside the old version',
    { deployments: [deployment({ id: 'new', imageTag: 'v2', at: 'start_container' }), old] },
    'warning: Deployment stopped at step 3 of 6 / Nothing was exposed. The previous test deployment (v1) is still live. Retry from step 3 to go on.',
  ],
  [
    'a failure after the address was moved',
    { deployments: [failed, old] },
    `warning: Deployment stopped at step 6 of 6 / ${HOSTNAME} may have shown v2 for a moment. The previous test deployment (v1) is live again. Retry from step 6 to go on.`,
  ],
  [
    'a failure that has disturbed the old version',
    {
      deployments: [failed, old],
      events: logged({ type: 'plan', plan: planFor(failed, { restarted: ['database'] }) }),
    },
    'warning: Deployment stopped at step 6 of 6 / The previous test deployment (v1) is still live, but may have answered with errors meanwhile: database restarted for the new version. Retry from step 6 to go on.',
  ],
  [
    'a failure that had the old version’s place',
    { deployments: [failed, old], live: { version: 'v1' }, events: logged(undone(null, 'container')) },
    'warning: Deployment stopped at step 6 of 6 / The previous test deployment (v1) is still live, but didn’t answer while the new version had its place. Retry from step 3 to go on.',
  ],
  [
    'the first failure',
    { deployments: [failed] },
    `warning: Deployment stopped at step 6 of 6 / ${HOSTNAME} may have shown v2 for a moment, and has no live deployment yet. Retry from step 6 to go on.`,
  ],
  [
    'a failure whose way back failed',
    { deployments: [failed, old], events: logged(undone('no route.')) },
    'danger: Deployment stopped at step 6 of 6 / shop couldn’t be pointed back to the previous version: no route. Retry from step 6 to go on.',
  ],
  // Since then, somebody has mended it.
  [
    'the same, while the old version answers',
    { live: { version: 'v1' }, deployments: [failed, old], events: logged(undone('no route.')) },
    `warning: Deployment stopped at step 6 of 6 / ${HOSTNAME} may have shown v2 for a moment. The previous test deployment (v1) is live again. Retry from step 6 to go on.`,
  ],
  [
    'a failure after which nothing answers',
    { live: { version: null }, deployments: [failed, old], events: logged(undone('gone', 'container')) },
    `danger: Deployment stopped at step 6 of 6 / Nothing answers at ${HOSTNAME}. shop couldn’t be started again: gone. Retry from step 3 to go on.`,
  ],
  [
    'a failure that visitors see',
    { live: { version: 'v2' }, deployments: [failed, old] },
    `danger: Deployment stopped at step 6 of 6 / ${HOSTNAME} shows the version that failed. Retry from step 6 to go on.`,
  ],
  [
    'a cancel',
    { deployments: [failed, old], events: logged(canceled) },
    `warning: Deployment canceled at step 6 of 6 / ${HOSTNAME} may have shown v2 for a moment. The previous test deployment (v1) is live again. Retry from step 6 to go on.`,
  ],
  [
    'an interruption',
    { deployments: [cut, old] },
    'warning: Deployment interrupted at step 4 of 6 / The app quit while it ran. Resume picks it up there; v1 stays live meanwhile.',
  ],
  [
    'one after the address was moved',
    { deployments: [deployment({ at: 'smoke_test', status: 'running', imageTag: 'v2' }), old] },
    'warning: Deployment interrupted at step 6 of 6 / The app quit while it ran. Resume picks it up there; visitors already see v2.',
  ],
  [
    'one that has taken the old version away',
    { live: { version: null }, deployments: [cut, old] },
    `danger: Deployment interrupted at step 4 of 6 / The app quit while it ran. Resume picks it up there; nothing answers at ${HOSTNAME} meanwhile.`,
  ],
  [
    'one that has stopped the old version, where the host can’t be asked',
    {
      deployments: [deployment({ id: 'new', at: 'start_container', status: 'running' }), old],
      events: logged({
        type: 'plan',
        plan: planFor(cut, { changes: [{ kind: 'container', name: 'shop-v1' }] }),
      }),
    },
    'danger: Deployment interrupted at step 3 of 6 / The app quit while it ran. Resume picks it up there; v1 was stopped for it, and may not answer meanwhile.',
  ],
  [
    'one whose member may only look by now',
    { deployments: [cut, old], runs: [testRun({ status: 'running' })] },
    'warning: Deployment interrupted at step 4 of 6 / Nobody works on it any more. Resume picks it up there; v1 stays live meanwhile.',
  ],
  [
    'a cut behind the end of its workflow',
    byWorkflow({ at: 'smoke_test', status: 'running' }),
    'warning: Deployment interrupted at step 4 of 4 / The app quit while it ran. Resume picks it up there; whatever the workflow has deployed by then stays.',
  ],
  [
    'a cancel while a workflow deploys',
    byWorkflow({ at: 'github_actions_run' }),
    `warning: Deployment stopped at step 2 of 4 / What the workflow has deployed by then stays: see what ${HOSTNAME} shows. Retry from step 2 to go on.`,
  ],
  [
    'a failure before any workflow ran',
    byWorkflow({ at: 'github_actions_run' }, null),
    'warning: Deployment stopped at step 2 of 4 / Nothing was exposed. The previous test deployment (v1) is still live. Retry from step 2 to go on.',
  ],
  [
    'a workflow that says it has deployed',
    byWorkflow(),
    'success: v2 is live / Passed its smoke test on Jan 1. That it is v2 is the word of deploy.yml: it can’t be seen from here. Approve it to unlock the next stage.',
  ],
  [
    'a version whose name leads past it',
    { deployments: [old], events: logged({ type: 'plan', plan: planFor(old, { elsewhere: '192.0.2.7' }) }) },
    `warning: v1 is out, but its name leads elsewhere / ${HOSTNAME} leads to 192.0.2.7, where another server may answer: see its DNS record.`,
  ],
  [
    'a version whose host is away',
    { deployments: [old], isUnseen: true },
    `warning: ${HOSTNAME} can’t be seen from here / v1 has passed, but its host can’t be asked now: whether visitors still see it isn’t known.`,
  ],
  [
    'a version',
    { deployments: [old] },
    'success: v1 is live / Passed its smoke test on Jan 1. Approve it to unlock the next stage.',
  ],
  [
    'a version in the last stage',
    { deployments: [old], project: { ...memory().project, stages: [memory().stage] } },
    'success: v1 is live / Passed its smoke test on Jan 1. Approve it to complete the pipeline.',
  ],
  [
    'a version that is gone',
    { live: { version: null }, deployments: [old] },
    `danger: Nothing answers at ${HOSTNAME} / v1 has passed, but it doesn’t run any more. Deploy again, or roll back.`,
  ],
  [
    'a version in whose place another one answers',
    { live: { version: 'v0' }, deployments: [old, deployment({ imageTag: 'v0' })] },
    `warning: ${HOSTNAME} shows another version / v1 has passed, but visitors see v0. Deploy again to bring it back.`,
  ],
  [
    'a preview',
    {
      deployments: [
        { ...old, source: { kind: 'phase', stageNumber: 6, phaseId: '', phaseNumber: 2, phaseName: 'Cart' } },
      ],
    },
    'success: Phase 2 · Cart is live (v1) / Passed its smoke test on Jan 1.',
  ],
])('the outcome of %s', (_, given, told) => {
  const { outcome } = view(memory(given))
  expect(
    outcome &&
      `${outcome.tone}: ${outcome.title} / ${[outcome.body, outcome.onward].filter(Boolean).join(' ')}`,
  ).toBe(told)
})

const tool = (toolId: string, status: IntegrationRecord['status']) =>
  ({ toolId, status }) as IntegrationRecord
const blamed = (unreachable: boolean): Stage08Event => ({
  type: 'step',
  deploymentId: 'new',
  key: 'push',
  status: 'failed',
  detail: null,
  failure: { toolId: 'docker', unreachable, code: null, status: null },
})
const away = deployment({
  id: 'new',
  at: 'push',
  error: 'ssh: connect ECONNREFUSED 10.0.0.5:22: no',
  likelyCauses: ['VPN?'],
})

test.each<[string, Parameters<typeof memory>[0], string | null]>([
  ['the code', { deployments: [failed] }, 'Smoke test failed: GET / answered 500. / A bug.'],
  [
    'a tool that answers',
    { deployments: [away], events: logged(blamed(false)) },
    'Transfer image to test host failed: ssh: connect ECONNREFUSED 10.0.0.5:22: no / VPN?',
  ],
  [
    'a tool that is away',
    {
      deployments: [away],
      events: logged(blamed(true)),
      since: { docker: '2026-01-03T10:00:00Z' },
      integrations: [
        tool('docker', 'unreachable'),
        tool('cloudflare', 'connected'),
        tool('playwright', 'connected'),
      ],
    },
    'Docker is unreachable (ECONNREFUSED 10.0.0.5:22) / The same integration has been failing since HH:MM on Jan 3. Cloudflare and Playwright are healthy.',
  ],
  [
    'a tool that is back',
    { deployments: [away], events: logged(blamed(true)), integrations: [tool('docker', 'connected')] },
    'Step 2 stopped: Docker was unreachable (ECONNREFUSED 10.0.0.5:22) / Docker answers again. Retry from the failed step to go on.',
  ],
  [
    'a cancel',
    { deployments: [failed, old], events: logged(canceled) },
    'Deployment canceled at step 6 / Nothing changed on the proxy; the previous deployment stays routed.',
  ],
  [
    'a cancel that left nothing',
    { live: { version: null }, deployments: [failed, old], events: logged(canceled) },
    `Deployment canceled at step 6 / Nothing answers at ${HOSTNAME} now.`,
  ],
  [
    'a tool that is held',
    { integrations: [tool('slack', 'unreachable'), tool('cloudflare', 'token_expiring')] },
    'Cloudflare’s token is expiring: stage 08 can’t start / Renew it in Integrations, then deploy.',
  ],
  ['nothing when it is live', { deployments: [old], integrations: [tool('docker', 'unreachable')] }, null],
])('the problem is %s', (_, given, told) => {
  const { problem } = view(memory(given))
  const text = problem && `${problem.title} / ${problem.body}`
  expect(text?.replace(/\d\d:\d\d on/, 'HH:MM on') ?? null).toBe(told)
})

test('the environment shows what visitors see, and not what has failed', () => {
  const environment: EnvironmentRecord = {
    url: 'https://shop',
    host: 'testhost',
    container: 'shop-v1',
    proxy: '10.0.0.5:20001',
    dns: 'A shop',
    health: 'healthy',
    liveVersion: 'v1',
    lastDeployedAt: null,
  }
  const events = logged(
    { type: 'plan', plan: planFor(failed, { host: 'otherhost' }) },
    {
      type: 'step',
      deploymentId: 'new',
      key: 'start_container',
      status: 'succeeded',
      detail: 'up',
      fact: { kind: 'container', value: 'shop-v2', tone: 'success' },
    },
  )
  const shown = (deployments: Stage08Memory['deployments'], more: Partial<Stage08Memory> = {}) =>
    view(memory({ environment, events, deployments, ...more })).environment
  expect(shown([failed, old])).toMatchObject({
    live: { version: 'v1' },
    pending: { version: 'v2', state: 'not routed' },
    host: 'testhost',
    container: 'shop-v1',
    proxy: { value: '10.0.0.5:20001' },
  })
  const passed = deployment({ id: 'new', imageTag: 'v2' })
  const now = { live: { version: 'v2' }, pending: null, host: 'otherhost', container: 'shop-v2' }
  expect(shown([passed, old])).toMatchObject({ ...now, url: `https://${HOSTNAME}` })
  expect(shown([failed, old], { live: { version: null } })).toMatchObject({ live: null })
})

test('the steps say what they will do, what they do and what they have done', () => {
  const lines = Array.from({ length: 20 }, (_, at) => ({ t: '', level: 'info' as const, text: `${at}` }))
  const events = logged({
    type: 'step',
    deploymentId: 'new',
    key: 'build_image',
    status: 'succeeded',
    detail: 'acme/shop:v2 · 3 s',
    fact: null,
  })
  const record = memory({ events, deployments: [cut], lines: new Map([['configure_proxy', lines]]) })
  const { steps, counts } = view(record)
  expect(steps.map(({ status, detail, lines }) => `${status} ${detail} ${lines.length}`)).toEqual([
    'succeeded acme/shop:v2 · 3 s 0',
    'succeeded null 0',
    'succeeded null 0',
    `running ${HOSTNAME} → 10.0.0.5 10`,
    `pending ${HOSTNAME} → the proxy (Cloudflare isn’t connected) 0`,
    'pending GET / expect 200 0',
  ])
  expect(counts).toEqual({ done: 3, failed: 0, skipped: 0, running: 1, pending: 2 })

  const facts = { ...memory().facts, cloudflare: true }
  const planned = (tools: string[]) => view(memory({ tools, facts })).steps.map(({ detail }) => detail)
  expect(planned([])).toEqual([
    'acme/shop:latest · linux/amd64',
    'Built on ana@10.0.0.5: nothing to send',
    'ana@10.0.0.5 · port auto → 3000',
    `${HOSTNAME} → 10.0.0.5`,
    'CNAME shop → the proxy',
    'GET / expect 200',
  ])
  expect(planned(['vercel'])).toEqual([
    'Vercel · shop · 0 preview variables',
    'Upload the commit’s files · build a preview deployment',
    `${HOSTNAME} → cname.vercel-dns.com (Cloudflare isn’t on this stage)`,
    `${HOSTNAME} → this deployment`,
    'GET / expect 200',
  ])
  expect(planned(['github_actions', 'cloudflare'])).toEqual([
    'the deploy workflow',
    'Run the deploy workflow on this commit',
    'CNAME shop → the workflow’s URL',
    'GET / expect 200',
  ])
})

test('a tool that deployments can use isn’t called missing', () => {
  const statuses = (tools: string[], more: object) => {
    const record = memory({ tools })
    return view({ ...record, host: null, ...more }).tools.map(({ status }) => status)
  }
  const { facts } = memory()
  const vercel = { authorized: true, teams: null, error: null, suggestedProject: 'shop' }
  const hosted = ['vercel', 'cloudflare', 'playwright']
  expect(statuses(hosted, {})).toEqual(Array(3).fill('disconnected'))
  const granted = { ...facts, vercel, cloudflare: true, playwright: true }
  expect(statuses(hosted, { facts: granted })).toEqual(Array(3).fill('connected'))

  const host = { host: 'docker.example.com', user: 'deploy', port: 22, key: null }
  const proxyManager = { url: 'https://proxy.example.com', host: 'proxy.example.com' }
  expect(statuses([], {})).toEqual(Array(4).fill('disconnected'))
  expect(statuses([], { host, facts: { ...granted, proxyManager } })).toEqual(Array(4).fill('connected'))
})

test('the history names what is live, what came before, and the newest preview of each phase', () => {
  const preview = (number: number, more: Parameters<typeof deployment>[0] = {}) =>
    deployment({
      source: { kind: 'phase', stageNumber: 6, phaseId: '', phaseNumber: number, phaseName: 'Cart' },
      ...more,
    })
  const first = preview(1, { imageTag: 'p1' })
  const again = preview(1, { imageTag: 'p1b' })
  const second = preview(2, { at: 'push', imageTag: 'p2' })
  const back = deployment({ rollbackTargetDeploymentId: again.id, imageTag: 'p1b' })
  const phaseRequest = { id: 'ph', number: 3, name: 'Pay', sha: 'abcdef0123' }
  const { recent, phaseDeploys, rollbackTarget } = view(
    memory({ deployments: [back, second, again, first], phaseRequest }),
  )
  expect(recent.map(({ version, state, rollbackOf }) => [version, state, rollbackOf])).toEqual([
    ['p1b', 'live', 'p1b'],
    ['p2', 'failed', null],
    ['p1b', 'replaced', null],
    ['p1', 'replaced', null],
  ])
  expect(phaseDeploys).toMatchObject([
    { phase: 1, version: 'p1b', state: 'replaced', url: null },
    { phase: 2, version: 'p2', state: 'failed' },
    { phase: 3, version: 'abcdef0', state: 'waiting', deploymentId: '' },
  ])
  expect(rollbackTarget).toMatchObject({ version: 'p1' })
})

test('a run that ended before there was a deployment says why', () => {
  const error = { code: null, message: 'No space left.' }
  const runs = [testRun({ number: 4, status: 'failed', error })]
  const { runFailure, error: shown } = view(memory({ runs }))
  expect([runFailure, shown]).toEqual([
    { run: 4, message: 'No space left.' },
    'Run #4 failed: No space left.',
  ])
  const linked = deployment({ id: 'new', at: 'push', runIds: ['run_1'] })
  expect(view(memory({ runs, deployments: [linked] })).runFailure).toBeNull()
})

test('a diagnosis belongs to one failure, and a colleague’s newer one counts', () => {
  const step = failed.steps.at(-1)!
  const diagnosis = (more: Partial<Diagnosis>) =>
    ({
      deploymentId: 'new',
      step: 'smoke_test',
      failedAt: step.finishedAt,
      status: 'done',
      startedAt: '1',
      ...more,
    }) as Diagnosis
  const shown = (own: Diagnosis | null, others: Diagnosis[] = []) =>
    view(
      memory({
        deployments: [failed],
        diagnosis: own,
        events: logged(
          ...others.map(each => ({ type: 'diagnosis' as const, deploymentId: 'new', diagnosis: each })),
        ),
      }),
    ).diagnosis
  const theirs = diagnosis({ startedAt: '2' })
  expect(shown(diagnosis({}), [theirs])).toEqual(theirs)
  expect(shown(diagnosis({ status: 'running', failedAt: 'now' }), [theirs])?.status).toBe('running')
  expect(shown(diagnosis({ failedAt: 'earlier' }))).toBeNull()
})
