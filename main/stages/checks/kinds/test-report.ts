// Makes findings of the tests that have failed in a test runner's report. All runners report in the form of Jest here.

import { literally } from '../../../../common/texts'
import { stripAnsi } from '../../../core/process'
import { readInside } from '../../../git'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { pathMapperFor, rootRemoverFor } from '../findings/source'
import type { NewFinding } from '../records'
import { mayHoldTest, SUITE_RULE } from './lost-tests'

interface Assertion {
  /**
   * "flaky": it has failed, and passed when it was repeated. "lost": it has begun and never ended. Any other word, as "pending", means that
   * it was skipped.
   */
  status: 'passed' | 'failed' | 'flaky' | 'lost' | (string & {})
  fullName: string
  failureMessages?: string[] | null
  location?: { line?: number } | null
}

interface TestFile {
  /** The file's path. */
  name: string
  status: string
  message?: string
  assertionResults?: Assertion[]
}

export interface TestReport {
  testResults: TestFile[]
}

const MESSAGE_LINES = 6

export async function testFindings(
  { repo: { root } }: Pick<CheckContext, 'repo'>,
  { testResults }: TestReport,
): Promise<Found[]> {
  const pathIn = await pathMapperFor(root)
  const withoutRoot = await rootRemoverFor(root)
  return testResults.flatMap(({ name, status, message = '', assertionResults = [] }) => {
    const file = pathIn(name)
    const failed = assertionResults.filter(each => each.status === 'failed' || each.status === 'flaky')
    if (status === 'failed' && !failed.length) {
      const hasTests = assertionResults.length > 0
      return finding({
        severity: 'high',
        title: `${file ?? 'A test file'} ${hasTests ? 'failed outside its tests' : 'couldn’t run'}`,
        file,
        rule: SUITE_RULE,
        snippet: cleanFailure(withoutRoot(message)),
        fixHint: hasTests
          ? 'Its tests didn’t fail, but what runs before or after them did.'
          : 'The file failed before its tests ran (an import, a syntax error…).',
      })
    }
    return failed.map(test => {
      const { failureMessages, location } = test
      const messages = failureMessages ?? []
      const line = location?.line ?? stackLine(messages, name)
      const failure = cleanFailure(withoutRoot(messages.join('\n')))
      const isFlaky = test.status === 'flaky'
      return finding({
        severity: isFlaky ? 'low' : 'high',
        title: isFlaky ? `${test.fullName} passed on retry` : failureTitle(test),
        file,
        line,
        rule: isFlaky ? 'test.flaky' : 'test.failed',
        fixHint: failure,
        // With a line, the snippet is that line of code.
        ...(!line && { snippet: failure }),
      })
    })
  })
}

const failureTitle = ({ fullName }: Assertion): string => `${fullName} failed`

/**
 * Answers a function that tells whether the test of an earlier finding has passed now, as `Look.hasPassed`. A finding about a whole test
 * file is fixed as soon as the file has run. `hasMoved`: the finding's file is gone, so its test may be in another one.
 */
export const passedIn =
  ({ testResults }: TestReport, pathIn: (path?: string) => string | null) =>
  (earlier: NewFinding, hasMoved: boolean): boolean => {
    const files = testResults.filter(({ name }) => mayHoldTest(earlier, hasMoved, pathIn(name)))
    if (earlier.rule === SUITE_RULE) return files.length > 0
    // Findings have shortened titles, so the test's title is brought into the same form.
    const isSameTest = (test: Assertion) =>
      finding({ severity: 'high', title: failureTitle(test) }).title === earlier.title
    return files.some(({ assertionResults = [] }) =>
      assertionResults.some(test => ['passed', 'flaky'].includes(test.status) && isSameTest(test)),
    )
  }

/** The line where a failure's stack trace passes through the test's own file. Null: it doesn't. */
export function stackLine(messages: readonly string[], path: string): number | null {
  const name = path.split(/[/\\]/).at(-1)
  if (!name) return null
  const place = new RegExp(`(?:^|[/\\\\(\\s])${literally(name)}:(\\d+):\\d+`, 'm')
  const line = messages.map(message => place.exec(message)?.[1]).find(Boolean)
  return line ? Number(line) : null
}

/** The first lines of a failure's message, without its stack trace. */
const cleanFailure = (message: string): string =>
  stripAnsi(message)
    .split('\n')
    .filter(line => line.trim() && !/^\s*at /.test(line))
    .slice(0, MESSAGE_LINES)
    .join('\n')

/** Marks tests that are picked out to run alone. */
const PICKED = /\b(?:test|it|describe)\.only\b|^\s*(?:fit|fdescribe)\(/m

/**
 * The test file in which “.only” keeps other tests from running. Jest's report only says that those are skipped, so the files are read. Other
 * runners know it, and don't report the others at all: `isKnown`.
 */
export async function fileWithPicked(
  { repo: { root } }: Pick<CheckContext, 'repo'>,
  { testResults }: TestReport,
  isKnown: boolean,
): Promise<string | null> {
  const pathIn = await pathMapperFor(root)
  const candidates = testResults.filter(
    ({ assertionResults = [] }) => isKnown || assertionResults.some(({ status }) => status === 'pending'),
  )
  for (const { name } of candidates) {
    const path = pathIn(name) ?? ''
    const text = await readInside(root, path).catch(() => null)
    if (text && PICKED.test(text)) return path
  }
  return null
}
