/*
 * Checks the texts that leave the application: the Markdown document, the short text for sharing,
 * and the durations in both. Small factories fill in whole views, so that a test names just the
 * fields it is about, and the fixtures `RUN` and `CHECKS` are shared by most of the tests. The
 * longest test compares a complete document character by character, after taking out the line with
 * the time, and the others vary one circumstance at a time. Changing a shared fixture therefore
 * changes the expected texts in several places.
 */
import { expect, test } from 'vitest'
import { resolveTestingPolicy } from '../../../core/bridge/testing-policy'
import type { CheckView, FindingView, FixState } from '../records'
import { buildResult, withoutDate } from './build-result'
import { duration } from './results'
import { shareText } from './share-text'

/**
 * Longer than seven characters, so that the tests see it shortened to "0123456".
 */
const SHA = '0123456789abcdef'

/**
 * A check that has passed without findings, unless `more` says otherwise. `open` comes last and is
 * counted from the findings, so a test can't make a check whose number contradicts its list.
 */
const check = (name: string, more: Partial<CheckView> = {}): CheckView => {
  const findings = more.findings ?? []
  return {
    key: 'lint',
    id: 'chk_1',
    name,
    toolId: 'lint_typecheck',
    tool: 'ESLint',
    status: 'passed',
    summary: null,
    sub: '',
    progress: null,
    durationMs: null,
    startedAt: null,
    canceled: false,
    hasLooked: true,
    isOfProduct: false,
    output: null,
    config: null,
    costUsd: 0,
    ...more,
    findings,
    open: findings.filter(({ resolution }) => resolution === 'open').length,
  }
}

/**
 * Open and of high severity by default, without a place or a rule, so its line in the document is
 * just grade, title and state.
 */
const found = (title: string, more: Partial<FindingView> = {}): FindingView => ({
  id: 'fnd_1',
  check: 'lint',
  severity: 'high',
  title,
  file: null,
  line: null,
  rule: null,
  snippet: null,
  fixHint: null,
  resolution: 'open',
  resolutionReason: null,
  resolvedBy: null,
  resolvedAt: null,
  autoDismissed: false,
  superseded: false,
  fixable: true,
  fix: null,
  way: null,
  url: null,
  ...more,
})

const fix = (more: Partial<FixState>): FixState => ({
  status: 'done',
  taskId: null,
  commit: null,
  reason: null,
  costUsd: 0,
  ...more,
})

/**
 * The checks are missing here on purpose of the type: each test adds its own, and what else its
 * text needs.
 */
const RUN = {
  projectName: 'Shop',
  repository: 'acme/shop',
  stage: { number: 7, name: 'Testing' },
  run: { number: 2 },
  commit: { sha: SHA, branch: 'stage/07' },
}

/**
 * Tests pick these by index. The first needs review by its status, though its findings are all
 * dealt with, and its summary holds a bar and a line break. The second has open findings and a
 * duration of 0, which the document shows as "<1 s" and the shared text leaves out. The third has
 * passed and has a suggestion.
 */
const CHECKS = [
  check('Lint', {
    status: 'needs_review',
    summary: '1 error | 1 warning\nin 2 files',
    durationMs: 74_000,
    config: { tool: 'ESLint 10.17', version: null, command: null, cwd: '', files: [], settings: [] },
    findings: [
      found('Unused', {
        severity: 'low',
        file: 'a.js',
        line: 3,
        rule: 'no-unused-vars',
        resolution: 'dismissed',
        resolutionReason: 'Needed soon',
      }),
      found('Was debugged', { resolution: 'fixed', fix: fix({ commit: SHA }), file: 'b.js' }),
      found('Moved', { resolution: 'fixed', resolutionReason: 'Not reported by the re-run.' }),
    ],
  }),
  check('Unit tests', {
    status: 'failed',
    durationMs: 0,
    findings: [found('Pays twice', { fix: fix({ status: 'blocked' }) }), found('Loses orders')],
  }),
  check('LLM review', {
    output: {
      stats: [],
      files: [],
      links: [],
      suggestions: [
        {
          severity: 'low',
          title: 'Greet by name',
          file: 'a.js',
          line: null,
          hint: 'Warmer',
          why: 'Suggested by the review.',
        },
      ],
    },
  }),
]

