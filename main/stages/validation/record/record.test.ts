/*
 * Checks how the record of a validation comes about and what the stage concludes from it. One
 * helper builds a record with at most one run, another feeds events to it through the log's own
 * path. The first tests set fields directly and ask for the phase and the reasons against an
 * approval; the last one builds the record from events and then lays the service's answer over it.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import type { Run, Stage } from '../../../session/records'
import { planOf } from '../for-tests'
import type { Stage09Memory } from '../memory'
import type { Stage09Event, ValidationTarget } from '../records'
import { emptyRunFields, fold } from './fold'
import { gateReasons, mayRunAgain, phaseOf } from './phase'
import { applyServed } from './served'
import { NO_TARGET } from './target'

const userData = mkdtempSync(join(tmpdir(), 'validation-'))
// The gate looks up the project's waivers in the data folder. This one is empty, so no waiver can
// change a phase.
setShell(fakeShell(userData))
afterAll(() => rmSync(userData, { recursive: true }))

const LIVE: ValidationTarget = { url: 'http://shop', host: 'shop', version: 'v1', deploymentId: 'dep_1' }

const stage = (number: number, status: Stage['status'], more: Partial<Stage> = {}) =>
  ({ number, status, stale: false, carried: null, ...more }) as Stage

interface Given extends Partial<Omit<Stage09Memory, 'runs' | 'error'>> {
  run?: Run['status'] | null
  error?: string
}

/**
 * A run of null stands for a project without runs, while leaving it out gives one that waits for
 * review. The given fields come last, so they win over the defaults.
 */
function memory({ run = 'needs_review', error, ...more }: Given = {}): Stage09Memory {
  const runs = run && [
    { id: 'run_1', number: 1, status: run, drive: null, error: error && { code: error, message: 'Why' } },
  ]
  return {
    ...emptyRunFields(),
    runs: runs ?? [],
    stage: stage(9, 'needs_review'),
    upstream: stage(8, 'done'),
    target: LIVE,
    project: { id: 'prj_1' },
    working: null,
    sideWork: new Map(),
    requirements: [],
    ...more,
  } as unknown as Stage09Memory
}

/**
 * The run number has to be that of the newest run, here 1, because fold ignores the lines of other
 * runs.
 */
const told = (record: Stage09Memory, ...events: Stage09Event[]) => {
  for (const event of events) {
    fold(record, {
      id: '1',
      run: 1,
      seq: null,
      at: '2030-01-01T00:00:00Z',
      kind: 'event',
      body: JSON.stringify(event),
    })
  }
  return record
}

const requirement = { id: 'R-01', text: 'Pay', verified: true, evidence: ['S-01'], note: null }
const verified = { requirements: [requirement] }
const plan = planOf(['/', 'Tickets'], ['/', 'Refunds'])

// A queued run counts as begun once it has a plan. An open run that nothing works on here is
// interrupted. Without requirements there is nothing to approve, so the bare record stays in
// review. Another deployment id with the same version v1 doesn't make the results outdated, but v0
// against v1 does. An approval outweighs staleness.
test.each<[phase: string, Given]>([
  ['locked', { upstream: stage(8, 'needs_review'), run: null }],
  ['no_target', { run: null, target: NO_TARGET }],
  ['not_started', { run: null }],
  ['not_started', { run: 'canceled', ...verified }],
  ['not_started', { run: 'queued' }],
  ['not_started', { run: 'done', ...verified, stage: stage(9, 'not_started') }],
  ['interrupted', { run: 'queued', plan }],
  ['interrupted', { run: 'running' }],
  ['interrupted', { run: 'failed', error: 'interrupted' }],
  ['failed', { run: 'failed', error: 'validation_failed' }],
  ['review', {}],
  ['ready', verified],
  ['review', { ...verified, stage: stage(9, 'needs_review', { stale: true }) }],
  ['review', { ...verified, tested: { ...LIVE, version: 'v0', deploymentId: 'dep_0' } }],
  ['ready', { ...verified, tested: { ...LIVE, deploymentId: 'dep_0' } }],
  ['approved', { ...verified, stage: stage(9, 'done', { stale: true }) }],
])('the stage is %s with %o', (phase, given) => {
  expect(phaseOf(memory(given))).toBe(phase)
})

test('only an approval of something else than what is live can be followed by a new run', () => {
  const approved = { ...verified, stage: stage(9, 'done') }
  expect(mayRunAgain(memory(approved))).toBe(false)
  const tested = { ...LIVE, version: 'v0', deploymentId: 'dep_0' }
  expect(mayRunAgain(memory({ ...approved, tested }))).toBe(true)
  expect(gateReasons(memory({ ...verified, tested }))).toEqual([
    'v1 is on the test environment now, and v0 was validated: run the validation again.',
  ])
})

test('the log alone tells of a run, and the service’s records count more', () => {
  const asked = { agent: 'gemini', model: 'pro' }
  // The plan has to come before the scenario event: it creates the queued rows, and a result whose
  // key has no row is dropped. As the record starts without an address, the target event supplies
  // it.
  const record = told(
    memory({ target: NO_TARGET, costUsd: 0 }),
    { type: 'target', url: 'http://127.0.0.1:3000', version: 'v1', deploymentId: null },
    { type: 'answer', ...asked, costUsd: 0.0049 },
    { type: 'plan', plan, product: 'PRODUCT.md v3', productHash: 'x', locale: null, ...asked },
    {
      type: 'scenario',
      key: 'S-01',
      status: 'flaky',
      passedOnRetry: true,
      durationMs: 40,
      error: 'Slow',
      screenshot: 'S-01.png',
      trace: 'S-01.json',
    },
    { type: 'sign_in', ok: false, username: 'ana', error: 'No form' },
    { type: 'answer', ...asked, costUsd: 0.0012 },
    { type: 'verify', summary: 'Fine', requirements: [requirement], ...asked },
  )
  // The two answers add up to 0.0049 + 0.0012 = 0.0061, compared loosely because of floating-point
  // rounding.
  expect(record).toMatchObject({
    target: { host: '127.0.0.1:3000' },
    agent: 'gemini',
    accountError: 'No form',
    summary: 'Fine',
    costUsd: expect.closeTo(0.0061, 6),
    scenarios: [{ status: 'flaky', trace: 'S-01.json' }, { status: 'queued' }],
  })

  // The service sends null for the duration and the error here, which must not erase the 40 ms and
  // the text from the log.
  const seen = { feature: 'Shop', passedOnRetry: false, durationMs: null, error: null }
  applyServed(record, {
    scenarios: [
      { id: 'scn_1', key: 'S-01', name: 'Tickets', status: 'passed', ...seen },
      { id: 'scn_7', key: 'S-07', name: 'Older', status: 'failed', ...seen },
    ],
    requirements: [
      {
        id: 'req_1',
        requirementId: 'R-01',
        requirementText: 'Pay',
        verified: false,
        note: null,
        evidenceScenarioIds: ['scn_1', 'scn_gone'],
      },
    ],
  })
  // The served status replaces flaky. The second row wasn't served and keeps its null id, and
  // S-07, which the plan doesn't have, is added without steps.
  expect(record.scenarios).toMatchObject([
    { id: 'scn_1', status: 'passed', durationMs: 40, error: 'Slow' },
    { id: null },
    { key: 'S-07', steps: [], screenshot: '.vask/validation/screenshots/S-07.png' },
  ])
  // The service's false wins over the log's true. Its scenario ids become keys where a row is
  // known, and scn_gone stays as it is.
  expect(record.requirements).toMatchObject([{ verified: false, evidence: ['S-01', 'scn_gone'] }])
})
