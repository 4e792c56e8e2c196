/*
 * Checks how `condense` shortens long lists, and what dismissing its joined findings does to later
 * ones. The fingerprints of one call's result go into the next call as `dismissed`, as if people
 * had dismissed everything that was listed.
 */
import { expect, test } from 'vitest'
import type { NewFinding } from '../records'
import { condense } from './condense'
import { fingerprint } from './fingerprint'

const found = (rule: string, file: string, line: number): NewFinding => ({
  severity: 'medium',
  title: `${rule} at ${line}`,
  file,
  line,
  rule,
  snippet: `line ${line}`,
  fixHint: null,
})
const many = (count: number, rule: string, fileOf: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => found(rule, fileOf(at), at + 1))
const said = (findings: readonly NewFinding[]) => findings.map(({ title, file }) => `${file}: ${title}`)

const NONE: ReadonlySet<string> = new Set()

test('many problems of one kind are one finding, and a decision about them stays one', () => {
  const few = many(40, 'no-var', () => 'a.js')
  expect(condense(few, NONE)).toEqual(few)

  const inFiles = [...many(100, 'no-var', at => `${at % 10}.js`), found('no-x', 'b.js', 1)]
  // Joining within files turns 101 findings into 11, so the level for all files isn't needed. The
  // single no-x has nothing to be joined with, and keeps its title.
  const first = condense(inFiles, NONE)
  expect(said(first)).toEqual([
    ...Array.from({ length: 10 }, (_, at) => `${at}.js: no-var in several places`),
    'b.js: no-x at 1',
  ])
  expect(first[0]!.fixHint).toMatch(/^10 times, lines 1, 11, 21,/)

  // All are dismissed. Then somebody mends most of them, and one is new.
  const decided = new Set(first.map(fingerprint))
  expect(condense(inFiles, decided)).toHaveLength(11)
  // Two no-var are left in each file. With no-y that makes 21 findings, too few for joining, but
  // the joined form of each no-var is in `decided` and takes its place.
  const later = condense([...inFiles.slice(0, 20), found('no-y', 'b.js', 2)], decided)
  expect(later.filter(finding => !decided.has(fingerprint(finding))).map(({ rule }) => rule)).toEqual([
    'no-y',
  ])
})

test('a problem that is everywhere is one finding for all files, and tests that fail are never taken together', () => {
  // With one finding in each file, the first level leaves all 90, which is still over 40. So the
  // second level joins them.
  const everywhere = condense(
    many(90, 'no-var', at => `${at}.js`),
    NONE,
  )
  expect(said(everywhere)).toEqual(['null: no-var in several files'])
  expect(everywhere[0]!.fixHint).toMatch(/^90 times, in 90 files: 0\.js, 1\.js, 2\.js and 87 more\./)
  expect(
    condense(
      many(90, 'test.failed', () => 'a.test.js'),
      NONE,
    ),
  ).toHaveLength(90)
})

test('errors that were dismissed together hide no later one', () => {
  const errors = many(90, 'TS2322', at => `${at}.ts`).map(each => ({ ...each, severity: 'high' as const }))
  const decided = new Set(condense(errors, NONE).map(fingerprint))
  const isDecided = (findings: readonly NewFinding[]) =>
    findings.every(each => decided.has(fingerprint(each)))
  // The joined form of a single error has no number, so it doesn't match the dismissed title,
  // which ends in "(90)". The errors are joined again, and get the same title and fingerprint as
  // before.
  expect(isDecided(condense(errors, decided))).toBe(true)
  const more = [...errors, { ...errors[0]!, file: 'new.ts' }]
  expect(isDecided(condense(more, decided))).toBe(false)
})