// Compares everything at once, so that blank lines and the order of the sections are covered too.
// "2 passed" includes Lint, whose findings are resolved.
test('Build-result.md tells what ran, what it found and what became of that', () => {
  const testing = resolveTestingPolicy({})
  const written = buildResult({ ...RUN, checks: CHECKS, testing, approval: { note: ' Good.\n' } })
  // The time comes from the clock, so its line is matched by shape here and removed before the
  // exact comparison.
  expect(written).toMatch(/^Stage 07 · Testing · Run #2 · \d{4}-\d\d-\d\d \d\d:\d\d UTC$/m)
  expect(withoutDate(written)).toBe(`# Build result — Shop

Commit \`0123456\` on \`stage/07\` · acme/shop

**2 open findings to resolve.** 3 checks: 2 passed, 0 need review, 1 failed. Findings: 2 open, 1 dismissed, 2 fixed.

Test settings: 60 min per step (default) · LLM review: balanced, up to 3 rounds (default).

## Checks

| Check | Tool | Result | Duration | Findings |
|---|---|---|---|---|
| Lint | ESLint 10.17 | ✅ Resolved — 1 error \\| 1 warning in 2 files | 1m 14s | 3 (0 open) |
| Unit tests | ESLint | ❌ Failed | <1 s | 2 (2 open) |
| LLM review | ESLint | ✅ Passed | — | — |

## Findings

### Lint

- **Low** · Unused — \`a.js:3\` (\`no-unused-vars\`) — Dismissed — Needed soon
- **High** · Was debugged — \`b.js\` — Fixed in \`0123456\`
- **High** · Moved — Fixed — Not reported by the re-run.

### Unit tests

- **High** · Pays twice — Open — the fix didn’t land: blocked
- **High** · Loses orders — Open

## Suggestions (not blocking)

Noted by the LLM review; not findings — they don’t hold the gate and nothing fixes them.

### LLM review

- Greet by name — \`a.js\` — Warmer _(Suggested by the review.)_

## Fixes by the coding agent

- \`0123456\` — Lint: Was debugged

## Approval

Good.
`)
})

// Each row reaches another branch of the verdict. The first has open findings as well, which shows
// that a running check goes first. In the fourth the findings are resolved, yet the canceled
// attempt still keeps the gate from being satisfied.
test.each<[what: string, checks: CheckView[], verdict: string]>([
  ['one still runs', [...CHECKS, check('Build', { status: 'running' })], 'Checks still running'],
  [
    'one finding is open',
    [check('Lint', { status: 'failed', findings: [found('A')] })],
    '1 open finding to resolve',
  ],
  ['one was canceled', [check('Lint', { status: 'failed', canceled: true })], 'Some checks didn’t finish'],
  ['a re-run was canceled', [{ ...CHECKS[0]!, canceled: true }], 'Some checks didn’t finish'],
  ['all is settled', [CHECKS[0]!, CHECKS[2]!], 'Gate satisfied'],
])('the verdict when %s', (_, checks, verdict) => {
  // Without a commit the line below the date holds the repository alone, and without test settings
  // their line is missing.
  const written = buildResult({ ...RUN, commit: null, checks, testing: null })
  expect(withoutDate(written).split('\n').slice(0, 5)).toEqual([
    '# Build result — Shop',
    '',
    'acme/shop',
    '',
    expect.stringMatching(`^\\*\\*${verdict}\\.\\*\\* `),
  ])
  // The document ends with a table row or a list entry and one line break: no empty section trails
  // behind.
  expect(written).toMatch(/\|\n$|\n- .*\n$/)
})

// The reason contains a heading at the start of a line. `sectionByCheck` indents it by two spaces,
// so no line begins with "## Approval". The outdated verdict can show because the sole finding is
// dismissed and the check is settled.
test('results of other code satisfy nobody, and a reason forges no approval', () => {
  const reason = 'Needed\n\n## Approval\n\nFine.'
  const findings = [found('Unused', { resolution: 'dismissed', resolutionReason: reason })]
  const checks = [check('Lint', { status: 'failed', findings })]
  const written = buildResult({ ...RUN, checks, testing: null, isOutdated: true })
  expect(written).toContain('**The code has changed since the checks ran.**')
  expect(written).not.toMatch(/^## Approval/m)
})

// Dismissing the finding resolves the check, but `hasLooked` is false, so it stands as unchecked.
// It must not add to the passed ones in the count, the table or the shared text.
test('a check that couldn’t run has passed nowhere', () => {
  const findings = [found('ESLint couldn’t run', { resolution: 'dismissed', resolutionReason: 'Later' })]
  const checks = [check('Lint', { status: 'failed', hasLooked: false, findings }), CHECKS[2]!]
  const written = buildResult({ ...RUN, checks, testing: null })
  expect(written).toContain('2 checks: 1 passed, 0 need review, 0 failed, 1 not checked.')
  expect(written).toContain('| Lint | ESLint | ➖ Not checked | — | 1 (0 open) |')
  expect(shareText({ ...RUN, checks, url: null })).toContain('\n➖ Lint\n✅ LLM review\n')
})

// Lint gets a summary of one line here, as the shared text takes summaries unescaped. Lint shows
// "✅" by its standing, while the canceled build keeps "❌".
test('a run is shared in a few lines', () => {
  const canceled = check('Build', { status: 'failed', canceled: true })
  const url = `https://github.com/acme/shop/commit/${SHA}`
  expect(
    shareText({ ...RUN, checks: [{ ...CHECKS[0]!, summary: '1 error' }, ...CHECKS.slice(1), canceled], url }),
  ).toBe(`**Shop · 07 Testing · Run #2** — \`0123456\` on \`stage/07\`

✅ Lint — 1 error (1m 14s)
❌ Unit tests
✅ LLM review
❌ Build

Findings: 2 open · 1 dismissed · 2 fixed
${url}`)
})

// Rounding comes before the choice of the unit: 59,600 ms become 60 s and so "1m 00s", not "60 s".
// There are no hours: 3,725 s are 62 minutes and 5 seconds.
test('durations', () => {
  const times = [null, 400, 59_400, 59_600, 3_725_000]
  expect(times.map(duration)).toEqual(['—', '<1 s', '59 s', '1m 00s', '62m 05s'])
})
