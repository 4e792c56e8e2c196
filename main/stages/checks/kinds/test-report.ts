// The report that both Vitest and Jest write, and what it says of the tests that failed.

import { readFile } from 'node:fs/promises'
import { stripAnsi } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { pathsIn, withoutRoot } from '../findings/source'
import type { NewFinding } from '../records'
import { mayHave, SUITE } from './lost-tests'

interface Assertion {
  status: string
  fullName?: string
  ancestorTitles?: string[]
  title?: string
  failureMessages?: string[] | null
  location?: { line?: number } | null
}

interface TestFile {
  name?: string
  testFilePath?: string
  status: string
  message?: string
  assertionResults?: Assertion[]
}

export interface TestReport {
  numTotalTests?: number
  numPassedTests?: number
  numFailedTests?: number
  numPendingTests?: number
  numTodoTests?: number
  testResults: TestFile[]
}

/** Null: there is none, or only part of one. */
export async function readTestReport(path: string): Promise<TestReport | null> {
  try {
    const report = JSON.parse(await readFile(path, 'utf8'))
    return Array.isArray(report?.testResults) ? report : null
  } catch {
    return null
  }
}

const MESSAGE_LINES = 6

export async function testFindings(
  { repo: { root } }: Pick<CheckContext, 'repo'>,
  { testResults }: TestReport,
): Promise<Found[]> {
  const pathIn = await pathsIn(root)
  const short = await withoutRoot(root)
  return testResults.flatMap(({ name, testFilePath, status, message = '', assertionResults = [] }) => {
    const path = name || testFilePath || ''
    const file = pathIn(path)
    const failed = assertionResults.filter(each => each.status === 'failed')
    if (status === 'failed' && !failed.length)
      return finding({
        severity: 'high',
        title: `${file ?? 'A test file'} couldn’t run`,
        file,
        rule: SUITE,
        snippet: cleanFailure(short(message)),
        fixHint: 'The file failed before its tests ran (an import, a syntax error…).',
      })
    return failed.map(test => {
      const { failureMessages, location } = test
      const messages = failureMessages ?? []
      const line = location?.line ?? stackLine(messages, path)
      const failure = cleanFailure(short(messages.join('\n')))
      return finding({
        severity: 'high',
        title: failureOf(test),
        ...{ file, line, rule: 'test.failed', fixHint: failure },
        // Without a line there is nothing to show but what the test said.
        ...(!line && { snippet: failure }),
      })
    })
  })
}

const failureOf = ({ fullName, ancestorTitles = [], title = '' }: Assertion): string =>
  `${fullName || [...ancestorTitles, title].join(' › ')} failed`

/** A file that couldn't run is mended when it does, a test when it passes. */
export const passedIn =
  ({ testResults }: TestReport, pathIn: (path?: string) => string | null) =>
  (mended: NewFinding, hasMoved: boolean): boolean => {
    const { rule, title } = mended
    const results = testResults.filter(({ name, testFilePath }) =>
      mayHave(mended, hasMoved, pathIn(name || testFilePath)),
    )
    const isIt = (test: Assertion) =>
      test.status === 'passed' && finding({ severity: 'high', title: failureOf(test) }).title === title
    return rule === SUITE
      ? results.length > 0
      : results.some(({ assertionResults = [] }) => assertionResults.some(isIt))
  }

/** Where the failure's stack passes through the test's own file. */
export function stackLine(messages: readonly string[], path: string): number | null {
  const name = path.split(/[/\\]/).at(-1)
  if (!name) return null
  const place = new RegExp(`(?:^|[/\\\\(\\s])${name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}:(\\d+):\\d+`, 'm')
  const line = messages.map(message => place.exec(message)?.[1]).find(Boolean)
  return line ? Number(line) : null
}

/** What went wrong, without the way that led there. */
export const cleanFailure = (message: string): string =>
  stripAnsi(message)
    .split('\n')
    .filter(line => line.trim() && !/^\s*at /.test(line))
    .slice(0, MESSAGE_LINES)
    .join('\n')
