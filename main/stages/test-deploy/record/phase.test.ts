/*
 * Checks the decisions that are drawn from a stage's record: its phase, the reasons that keep its
 * gate closed, what its setup lacks, where a retry begins, and which versions are live or can be
 * gone back to. Most tests are tables whose rows name only the fields that differ from the record
 * that memory() builds. The retry tables also log a plan with the marks of the unchanged test
 * setup, so that a change to the setup shows up as a difference from what was planned. Lists of
 * deployments run from the newest to the oldest.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DeploySetup } from '../../../../common/deploy-setup'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import type { Deployment } from '../../../deploy/records'
import { testSetup } from '../../../deploy/steps/for-tests'
import type { Undone } from '../../../deploy/way-back/records'
import { deployment, logged, memory, planFor, testRun } from '../for-tests'
import type { Stage08Memory } from '../memory'
import type { DeployFacts, Stage08Event } from '../records'
import { NO_FACTS } from './facts'
import { setupMarks } from './marks'
import { gateReasons, phaseOf, retryFrom, setupMissing } from './phase'
import { liveDeployment, rollbackTarget, versionOf } from './versions'

// Another computer is known by its id.
const userData = mkdtempSync(join(tmpdir(), 'standing '))
beforeAll(() => setShell(fakeShell(userData)))
afterAll(() => rmSync(userData, { recursive: true }))

/**
 * A source of the kind "phase" is what makes a deployment a preview. The rows below spread this
 * over a deployment that has passed.
 */
const PREVIEW: Partial<Deployment> = {
  source: { kind: 'phase', stageNumber: 6, phaseId: 'ph', phaseNumber: 2, phaseName: 'Cart' },
}
/**
 * Work on this computer. Together with the run of another device below, it separates "running"
 * from its look-alikes: without either, a step left at "running" counts as interrupted, and a
 * pending one as waiting or, when nothing is set up, as setup.
 */
const working = { since: '', activity: 'Building…', step: null }
const elsewhere = [testRun({ status: 'running', drive: { device: 'other' } as never })]
const noSetup = { setup: null, host: null }
/**
 * In these rows the gate names one reason at most. While a deployment is under way, this one
 * stands in place of NEEDED, even though nothing has passed yet.
 */
const WAITS = 'Wait for the deployment to finish.'
const NEEDED = 'A successful test deployment is required.'
const EARLY = 'Approve stage 07 · Testing first: previews of merged phases don’t approve this stage.'

// Each row gives the record's fields, the phase and the gate's reasons; an empty list means that
// the stage can be approved. A deployment with only "at" has failed at that step, and one without
// it has passed. Phase and gate are decided separately: a preview is live while testing goes on,
// yet the gate stays closed, and a failure after the approved version changes the phase to failed
// without giving a reason.
test.each<[string, Parameters<typeof memory>[0], string, string[]]>([
  ['testing goes on', { testing: 'running' }, 'locked', [EARLY]],
  ['a phase waits for its preview', { testing: 'running', phaseRequest: {} as never }, 'idle', [EARLY]],
  ['a preview is live', { testing: 'running', deployments: [deployment(PREVIEW)] }, 'live', [EARLY]],
  [
    'an earlier iteration was deployed',
    { testing: 'running', deployments: [deployment()] },
    'locked',
    [EARLY],
  ],
  ['nothing is set up', noSetup, 'setup', [NEEDED]],
  ['nothing is deployed', {}, 'idle', [NEEDED]],
  [
    'it is being deployed',
    { working, deployments: [deployment({ at: 'push', status: 'running' })] },
    'running',
    [WAITS],
  ],
  [
    'a colleague deploys',
    { runs: elsewhere, deployments: [deployment({ at: 'build_image', status: 'pending' })] },
    'running',
    [WAITS],
  ],
  ['one waits', { deployments: [deployment({ at: 'build_image', status: 'pending' })] }, 'waiting', [NEEDED]],
  [
    'one waits for a setup',
    { ...noSetup, deployments: [deployment({ at: 'build_image', status: 'pending' })] },
    'setup',
    [NEEDED],
  ],
  [
    'it was cut off',
    { deployments: [deployment({ at: 'push', status: 'running' })] },
    'interrupted',
    [NEEDED],
  ],
  [
    'it has failed',
    { status: 'failed', deployments: [deployment({ at: 'push' }), deployment()] },
    'failed',
    [NEEDED],
  ],
  ['it is live', { deployments: [deployment()] }, 'live', []],
  // Who approves needs no login to the host.
  ['it is live from another computer', { ...noSetup, deployments: [deployment()] }, 'live', []],
  [
    'a preview is live after testing',
    { deployments: [deployment(PREVIEW)] },
    'live',
    ['The live deployment is a preview of a merged phase: deploy the tested code first.'],
  ],
  [
    'the run didn’t end in review',
    { status: 'not_started', deployments: [deployment()] },
    'live',
    ['Stage 08 isn’t in review (it’s not started): deploy again so the run ends in review.'],
  ],
  ['it is approved', { status: 'done', deployments: [deployment()] }, 'approved', []],
  [
    'a version after the approved one has failed',
    { status: 'done', deployments: [deployment({ at: 'smoke_test' }), deployment()] },
    'failed',
    [],
  ],
  [
    'its container was stopped',
    { deployments: [deployment()], live: { version: null } },
    'live',
    ['Nothing answers at shop.test.example.com: deploy again, or roll back.'],
  ],
])('when %s', (_, given, phase, reasons) => {
  expect(phaseOf(memory(given))).toBe(phase)
  expect(gateReasons(memory(given))).toEqual(reasons)
})

