import { expect, test } from 'vitest'
import { DEFAULT_TESTING_POLICY } from '../../core/bridge/testing-policy'
import type { Run, RunCheck, Stage } from '../../session/records'
import { line, parseLine } from '../common/log'
import { approves } from './approves'
import type { CheckState } from './definition'
import { fold } from './fold'
import { CODE_CHANGED } from './gate'
import type { Stage07Memory } from './memory'
import type { CheckKey, FindingRecord, FixState, LoggedEvent, OutputLine } from './records'
import { newRow } from './rows'
import { queueMissingChecks } from './run/queue'
import { ALL_DEFS } from './suite'
import { view } from './view'

const stage = (number: number, kind: string, status: Stage['status'] = 'not_started') =>
  ({ number, kind, status, gate: { approvedAt: null } }) as Stage

const run = (status: Run['status'], more: Partial<Run> = {}) =>
  ({ id: 'r1', number: 1, status, error: null, ...more }) as Run

const OPEN = { resolution: 'open' } as const
const DISMISSED = { resolution: 'dismissed', resolutionReason: 'Known' } as const

const finding = (more: Partial<FindingRecord> = {}): FindingRecord => ({
  id: 'f1',
  severity: 'medium',
  title: 'Unused',
  file: null,
  line: null,
  rule: 'no-unused',
  snippet: null,
  fixHint: null,
  resolutionReason: null,
  resolvedBy: null,
  resolvedAt: null,
  autoDismissed: false,
  superseded: false,
  ...OPEN,
  ...more,
})

type Row = Partial<CheckState> & { status: RunCheck['status'] }

/** The checks have run on the code "c1". */
function memory(rows: Partial<Record<CheckKey, Row>> = {}, more: Partial<Stage07Memory> = {}): Stage07Memory {
  const checks = ALL_DEFS.filter(({ key }) => rows[key]).map(def => ({
    ...newRow(def, { repo: null, agentName: 'Claude Code' }),
    id: def.key,
    code: 'c1',
    ...rows[def.key],
  }))
  return {
    project: { id: 'p', name: 'Shop', facts: {} },
    stage: stage(7, 'testing'),
    working: null,
    upstream: stage(6, 'implementation', 'done'),
    runs: [run('needs_review')],
    checks,
    events: [],
    usersFiles: [],
    fixes: new Map(),
    queue: [],
    defs: [],
    agentName: 'Claude Code',
    code: 'c1',
    featuresDoc: 'PRODUCT.md',
    policy: DEFAULT_TESTING_POLICY,
    live: null,
    buildResult: null,
    github: null,
    commit: null,
    ...more,
  } as unknown as Stage07Memory
}

const passed: Row = { status: 'passed' }
const canceled: Row = { status: 'failed', canceled: true, summary: 'Canceled' }
const fix = (status: FixState['status']): Stage07Memory['fixes'] =>
  new Map([['f1', { status, taskId: null, commit: null, reason: null, costUsd: 0.5 }]])

const FIRST = 'Run the checks first.'

test.each<[string, Stage07Memory, string, string[]]>([
  ['no run', memory({}, { runs: [] }), 'not_started', [FIRST]],
  [
    'a canceled run',
    memory({ lint: passed, unit: canceled }, { runs: [run('canceled')] }),
    'not_started',
    [FIRST],
  ],
  ['a queued run', memory({}, { runs: [run('queued')] }), 'not_started', [FIRST]],
  ['failed before the first check', memory({}, { runs: [run('failed')] }), 'not_started', [FIRST]],
  ['a stage before', memory({ lint: passed }, { upstream: stage(6, 'implementation') }), 'locked', []],
  ['an approval', memory({ lint: passed }, { stage: stage(7, 'testing', 'done') }), 'approved', []],
  ['nobody at work', memory({ lint: passed }, { runs: [run('running')] }), 'interrupted', []],
  [
    'a quit',
    memory({ lint: passed }, { runs: [run('failed', { error: { code: 'interrupted', message: 'Quit' } })] }),
    'interrupted',
    [],
  ],
  [
    'a check that waits',
    memory({ lint: { status: 'queued' } }),
    'interrupted',
    ['Checks are still running.'],
  ],
  ['all passed', memory({ lint: passed, unit: passed }), 'ready', []],
  [
    'a decision about all that was found',
    memory({ lint: { status: 'failed', findings: [finding(DISMISSED)] } }),
    'ready',
    [],
  ],
  [
    'one open finding',
    memory({ lint: { status: 'needs_review', findings: [finding()] } }),
    'review',
    ['1 open finding must be dismissed or fixed.'],
  ],
  [
    'checks without a result',
    memory({ lint: { status: 'failed' }, playwright: canceled }),
    'review',
    ['Lint, Playwright didn’t finish: run them again.'],
  ],
  [
    'an attempt that was stopped, after one whose findings are settled',
    memory({ lint: { ...canceled, findings: [finding(DISMISSED)] } }),
    'review',
    ['Lint didn’t finish: run it again.'],
  ],
  [
    'a fix that waits',
    memory({ lint: passed }, { fixes: fix('queued') }),
    'review',
    ['Claude Code is still fixing findings.'],
  ],
  ['other code', memory({ lint: passed, unit: passed }, { code: 'c2' }), 'review', [CODE_CHANGED]],
  [
    'one result of other code',
    memory({ lint: passed, unit: { ...passed, code: 'c0' } }),
    'review',
    [CODE_CHANGED],
  ],
  ['no telling what code it was', memory({ lint: { ...passed, code: null } }), 'review', [CODE_CHANGED]],
  ['a review of other code', memory({ lint: passed, llm_review: { ...passed, code: 'c0' } }), 'ready', []],
])('the gate after %s', (_, record, phase, reasons) => {
  expect(view(record)).toMatchObject({ phase, gateReasons: reasons })
  expect(approves(record) === null).toBe(phase !== 'ready')
})

