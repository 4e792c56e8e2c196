// Reads Playwright's JSON report: which tests have run, and why the others have failed.

import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { objectIn } from '../../../../../common/json'
import { firstLine, redact, stripAnsi } from '../../../../core/process'
import type { Found } from '../../../common/records'
import { finding } from '../../findings/finding'
import { pathMapperFor } from '../../findings/source'
import { tail } from '../../findings/words'

interface ReportError {
  message?: string
  location?: { file: string; line: number }
}

/** A test in one of the browsers that the settings name. */
interface ReportTest {
  status: 'expected' | 'unexpected' | 'flaky' | 'skipped'
  /** The name that the settings give the browser. */
  projectName?: string
  /** One for each attempt: the settings may have failed tests repeated. */
  results: { status?: string; error?: ReportError }[]
}

/** A test as it stands in the file. */
interface Spec {
  title: string
  file?: string
  line?: number
  tests: ReportTest[]
}

interface Suite {
  title: string
  specs?: Spec[]
  suites?: Suite[]
}

/** The server that the tests need, as the settings have it. */
export interface WebServer {
  url?: string
  port?: number
  reuseExistingServer?: boolean
}

export interface PlaywrightReport {
  suites: Suite[]
  /** Errors that belong to no test. */
  errors: ReportError[]
  stats?: Partial<Record<'expected' | 'unexpected' | 'flaky' | 'skipped', number>>
  config?: {
    rootDir?: string
    webServer?: WebServer | null
  }
}

/** Playwright's error when a product has no tests. That is judged by the empty report, and not as an error. */
const NO_TESTS = /^(?:Error: )?No tests found/

export async function readReport(file: string): Promise<PlaywrightReport | null> {
  const report = objectIn<PlaywrightReport>(await readFile(file, 'utf8').catch(() => ''))
  if (!Array.isArray(report?.suites)) return null
  const { suites, errors = [], ...rest } = report
  return { ...rest, suites, errors: errors.filter(error => !NO_TESTS.test(messageOf(error))) }
}

const TEST_FILE = /\.(?:spec|test)\.[cm]?[jt]sx?$/

/**
 * All tests in their order, each with the titles of the groups around it: ["Shop", "Cart"]. The outermost group is the file. Its name is
 * only used for tests that stand in no other group.
 */
function walkSpecs(
  suites: readonly Suite[],
  outerTitles: readonly string[] = [],
): { spec: Spec; titles: string[] }[] {
  return suites.flatMap(({ title, specs = [], suites: inner = [] }) => {
    const titles = [...outerTitles, title].filter(Boolean)
    return [
      ...specs.map(spec => ({ spec, titles })),
      ...walkSpecs(inner, TEST_FILE.test(title) ? outerTitles : titles),
    ]
  })
}

export const testsOf = ({ suites }: Pick<PlaywrightReport, 'suites'>): ReportTest[] =>
  walkSpecs(suites).flatMap(({ spec }) => spec.tests)

/** Whether the run ended before the test did, so that nobody knows whether it passes. */
export const didNotRun = ({ status, results }: ReportTest): boolean =>
  status === 'skipped' && (!results.length || results.some(result => result.status === 'interrupted'))

export const messageOf = (error: ReportError | undefined): string => stripAnsi(error?.message ?? '')

export const errorOf = ({ results }: ReportTest): ReportError | undefined =>
  results.find(({ error }) => error)?.error

/** `isAboutProduct` tells whether an error's message says something of the product. Other errors are left out. */
export async function findingsOf(
  report: PlaywrightReport,
  root: string,
  isAboutProduct: (message: string) => boolean,
): Promise<Found[]> {
  const pathIn = await pathMapperFor(root)
  const failedTests = namedTests(report).flatMap(({ spec, tests }) =>
    tests.flatMap(({ test, name }) => {
      const error = errorOf(test)
      const message = messageOf(error)
      if (!['unexpected', 'flaky'].includes(test.status) || !isAboutProduct(message)) return []
      const isFlaky = test.status === 'flaky'
      const file = error?.location?.file ?? (spec.file && resolve(report.config?.rootDir ?? root, spec.file))
      const line = error?.location?.line ?? spec.line
      return finding({
        severity: isFlaky ? 'low' : 'high',
        title: `${name} ${isFlaky ? 'passed on retry' : 'failed'}`,
        rule: isFlaky ? 'playwright.flaky' : 'playwright.failed',
        file: pathIn(file),
        line,
        // With a place, the snippet is that line of code.
        ...((!file || !line) && { snippet: tail(redact(message), 6) }),
        fixHint: firstLines(redact(message), 5),
      })
    }),
  )
  const otherErrors = report.errors
    .filter(error => isAboutProduct(messageOf(error)))
    .map(error => {
      const message = messageOf(error)
      return finding({
        severity: 'high',
        title: firstLine(message) || 'Playwright reported an error',
        rule: 'playwright.error',
        snippet: tail(redact(message), 8),
        ...(error.location && { file: pathIn(error.location.file), line: error.location.line }),
      })
    })
  return [...failedTests, ...otherErrors]
}

interface NamedTests {
  spec: Spec
  /** "Shop › Cart › pays" */
  name: string
  /** The test in each browser. With several browsers, the name ends with it: "Shop › Cart › pays [firefox]" */
  tests: { test: ReportTest; name: string }[]
}

function namedTests(report: PlaywrightReport): NamedTests[] {
  const browsers = new Set(testsOf(report).map(({ projectName }) => projectName ?? ''))
  return walkSpecs(report.suites).map(({ spec, titles }) => {
    const name = [...titles, spec.title].join(' › ')
    const tests = spec.tests.map(test => ({
      test,
      name: browsers.size > 1 && test.projectName ? `${name} [${test.projectName}]` : name,
    }))
    return { spec, name, tests }
  })
}

/** The title of the finding about a failed test, shortened as findings are. */
const failureTitle = (name: string): string => finding({ severity: 'high', title: `${name} failed` }).title

/** Answers a function that tells whether the test of an earlier finding has passed now, as `Look.hasPassed`. */
export function passedIn(report: PlaywrightReport): (finding: Pick<Found, 'title'>) => boolean {
  const passedTitles = namedTests(report).flatMap(({ tests, name }) => {
    const passed = tests.filter(({ test }) => ['expected', 'flaky'].includes(test.status))
    // When the test failed, there may have been only one browser, so that the finding doesn't name it.
    const names = passed.map(test => test.name)
    return [...names, ...(passed.length === tests.length ? [name] : [])].map(failureTitle)
  })
  return ({ title }) => passedTitles.includes(title)
}

const firstLines = (text: string, lines: number): string =>
  text
    .split('\n')
    .filter(line => line.trim())
    .slice(0, lines)
    .join('\n')