/**
 * Lays a row's facts over NO_FACTS, so that a row names only what it is about. The result has the
 * shape that memory() takes and can be spread into it.
 */
const facts = (more: Partial<DeployFacts>) => ({ facts: { ...NO_FACTS, ...more } })
/**
 * Only the number of teams matters here, so empty objects will do: with one team there is nothing
 * to pick, with two somebody has to choose.
 */
const vercel = (teams: number) =>
  facts({ vercel: { authorized: true, teams: Array(teams).fill({}), error: null, suggestedProject: 'shop' } })

// Null means that nothing is missing. The rows also fix which message wins: a problem with reading
// the setup is told instead of the general request to set it up, and a missing integration comes
// before the missing setup. With Vercel authorized and a single team, neither setup nor host is
// asked for.
test.each<[string | null, Parameters<typeof memory>[0]]>([
  [null, {}],
  ['Add the test host in Integrations → Docker (remote host) first.', { host: null }],
  ['Set up the test environment first.', { setup: null }],
  ['It is locked.', { setup: null, setupProblem: 'It is locked.' }],
  ['Connect GitHub Actions in Integrations first.', { tools: ['github_actions'], ...noSetup }],
  ['Authorize Vercel in Integrations → Vercel first.', { tools: ['vercel'], ...noSetup }],
  [null, { tools: ['vercel'], ...noSetup, ...vercel(1) }],
  [
    'Pick the Vercel team this project deploys to in the environment setup.',
    { tools: ['vercel'], ...noSetup, ...vercel(2) },
  ],
])('what is missing: %s', (missing, given) =>
  expect(setupMissing(memory(given))?.message ?? null).toBe(missing),
)

// ── Going on after a failure ─────────────────────────────────────────────────────────────────────────────────────

const undone = (kind: Undone['kind'], error: string | null = null): Stage08Event => ({
  type: 'undone',
  deploymentId: 'd',
  undone: [{ kind, name: '', to: null, error }],
})
/**
 * A step that has passed again after something was undone. The id "d" is the one that the retry
 * tests give to their failed deployment, so the event belongs to it.
 */
const step = (key: 'configure_proxy' | 'smoke_test'): Stage08Event => ({
  type: 'step',
  deploymentId: 'd',
  key,
  status: 'succeeded',
  detail: '',
  fact: null,
})

// A row holds the deployment, what was changed in the setup since the plan, the events after the
// plan, and the step to begin with. The earliest step that is needed wins: after a failure at
// smoke_test, another Dockerfile leads back to build_image, but after one at configure_proxy,
// other smoke paths change nothing, since their step comes later anyway. An address that was put
// back must be configured again, unless putting it back failed or a later event shows that it was
// configured since.
test.each<
  [
    string,
    Partial<Deployment> & { at?: Deployment['steps'][number]['key'] },
    Partial<DeploySetup>,
    Stage08Event[],
    string | null,
  ]
