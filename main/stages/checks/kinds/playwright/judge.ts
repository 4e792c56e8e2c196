// What a run of the UI tests says of the product. Green means that Playwright came to its end, and that something ran.

import { plural } from '../../../../../common/amounts'
import { MISSING_RULE } from '../../../../../common/finding-rules'
import type { ChildRunResult } from '../../../../core/process'
import { finding } from '../../findings/finding'
import { countBySeverity } from '../../findings/words'
import { report as reportPath } from '../../outcome'
import type { CheckOutcome } from '../../records'
import { endedByItself, failedRun, outputOf } from '../script'
import { didNotRun, errorOf, findingsOf, messageOf, type PlaywrightReport, testsOf } from './report'
import { isSetupProblem, setupFindings } from './setup'

/** In the folder for reports. */
export const REPORT = 'playwright.json'
export const RESULTS = 'playwright-results'

export interface Attempt {
  result: ChildRunResult
  /** Null: this attempt has written none. */
  report: PlaywrightReport | null
}

export const messagesOf = ({ result, report }: Attempt): string[] =>
  report ? [...testsOf(report).map(errorOf), ...report.errors].map(messageOf) : [outputOf(result)]

type Judgement = Pick<CheckOutcome, 'hasLooked' | 'status' | 'summary' | 'sub' | 'findings' | 'noun'> &
  Partial<Pick<CheckOutcome, 'output'>>

export async function judgeTests(attempt: Attempt, root: string): Promise<Judgement> {
  const { result, report } = attempt
  const setup = setupFindings(messagesOf(attempt))
  if (!report) return setup[0] ? notLooked(setup[0].title, setup) : couldntRun(result)

  const output = outputIn(report)
  const found = await findingsOf(report, root, message => !isSetupProblem(message))
  if (setup[0]) return { ...notLooked(setup[0].title, [...setup, ...found]), output }
  const tests = testsOf(report)
  if (!found.length && !tests.length) {
    const hint =
      'playwright.config is there but has no tests. Fix writes smoke tests for the screens in .vask/design/screens.json.'
    return { ...noTests('Playwright found no tests', hint), output }
  }
  if (!found.length && result.code !== 0) return { ...couldntRun(result), output }
  const { expected, unexpected, flaky, skipped } = countsIn(report)
  if (!found.length && skipped === tests.length) {
    const hint = 'All of them are skipped. Fix mends them so that they run again, or writes others.'
    return { ...noTests('Playwright ran no test', hint), output }
  }

  const failures = [unexpected && `${unexpected} failed`, flaky && `${flaky} flaky`].filter(Boolean)
  const scenarios = plural(tests.length, 'scenario')
  return {
    hasLooked: endedByItself(result) && tests.length > 0 && !tests.some(didNotRun),
    status: found.some(({ severity }) => severity === 'high')
      ? 'failed'
      : found.length
        ? 'needs_review'
        : 'passed',
    summary: found.length
      ? `${failures.join(', ') || countBySeverity(found)} of ${scenarios}`
      : [`${plural(expected, 'scenario')} passed`, skipped && `${skipped} skipped`]
          .filter(Boolean)
          .join(', '),
    sub: scenarios,
    findings: found,
    noun: 'Playwright failures',
    output,
  }
}

const notLooked = (summary: string, findings: CheckOutcome['findings']): Judgement => ({
  hasLooked: false,
  status: 'failed',
  summary,
  findings,
  noun: 'Playwright failures',
})

/** The stack would push the message out of the excerpt. */
const STACK = /^ +at .*\n/gm

const couldntRun = (result: ChildRunResult): Judgement => {
  const title = 'Playwright couldn’t run'
  const hint =
    'The log has Playwright’s own message (often the web server in playwright.config failing to start).'
  const output = outputOf(result).replace(STACK, '')
  return notLooked(title, [failedRun(title, 'playwright', output, hint)])
}

export const noTests = (summary: string, fixHint: string): Judgement => ({
  hasLooked: false,
  status: 'needs_review',
  summary,
  findings: [
    finding({
      severity: 'medium',
      title: 'No Playwright tests',
      rule: `${MISSING_RULE}.playwright`,
      fixHint,
    }),
  ],
})

const countsIn = ({ stats }: PlaywrightReport) => ({
  expected: 0,
  unexpected: 0,
  flaky: 0,
  skipped: 0,
  ...stats,
})

function outputIn(report: PlaywrightReport): CheckOutcome['output'] {
  const { expected, unexpected, flaky, skipped } = countsIn(report)
  return {
    stats: [
      { label: 'Scenarios', value: String(testsOf(report).length), tone: null },
      { label: 'Passed', value: String(expected), tone: 'success' },
      { label: 'Failed', value: String(unexpected), tone: unexpected ? 'danger' : null },
      { label: 'Flaky', value: String(flaky), tone: flaky ? 'warning' : null },
      { label: 'Skipped', value: String(skipped), tone: null },
    ],
    files: [
      { label: 'Playwright report (JSON)', path: reportPath(REPORT) },
      { label: 'Traces and screenshots', path: reportPath(RESULTS) },
    ],
  }
}
