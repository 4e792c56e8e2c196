// Playwright's JSON report: which tests ran, and what each of those found that didn't pass.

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

interface ReportTest {
  status: 'expected' | 'unexpected' | 'flaky' | 'skipped'
  projectName?: string
  results: { status?: string; error?: ReportError }[]
}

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

export interface PlaywrightReport {
  suites: Suite[]
  /** Outside of any test. */
  errors: ReportError[]
  stats?: Partial<Record<'expected' | 'unexpected' | 'flaky' | 'skipped', number>>
  config?: {
    rootDir?: string
    webServer?: { url?: string; port?: number; reuseExistingServer?: boolean } | null
  }
}

/** Playwright says so where a product has no tests, which is no error of its own. */
const NO_TESTS = /^(?:Error: )?No tests found/

export async function readReport(file: string): Promise<PlaywrightReport | null> {
  const report = objectIn<PlaywrightReport>(await readFile(file, 'utf8').catch(() => ''))
  if (!Array.isArray(report?.suites)) return null
  const { suites, errors = [], ...rest } = report
  return { ...rest, suites, errors: errors.filter(error => !NO_TESTS.test(messageOf(error))) }
}

const TEST_FILE = /\.(?:spec|test)\.[cm]?[jt]sx?$/

/** In their order, each with the titles that lead to it. A file's own is only named where nothing else is. */
function walkSpecs(
  suites: readonly Suite[],
  path: readonly string[] = [],
): { spec: Spec; titles: string[] }[] {
  return suites.flatMap(({ title, specs = [], suites: inner = [] }) => {
    const titles = [...path, title].filter(Boolean)
    return [
      ...specs.map(spec => ({ spec, titles })),
      ...walkSpecs(inner, TEST_FILE.test(title) ? path : titles),
    ]
  })
}

export const testsOf = ({ suites }: Pick<PlaywrightReport, 'suites'>): ReportTest[] =>
  walkSpecs(suites).flatMap(({ spec }) => spec.tests)

/** The run ended before them, or in the middle of them: nobody knows whether they pass. */
export const didNotRun = ({ status, results }: ReportTest): boolean =>
  status === 'skipped' && (!results.length || results.some(result => result.status === 'interrupted'))

export const messageOf = (error: ReportError | undefined): string => stripAnsi(error?.message ?? '')

export const errorOf = ({ results }: ReportTest): ReportError | undefined =>
  results.find(({ error }) => error)?.error

/** `tells`: whether an error's message says something of the product. */
export async function findingsOf(
  report: PlaywrightReport,
  root: string,
  tells: (message: string) => boolean,
): Promise<Found[]> {
  const pathIn = await pathMapperFor(root)
  const ofTests = namedTests(report).flatMap(({ spec, tests }) =>
    tests.flatMap(({ test, name }) => {
      const error = errorOf(test)
      const message = messageOf(error)
      if (!['unexpected', 'flaky'].includes(test.status) || !tells(message)) return []
      const flaky = test.status === 'flaky'
      const file = error?.location?.file ?? (spec.file && resolve(report.config?.rootDir ?? root, spec.file))
      const line = error?.location?.line ?? spec.line
      return finding({
        severity: flaky ? 'low' : 'high',
        title: `${name} ${flaky ? 'passed on retry' : 'failed'}`,
        rule: flaky ? 'playwright.flaky' : 'playwright.failed',
        file: pathIn(file),
        line,
        ...((!file || !line) && { snippet: tail(redact(message), 6) }),
        fixHint: firstLines(redact(message), 5),
      })
    }),
  )
  const others = report.errors
    .filter(error => tells(messageOf(error)))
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
  return [...ofTests, ...others]
}

/** As people know them. */
function namedTests(report: PlaywrightReport) {
  const projects = new Set(testsOf(report).map(({ projectName }) => projectName ?? ''))
  return walkSpecs(report.suites).map(({ spec, titles }) => ({
    spec,
    tests: spec.tests.map(test => {
      const project = projects.size > 1 && test.projectName ? ` [${test.projectName}]` : ''
      return { test, name: `${[...titles, spec.title].join(' › ')}${project}` }
    }),
    name: [...titles, spec.title].join(' › '),
  }))
}

const failureOf = (name: string): string => finding({ severity: 'high', title: `${name} failed` }).title

/** A test that had failed has passed now. */
export function passedIn(report: PlaywrightReport): (finding: Pick<Found, 'title'>) => boolean {
  const passed = namedTests(report).flatMap(({ tests, name: whole }) => {
    const good = tests.filter(({ test }) => ['expected', 'flaky'].includes(test.status))
    // The test may have had one browser then, and several now.
    return [...good.map(({ name }) => name), ...(good.length === tests.length ? [whole] : [])].map(failureOf)
  })
  return ({ title }) => passed.includes(title)
}

const firstLines = (text: string, lines: number): string =>
  text
    .split('\n')
    .filter(line => line.trim())
    .slice(0, lines)
    .join('\n')