test('checks count as what is left to do about them', () => {
  const found = [finding(DISMISSED), finding({ ...DISMISSED, id: 'f2' })]
  const shown = (working: Stage07Memory['working']) =>
    view(
      memory(
        {
          lint: { status: 'needs_review', findings: found, sub: '2 findings' },
          typecheck: { status: 'failed', findings: [finding()], costUsd: 0.004 },
          unit: canceled,
          build: { status: 'running', sub: 'building the image' },
          sonarqube: { status: 'queued' },
          playwright: { status: 'passed', sub: '0 findings' },
        },
        { fixes: fix('done'), working },
      ),
    )
  const atWork = shown({ since: '', activity: '', check: 'build', fix: null })
  expect(atWork.counts).toEqual({ passed: 2, needsReview: 0, running: 1, queued: 1, failed: 1 })
  expect(atWork.checks.map(({ sub }) => sub)).toEqual([
    '2 findings resolved',
    '1 finding',
    'Canceled',
    'building the image',
    expect.any(String),
    atWork.checks[5]!.tool,
  ])
  expect(atWork).toMatchObject({ openFindings: 1, costUsd: 0.5 })
  // Cut off: nothing runs any more.
  expect(shown(null).counts).toMatchObject({ running: 0, queued: 2 })
})

test('findings are shown in the order of their urgency, each with its page', () => {
  const found = [
    finding({ id: 'settled', severity: 'critical', ...DISMISSED }),
    finding({ id: 'rest', rule: 'plovin.more', severity: 'high' }),
    finding({ id: 'b9', file: 'b.ts', line: 9 }),
    finding({ id: 'b2', file: 'b.ts', line: 2 }),
    finding({ id: 'a', file: 'my app/ä#1.ts' }),
    finding({ id: 'high', severity: 'high', rule: 'plovin.setup.docker' }),
  ]
  const more = { github: 'acme/shop', commit: { sha: 'abc', branch: 'b' } }
  const { findings } = view(memory({ lint: { status: 'failed', findings: found } }, more)).checks[0]!
  expect(findings.map(({ id, fixable, url }) => [id, fixable, url])).toEqual([
    ['high', false, null],
    ['b2', true, 'https://github.com/acme/shop/blob/abc/b.ts#L2'],
    ['b9', true, 'https://github.com/acme/shop/blob/abc/b.ts#L9'],
    ['a', true, 'https://github.com/acme/shop/blob/abc/my%20app/%C3%A4%231.ts'],
    ['rest', false, null],
    ['settled', true, null],
  ])
})

test('a run that goes on has every check run that came to no result', () => {
  const open: Row = { status: 'failed', findings: [finding()] }
  const record = memory({ lint: passed, typecheck: open, unit: { status: 'failed' }, build: canceled })
  queueMissingChecks(record)
  expect(record.queue).toEqual(['unit', 'build'].map(key => ({ kind: 'check', key })))
})

test.each([
  ['has looked and still finds it', { blind: [] }, 'Lint still finds it.', null],
  ['couldn’t look', { blind: ['f2'] }, null, null],
  ['misses the test', { lost: ['f1'] }, 'The test no longer runs.', expect.stringContaining('dismiss this')],
])('a fix is held to be one until its check %s', (_, more, reason, fixHint) => {
  const record = memory({ lint: { status: 'failed', findings: [finding()] } }, { fixes: fix('done') })
  const { text } = line.event({ type: 'check', key: 'lint', attempt: 2, code: 'c1', costUsd: 0, ...more })
  fold(record, parseLine(text, '', { run: 1 })!)
  expect(view(record).checks[0]!.findings[0]).toMatchObject({ fixHint, fix: { status: 'done', reason } })
})

test('a terminal that goes on for long is shown by its end', () => {
  const lines = Array.from({ length: 2000 }, (_, at): OutputLine => ({ t: '', level: 'info', text: `${at}` }))
  const { live } = view(memory({}, { live: { key: 'setup', title: '', lines } }))
  expect(live?.lines).toHaveLength(400)
  expect(live?.lines.at(-1)?.text).toBe('1999')
})

test('the time that a run waits between two rounds isn’t its own', () => {
  const events = [
    ['round', '01T09:00'],
    ['check', '01T09:10'],
    ['artifact', '01T09:12'],
    ['dismissed', '01T18:00'],
    ['artifact', '01T18:01'],
    ['round', '02T09:00'],
    ['fix-start', '02T09:05'],
    ['round', '03T12:00'],
    ['check-start', '03T12:01'],
  ].map(([type, at]) => ({ type, ts: `2026-03-${at}:00.000Z` }) as LoggedEvent)
  expect(view(memory({}, { events })).workedSince).toBe('2026-03-03T11:43:00.000Z')
  expect(view(memory()).workedSince).toBeNull()
})

test('a check that has never run counts as passed to nobody, though people have dismissed that', () => {
  const lacks = finding({ ...DISMISSED, rule: 'plovin.setup.semgrep' })
  const record = memory({ lint: passed, semgrep: { status: 'failed', findings: [lacks] } })
  expect(view(record).counts).toEqual({ passed: 1, needsReview: 0, running: 0, queued: 0, failed: 0 })

  // The finding is of an attempt that couldn't look at the code, whatever its rule says.
  const broken = finding({ ...DISMISSED, rule: 'eslint' })
  const passedAfter = (provisional: string[]) =>
    view(memory({ lint: { status: 'failed', findings: [broken], provisional } })).counts.passed
  expect([passedAfter([broken.id]), passedAfter([])]).toEqual([0, 1])
})