>([
  ['the step that failed', { at: 'create_dns' }, {}, [], 'create_dns'],
  ['nothing when it has passed', {}, {}, [], null],
  ['nothing on another way', { at: 'vercel_deploy', route: 'vercel' }, {}, [], null],
  ['the address, which was put back', { at: 'smoke_test' }, {}, [undone('proxy')], 'configure_proxy'],
  [
    'the step that failed, when the address couldn’t be put back',
    { at: 'smoke_test' },
    {},
    [undone('proxy', 'away')],
    'smoke_test',
  ],
  [
    'the container, which may have been stopped',
    { at: 'smoke_test' },
    {},
    [undone('container', 'away')],
    'start_container',
  ],
  [
    'the step that failed, when the address was moved again since',
    { at: 'smoke_test' },
    {},
    [undone('proxy'), step('configure_proxy')],
    'smoke_test',
  ],
  [
    'the build, for another Dockerfile',
    { at: 'smoke_test' },
    { dockerfile: 'ops/Dockerfile' },
    [],
    'build_image',
  ],
  ['the container, for another variable', { at: 'smoke_test' }, { env: { A: '1' } }, [], 'start_container'],
  [
    'the address, for another name',
    { at: 'smoke_test' },
    { hostname: 'other.example.com' },
    [],
    'configure_proxy',
  ],
  [
    'the step that failed, for what comes later',
    { at: 'configure_proxy' },
    { smokePaths: ['/a'] },
    [],
    'configure_proxy',
  ],
])('a retry begins with %s', (_, given, changes, events, from) => {
  const failed = deployment({ ...given, id: 'd' })
  // The marks are taken from the setup without the row's changes, while the record below gets the
  // changed one. Only the changed parts differ, and each of them leads to the first step that uses
  // it.
  const plan = planFor(failed, { marks: setupMarks(testSetup(), 'docker') })
  const record = memory({
    deployments: [failed],
    setup: testSetup(changes),
    events: logged({ type: 'plan', plan }, ...events),
  })
  expect(retryFrom(record)).toBe(from)
  // A step asked for by retryAt is followed unless an earlier one is needed. After a failure at
  // smoke_test, "push" goes further back and is taken; when the Dockerfile has changed,
  // build_image comes before it and stays. Rows without a step to retry are left out.
  if (from) expect(retryFrom({ ...record, retryAt: 'push' })).toBe(from === 'build_image' ? from : 'push')
})

// A hosted route has no container and builds with other fields, so a variable or a team counts as
// a part of the build and leads to the route's first step. A new hostname leads to create_dns, as
// there is no proxy step to repeat.
test.each<[string, Partial<DeploySetup>, Stage08Event[], string]>([
  ['the step that failed', {}, [], 'smoke_test'],
  ['the address, which shows the old version again', {}, [undone('alias')], 'vercel_domain'],
  // What is built has the variables of its time.
  ['the beginning, for another variable', { env: { A: '1' } }, [], 'vercel_project'],
  ['the beginning, for another team', { vercel: { team: 't', project: null } }, [], 'vercel_project'],
  ['the name, for another one', { hostname: 'other.example.com' }, [], 'create_dns'],
])('a retry on Vercel begins with %s', (_, changes, events, from) => {
  const failed = deployment({ id: 'd', at: 'smoke_test', route: 'vercel' })
  // The marks must be made for the deployment's own route. Those of the docker route digest other
  // build fields and a container, and would differ even when the setup hasn't changed.
  const plan = planFor(failed, { marks: setupMarks(testSetup(), 'vercel') })
  const record: Stage08Memory = memory({
    tools: ['vercel'],
    deployments: [failed],
    setup: testSetup(changes),
    events: logged({ type: 'plan', plan }, ...events),
  })
  expect(retryFrom(record)).toBe(from)
})

// ── Versions ─────────────────────────────────────────────────────────────────────────────────────────────────────

test('the version that answers is live, and the newest other one that has passed is gone back to', () => {
  // The tag includes an image name, but the version expected below is only 1111111, the part after
  // the colon.
  const one = deployment({ imageTag: 'acme/shop:1111111' })
  const two = deployment({ imageTag: '2222222' })
  const failed = deployment({ at: 'smoke_test', imageTag: '3333333' })
  // Gives the live version and the rollback's target as a pair. A null passes through, so that a
  // missing deployment can be told from one without a name.
  const versions = (live: Stage08Memory['live'], deployments = [failed, two, one]) => {
    const record = memory({ live, deployments })
    return [liveDeployment(record), rollbackTarget(record)].map(each => each && versionOf(record, each))
  }
  // Nobody could ask.
  expect(versions(null)).toEqual(['2222222', '1111111'])
  // The target may be newer than what is live: 1111111 answers, so the newest other version that
  // has passed is 2222222.
  expect(versions({ version: '1111111' })).toEqual(['1111111', '2222222'])
  // What has failed couldn't be taken back.
  expect(versions({ version: '3333333' })).toEqual(['3333333', '2222222'])
  // Nothing answers, so no version has to be left out of the choice, and the newest one that has
  // passed becomes the target itself.
  expect(versions({ version: null })).toEqual([null, '2222222'])
  // The only deployment counts as live when the host couldn't be asked, which leaves nothing to go
  // back to.
  expect(versions(null, [one])).toEqual(['1111111', null])

  // Without an image tag, the version kept in the index comes first, here v9. Otherwise the first
  // seven characters of the commit are used, so abcdef0123 becomes abcdef0, and without a commit a
  // dash is shown.
  const unnamed = deployment({ imageTag: null, commit: 'abcdef0123' })
  expect(versionOf({ index: {} }, unnamed)).toBe('abcdef0')
  expect(versionOf({ index: { [unnamed.id]: { version: 'v9' } } }, unnamed)).toBe('v9')
  expect(versionOf({ index: {} }, { ...unnamed, commit: null })).toBe('—')
})
