// Judges a run of the UI tests. They only pass when Playwright came to its end, and at least one test has run.

import { plural } from '../../../../../common/amounts'
import { MISSING_RULE } from '../../../../../common/finding-rules'
import type { ChildRunResult } from '../../../../core/process'
import { finding } from '../../findings/finding'
import { countBySeverity } from '../../findings/words'
import { report } from '../../outcome'
import type { CheckOutcome, Verdict } from '../../records'
import { endedByItself, failedRun, outputOf } from '../script'
import { didNotRun, errorOf, findingsOf, messageOf, type PlaywrightReport, testsOf } from './report'
import { isSetupProblem, setupFindings } from './setup'

/** Names in the folder for reports: a file, and a folder with traces and screenshots. */
export const REPORT = 'playwright.json'
export const RESULTS = 'playwright-results'

export interface Attempt {
  result: ChildRunResult
  /** Null: Playwright has written none. */
  report: PlaywrightReport | null
}

/** All error messages of the run. Without a report, the whole output stands for them. */
export const messagesOf = ({ result, report }: Attempt): string[] =>
  report ? [...testsOf(report).map(errorOf), ...report.errors].map(messageOf) : [outputOf(result)]

type Judgement = Pick<CheckOutcome, 'hasLooked' | 'status' | 'summary' | 'sub' | 'findings' | 'noun'> &
  Partial<Pick<CheckOutcome, 'output'>>

export async function judgeTests(attempt: Attempt, root: string): Promise<Judgement> {
  const { result, report: testReport } = attempt
  const setupProblems = setupFindings(messagesOf(attempt))
  const [firstProblem] = setupProblems
  if (!testReport) return firstProblem ? notLooked(firstProblem.title, setupProblems) : couldntRun(result)

  const output = outputIn(testReport)
  const failures = await findingsOf(testReport, root, message => !isSetupProblem(message))
  if (firstProblem) {
    return { ...notLooked(firstProblem.title, [...setupProblems, ...failures]), output }
  }

  const tests = testsOf(testReport)
  const counts = countsIn(testReport)
  // That nothing has failed says little where nothing was tried.
  if (!failures.length) {
    if (!tests.length) {
      const hint =
        'playwright.config is there but has no tests. Fix writes smoke tests for the screens in .vask/design/screens.json.'
      return { ...noTests('Playwright found no tests', hint), output }
    }
    if (result.code !== 0) return { ...couldntRun(result), output }
    if (counts.skipped === tests.length) {
      const hint = 'All of them are skipped. Fix mends them so that they run again, or writes others.'
      return { ...noTests('Playwright ran no test', hint), output }
    }
  }

  const scenarios = plural(tests.length, 'scenario')
  return {
    // Only when every test has run does it mean something that an earlier failure isn't among these.
    hasLooked: endedByItself(result) && tests.length > 0 && !tests.some(didNotRun),
    status: verdictOn(failures),
    summary: failures.length ? failureSummary(failures, counts, scenarios) : successSummary(counts),
    sub: scenarios,
    findings: failures,
    noun: 'Playwright failures',
    output,
  }
}

function verdictOn(failures: CheckOutcome['findings']): Verdict {
  if (failures.some(({ severity }) => severity === 'high')) return 'failed'
  return failures.length ? 'needs_review' : 'passed'
}

/** "1 failed, 2 flaky of 12 scenarios" */
function failureSummary(
  failures: CheckOutcome['findings'],
  { unexpected, flaky }: Counts,
  scenarios: string,
): string {
  const counted = [unexpected && `${unexpected} failed`, flaky && `${flaky} flaky`].filter(Boolean)
  return `${counted.join(', ') || countBySeverity(failures)} of ${scenarios}`
}

/** "11 scenarios passed, 1 skipped" */
const successSummary = ({ expected, skipped }: Counts): string =>
  [`${plural(expected, 'scenario')} passed`, skipped && `${skipped} skipped`].filter(Boolean).join(', ')

const notLooked = (summary: string, findings: CheckOutcome['findings']): Judgement => ({
  hasLooked: false,
  status: 'failed',
  summary,
  findings,
  noun: 'Playwright failures',
})

/** Stack traces are left out of the excerpt, since they would push the message out of it. */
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

type Counts = Required<NonNullable<PlaywrightReport['stats']>>

const countsIn = ({ stats }: PlaywrightReport): Counts => ({
  expected: 0,
  unexpected: 0,
  flaky: 0,
  skipped: 0,
  ...stats,
})

function outputIn(testReport: PlaywrightReport): CheckOutcome['output'] {
  const { expected, unexpected, flaky, skipped } = countsIn(testReport)
  return {
    stats: [
      { label: 'Scenarios', value: String(testsOf(testReport).length), tone: null },
      { label: 'Passed', value: String(expected), tone: 'success' },
      { label: 'Failed', value: String(unexpected), tone: unexpected ? 'danger' : null },
      { label: 'Flaky', value: String(flaky), tone: flaky ? 'warning' : null },
      { label: 'Skipped', value: String(skipped), tone: null },
    ],
    files: [
      { label: 'Playwright report (JSON)', path: report(REPORT) },
      { label: 'Traces and screenshots', path: report(RESULTS) },
    ],
  }
}
