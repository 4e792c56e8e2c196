/*
 * Checks what `reconcile` makes of known records and a new attempt. A table covers matching,
 * dismissals and attempts that couldn't look, with each result reduced to titles and ids. The last
 * two tests are about the limit of 40 findings, where `reconcile` and `cap` must agree from one
 * attempt to the next on what is listed.
 */
import { expect, test } from 'vitest'
import type { FindingRecord, NewFinding } from '../records'
import { cap } from './cap'
import { fingerprint } from './fingerprint'
import { type Attempt, reconcile } from './reconcile'

/**
 * File, line and rule are the same by default, so that findings differ in their fingerprints by
 * title alone unless a test says otherwise.
 */
const found = (title: string, more: Partial<NewFinding> = {}): NewFinding => ({
  severity: 'medium',
  title,
  file: 'a.js',
  line: 1,
  rule: 'no-x',
  snippet: null,
  fixHint: null,
  ...more,
})
const known = (id: string, resolution: FindingRecord['resolution'], finding: NewFinding): FindingRecord => ({
  ...finding,
  id,
  resolution,
  resolutionReason: null,
  resolvedBy: null,
  resolvedAt: null,
  autoDismissed: false,
  superseded: false,
})
const many = (count: number, more: Partial<NewFinding> = {}) =>
  Array.from({ length: count }, (_, at) => found(`Problem ${at}`, more))

/** In short: what is new (with the reason of its dismissal), back and gone. */
function outcome(records: FindingRecord[], attempt: Partial<Attempt>) {
  // By default the attempt has looked and found nothing, which is why an open record is gone
  // unless a case overrides this.
  const all = { found: [], noun: 'problems', hasLooked: true, blind: [], carry: new Map(), ...attempt }
  const { fresh, back, gone, blind } = reconcile(records, all)
  return {
    fresh: fresh.map(({ finding, reason }) => (reason ? `${finding.title}: ${reason}` : finding.title)),
    back: back.map(({ id }) => id),
    gone: gone.map(({ id }) => id),
    blind,
  }
}

const A = found('A')
const nothing = { fresh: [], back: [], gone: [], blind: [] }
const docker = found('No Docker', { rule: 'plovin.setup.docker', file: null })
/**
 * The rules of these two decide whether an earlier dismissal counts when the check couldn't look:
 * it does for what the repository lacks, as here, but not for the setup of the computer.
 */
const noTests = found('No tests', { rule: 'plovin.missing.tests', file: null })
/**
 * The repeated line fills 255 characters, more than the 200 of a snippet that the fingerprint
 * takes in. So `end` doesn't change the fingerprint, and only the comparison of the snippets' ends
 * can tell two such failures apart.
 */
const failed = (end: string) => found('Tests failed', { snippet: `${'All tests passed\n'.repeat(15)}${end}` })

