// The reports of test runners, which all have the form of Jest's, and what they say of the tests that failed.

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
  /** "lost": it has begun, and not ended. All others but these two were left out. */
  status: 'passed' | 'failed' | 'lost' | (string & {})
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
  const short = await rootRemoverFor(root)
  return testResults.flatMap(({ name, status, message = '', assertionResults = [] }) => {
    const file = pathIn(name)
    const failed = assertionResults.filter(each => each.status === 'failed')
    if (status === 'failed' && !failed.length) {
      const hasRun = assertionResults.length > 0
      return finding({
        severity: 'high',
        title: `${file ?? 'A test file'} ${hasRun ? 'failed outside its tests' : 'couldn’t run'}`,
        file,
        rule: SUITE_RULE,
        snippet: cleanFailure(short(message)),
        fixHint: hasRun
          ? 'Its tests didn’t fail, but what runs before or after them did.'
          : 'The file failed before its tests ran (an import, a syntax error…).',
      })
    }
    return failed.map(test => {
      const { failureMessages, location } = test
      const messages = failureMessages ?? []
      const line = location?.line ?? stackLine(messages, name)
      const failure = cleanFailure(short(messages.join('\n')))
      return finding({
        severity: 'high',
        title: failureOf(test),
        file,
        line,
        rule: 'test.failed',
        fixHint: failure,
        // Without a line there is nothing to show but what the test said.
        ...(!line && { snippet: failure }),
      })
    })
  })
}

const failureOf = ({ fullName }: Assertion): string => `${fullName} failed`

/** A file that couldn't run is mended when it does, a test when it passes. */
export const passedIn =
  ({ testResults }: TestReport, pathIn: (path?: string) => string | null) =>
  (mended: NewFinding, hasMoved: boolean): boolean => {
    const { rule, title } = mended
    const results = testResults.filter(({ name }) => mayHoldTest(mended, hasMoved, pathIn(name)))
    const isIt = (test: Assertion) =>
      test.status === 'passed' && finding({ severity: 'high', title: failureOf(test) }).title === title
    return rule === SUITE_RULE
      ? results.length > 0
      : results.some(({ assertionResults = [] }) => assertionResults.some(isIt))
  }

/** Where the failure's stack passes through the test's own file. */
export function stackLine(messages: readonly string[], path: string): number | null {
  const name = path.split(/[/\\]/).at(-1)
  if (!name) return null
  const place = new RegExp(`(?:^|[/\\\\(\\s])${literally(name)}:(\\d+):\\d+`, 'm')
  const line = messages.map(message => place.exec(message)?.[1]).find(Boolean)
  return line ? Number(line) : null
}

/** What went wrong, without the way that led there. */
const cleanFailure = (message: string): string =>
  stripAnsi(message)
    .split('\n')
    .filter(line => line.trim() && !/^\s*at /.test(line))
    .slice(0, MESSAGE_LINES)
    .join('\n')

const PICKED = /\b(?:test|it|describe)\.only\b|^\s*(?:fit|fdescribe)\(/m

/** Jest says of such tests only that they are left out. */
export async function hasPickedTests(
  { repo: { root } }: Pick<CheckContext, 'repo'>,
  { testResults }: TestReport,
): Promise<boolean> {
  const pathIn = await pathMapperFor(root)
  const some = testResults.filter(({ assertionResults = [] }) =>
    assertionResults.some(({ status }) => status === 'pending'),
  )
  for (const { name } of some) {
    if (PICKED.test((await readInside(root, pathIn(name) ?? '').catch(() => null)) ?? '')) return true
  }
  return false
}