test.each<[string, FindingRecord[], Partial<Attempt>, Partial<ReturnType<typeof outcome>>]>([
  ['what isn’t found any more is gone', [known('1', 'open', A)], {}, { gone: ['1'] }],
  [
    'what was settled stays settled',
    [known('1', 'dismissed', A), known('2', 'fixed', found('B'))],
    { found: [A] },
    {},
  ],
  ['what was fixed may come back', [known('1', 'fixed', A)], { found: [A] }, { back: ['1'] }],
  ['a moved line is the same', [known('1', 'open', A)], { found: [found('a ', { line: 9 })] }, {}],
  [
    'of two that look the same, the one on its old line is the same',
    [known('1', 'dismissed', found('A', { line: 5 })), known('2', 'open', found('A', { line: 8 }))],
    { found: [found('A', { line: 5 })] },
    { gone: ['2'] },
  ],
  [
    'of two that look the same, the open one stays when both have moved',
    [known('1', 'dismissed', found('A', { line: 5 })), known('2', 'open', found('A', { line: 8 }))],
    { found: [found('A', { line: 6 })] },
    {},
  ],
  [
    'errors that stand for many aren’t fixed because some of them are',
    [known('1', 'open', found('TS1 in several files (90)'))],
    { found: [found('TS1 in several files (80)')] },
    {},
  ],
  [
    'more errors than were dismissed together are another decision',
    [known('1', 'dismissed', found('TS1 in several files (90)'))],
    { found: [found('TS1 in several files (91)')] },
    { fresh: ['TS1 in several files (91)'] },
  ],
  [
    'a command that fails for another reason than the dismissed one is another decision',
    [
      known('1', 'dismissed', failed('0.2 s\nNo licence for A')),
      known('2', 'dismissed', failed('0.2 s\nNo A')),
    ],
    {
      found: [failed('0.3 s\nNo licence for B'), failed('0.4 s\nNo A')],
      hasLooked: false,
      blind: ['1', '2'],
    },
    { fresh: ['Tests failed'], blind: ['2'] },
  ],
  [
    'a check that couldn’t look closes nothing',
    [known('1', 'open', A), known('2', 'fixed', found('B'))],
    { found: [docker], hasLooked: false },
    { fresh: ['No Docker'] },
  ],
  [
    'but for what the last attempt said that couldn’t look either',
    [known('1', 'open', A), known('2', 'open', found('Crashed: 1')), known('3', 'open', docker)],
    { found: [docker], hasLooked: false, blind: ['2', '3'] },
    { gone: ['2'], blind: ['3'] },
  ],
  [
    'a dismissal of an earlier run counts in this one',
    [],
    { found: [A, found('B')], carry: new Map([[fingerprint(A), 'Fine']]) },
    { fresh: ['B', 'A: Fine'] },
  ],
  [
    'unless the computer lacked something: it may have it by now, and must say so again',
    [],
    { found: [docker], hasLooked: false, carry: new Map([[fingerprint(docker), 'Later']]) },
    { fresh: ['No Docker'] },
  ],
  [
    'that the product goes without something is a decision',
    [],
    { found: [noTests], hasLooked: false, carry: new Map([[fingerprint(noTests), 'A draft']]) },
    { fresh: ['No tests: A draft'] },
  ],
])('%s', (_, records, attempt, expected) =>
  expect(outcome(records, attempt)).toEqual({ ...nothing, ...expected }),
)

test('what is too much to be listed comes to light once the rest is settled', () => {
  const all = many(45)
  const first = outcome([], { found: all })
  // Of 45 findings 39 keep a place, and the 40th entry stands for the other 6.
  expect(first.fresh).toHaveLength(40)
  expect(first.fresh.at(-1)).toBe('6 more problems')
  const records = all.slice(0, 39).map((finding, at) => known(String(at), 'open', finding))
  // The record comes from `cap` itself, since its title and its snippet with the counts must give
  // the same fingerprint in the next attempt.
  const more = known('more', 'open', cap(all, 'problems').at(-1)!)
  // Nothing has changed.
  expect(outcome([...records, more], { found: all })).toEqual(nothing)
  const dismissed = records.map(record => ({ ...record, resolution: 'dismissed' as const }))
  // Dismissed records take up no places, so the 6 others now fit one by one, and the finding that
  // stood for them is gone.
  expect(outcome([...dismissed, more], { found: all })).toMatchObject({
    fresh: all.slice(39).map(({ title }) => title),
    gone: ['more'],
  })
  // What is worse comes first, and whatever was listed stays.
  const worse = many(3, { severity: 'high', rule: 'worse' })
  // The three severe findings push three listed ones out of the 39 places, but those have records
  // and aren't passed to `cap` as new. The same 6 are left over, so "6 more problems" still
  // matches its record, and the list grows beyond 40.
  const second = outcome([...records, more], { found: [...all, ...worse] })
  expect(second).toEqual({ ...nothing, fresh: worse.map(({ title }) => title) })
})

test('one more finding tells of those that aren’t listed', () => {
  expect(cap(many(40), 'type errors')).toHaveLength(40)
  const rest = [found('Last', { rule: null, severity: 'low' }), ...many(2, { severity: 'high', rule: 'bad' })]
  // 41 findings are one too many, so 39 places are left: for the 38 critical ones and one "bad".
  // The other "bad" and "Last" are summed up with the severity of the worse one. "Last" has no
  // rule and is counted by its title.
  const listed = cap([...many(38, { severity: 'critical' }), ...rest], 'type errors')
  expect(listed).toHaveLength(40)
  expect(listed.at(-1)).toMatchObject({
    title: '2 more type errors',
    severity: 'high',
    rule: 'plovin.more',
    snippet: '   1  bad\n   1  Last',
  })
})
