// Judges a command that has run tests. To pass, the runners' reports must show tests that have passed and none that has failed, and the
// command must have ended well. What the command has printed only counts where no runner has reported.

import { basename, posix } from 'node:path'
import { plural } from '../../../../common/amounts'
import { isSetup } from '../../../../common/finding-rules'
import { someOf } from '../../../../common/texts'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { placeIn } from '../findings/place'
import { pathMapperFor } from '../findings/source'
import { distinct, minutesText, tail } from '../findings/words'
import { report, singleFinding } from '../outcome'
import type { CheckConfig, CheckOutcome, CheckStat } from '../records'
import { writeReportsFile } from '../repository/reports'
import { lacksBrowser, needsBrowser } from './browsers'
import { missesOnlyCoverage, namesOnlyThreshold } from './coverage'
import { figuresIn } from './figures'
import type { Look } from './look'
import { emptyLook, noTestRan, noTests } from './no-tests'
import { isSetupProblem, setupFindings } from './playwright/setup'
import type { Reported, TestRun } from './reported'
import { endedByItself, failedRun, missingProgram, type ScriptRun, scriptStats } from './script'
import { needsService, servicesOf } from './services'
import { fileWithPicked, passedIn, type TestReport, testFindings } from './test-report'

export interface TestCommand extends ScriptRun {
  reported: Reported
  /** The product's own script that it was, or `MAKE_TEST`. Missing: the check has started a test runner itself. */
  script?: string
}

/** Names for people, by the runner's name in its report. */
const NAMES: Record<string, string> = {
  vitest: 'Vitest',
  jest: 'Jest',
  mocha: 'Mocha',
  node: 'Node.js',
  playwright: 'Playwright',
}

const RULE = 'script.test'
const HINT = 'The log has the test runner’s output.'

/** Paths outside of the repository, or in an installed package. */
const FOREIGN_PATH = /^\.\.\/|(?:^|\/)node_modules\//

/** What some runners print when there are no tests. They write no report then. */
const NONE_FOUND = /no test(?: file)?s found/i

/** `otherFailures` have kept tests from running, and are in no report. */
export async function verdictOn(
  context: CheckContext,
  ran: TestCommand,
  otherFailures: readonly Found[] = [],
): Promise<Look> {
  const runs = ran.reported.tests
  const tool = [...new Set(runs.map(run => run.tool))].join(', ') || ran.config.tool
  const pathIn = await pathMapperFor(context.repo.root)
  const config = configWith(ran.config, runs, path => posix.join(context.repo.dir, pathIn(path) ?? ''))
  const report: TestReport = { testResults: runs.flatMap(run => run.testResults) }
  const files = [...new Set(report.testResults.map(({ name }) => pathIn(name) ?? ''))]
  if (files.length && files.every(path => FOREIGN_PATH.test(path))) return onlyForeign(tool, config, files)

  const counts = countsIn(report)
  const stats = statsOf(counts, files.length)
  const common = {
    tool,
    config,
    noun: 'failing tests',
    output: await reportOutput(context, ran, tool, report, stats),
  }
  const look: Pick<Look, 'ranFiles' | 'hasPassed'> = {
    ranFiles: files,
    hasPassed: passedIn(report, pathIn),
  }

  const failures = [...(await failuresIn(context, report, ran)), ...otherFailures]
  const hasFailed = failures.some(({ severity }) => severity !== 'low')
  const isBelowThreshold = !hasFailed && missesThreshold(context, ran, counts)
  const otherProblems =
    hasFailed || isBelowThreshold ? [] : await withPlaces(await brokenOff(context, ran, counts), context, ran)
  const findings = [...failures, ...otherProblems]
  if (findings.length) {
    // An error may have kept all tests from running, as that of their server.
    const hasRun = files.length > 0 || otherFailures.length > 0
    const isComplete = hasRun && !otherProblems.length && !counts.lost
    return { ...look, outcome: failedWith({ ...common, findings }, counts, isComplete) }
  }
  if (!runs.length) return judgeByFigures(context, ran, common)
  if (!counts.passed) return emptyLook(nothingPassed(tool, config, counts.total))

  if (isBelowThreshold) {
    stats.push({ label: 'Coverage', value: 'below its threshold', tone: 'warning' })
    context.log('All tests passed; a coverage threshold isn’t reached.', 'warn')
  }
  const skipped = counts.skipped ? `, ${counts.skipped} skipped` : ''
  const summary = `${plural(counts.passed, 'test')} passed in ${plural(files.length, 'file')}${skipped}`
  const passed: CheckOutcome = { ...common, hasLooked: true, status: 'passed', summary, findings: [] }
  const isOnly = runs.some(run => run.isOnly)
  const pickedFile = await fileWithPicked(context, report, isOnly)
  return { ...look, outcome: isOnly || pickedFile ? withPicked(passed, counts.skipped, pickedFile) : passed }
}

/** Whether all tests have passed, and the command has failed only because they don't cover enough of the code. */
const missesThreshold = ({ repo }: CheckContext, ran: TestCommand, { passed, lost }: Counts): boolean =>
  passed > 0 &&
  !lost &&
  ran.reported.tests.every(run => run.isDone) &&
  endedByItself(ran.result) &&
  ran.result.code !== 0 &&
  missesOnlyCoverage(repo, ran)

/** The figures of the reports, and one file with all of them. Without reports, the figures come from what the command has printed. */
async function reportOutput(
  { reports }: CheckContext,
  { reported, output, result }: TestCommand,
  tool: string,
  testReport: TestReport,
  stats: CheckStat[],
): Promise<CheckOutcome['output']> {
  const [firstRun] = reported.tests
  if (!firstRun) return { stats: scriptStats(output, result.code) }
  const name = `${firstRun.tool.replace(/\W+/g, '-')}.json`
  await writeReportsFile(reports, name, JSON.stringify(testReport))
  return { stats, files: [{ label: `${tool} report (JSON)`, path: report(name) }] }
}

// ── Failed ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** `isComplete`: the reports have the results of all tests. */
function failedWith(
  common: Pick<CheckOutcome, 'config' | 'findings' | 'output' | 'tool' | 'noun'>,
  counts: Counts,
  isComplete: boolean,
): CheckOutcome {
  const hasSetupProblem = common.findings.some(({ rule }) => isSetup(rule))
  const isOnlyFlaky = common.findings.every(({ severity }) => severity === 'low')
  return {
    ...common,
    hasLooked: isComplete && !hasSetupProblem,
    status: isOnlyFlaky ? 'needs_review' : 'failed',
    summary: failureSummary(common.findings, counts, hasSetupProblem),
  }
}

function failureSummary(
  findings: readonly Found[],
  { failed, flaky, total }: Counts,
  hasSetupProblem: boolean,
): string {
  const [first, ...others] = findings
  // A missing service may be the reason why all of the failed tests did so. Then that is said, and not how many they are.
  const isOnlySetup = hasSetupProblem && !others.length
  if (failed && !isOnlySetup) return `${failed} of ${plural(total, 'test')} failed`
  if (flaky === findings.length) return `${plural(flaky, 'test')} passed only when repeated`
  return others.length ? `${findings.length} problems outside the tests` : first!.title
}

async function failuresIn(
  context: CheckContext,
  report: TestReport,
  { reported: { tests: runs }, output }: TestCommand,
): Promise<Found[]> {
  const serviceIn = await servicesOf(context.repo)
  const allErrors = runs.flatMap(run => run.errors)
  const errors = allErrors.filter(error => !isSetupProblem(error))
  // A command may run the same tests twice, as for two browsers.
  const failedTests = distinct(await testFindings(context, report))
  const serverOutput = countsIn(report).total ? null : serverOutputIn(output)
  const place = await placeIn([serverOutput, ...errors].join('\n'), context.repo.root)
  const failures = errors.length
    ? [...failedTests, { ...errorsOutsideTests(errors, serverOutput), ...place }]
    : failedTests
  const messages = failures.map(({ fixHint, snippet }) => `${fixHint}\n${snippet}`)
  const missingServices = messages.flatMap(message => serviceIn(message) ?? [])
  return [
    ...failures.filter((_, index) => {
      const message = messages[index]!
      return serviceIn(message) === null && !isSetupProblem(message) && !lacksBrowser(message)
    }),
    // One finding stands for all tests that have failed because of the same thing that this computer lacks.
    ...(missingServices.length ? [needsService(missingServices)] : []),
    ...(messages.some(lacksBrowser) ? [needsBrowser()] : []),
    ...setupFindings([...allErrors, ...messages]),
  ]
}

/** `serverOutput` is what their server has printed, if these errors have kept all tests from running. Null: tests have run. */
const errorsOutsideTests = (errors: readonly string[], serverOutput: string | null): Found =>
  finding({
    severity: 'high',
    title: `${plural(errors.length, 'error')} outside the tests`,
    rule: 'test.unhandled',
    snippet: serverOutput ? tail(`${serverOutput}\n${errors[0]}`) : errors[0],
    fixHint:
      serverOutput === null
        ? 'Nothing waited for it (a timer, a promise, a server): a test may have passed because of it.'
        : 'It kept all tests from running. The log may say more.',
  })

/** Playwright puts its name for the server ahead of each line that this prints. */
const serverOutputIn = (output: string): string =>
  Array.from(output.matchAll(/^\[WebServer\] (.*)$/gm), ([, line]) => line).join('\n')

/** Says why a command hasn't run all tests to their end, though none has failed. Empty: it has. */
async function brokenOff(
  { repo, timeoutMs }: CheckContext,
  { result, output, reported }: TestCommand,
  { lost, passed, total }: Counts,
): Promise<Found[]> {
  const { tests: runs, watches } = reported
  const missing = missingProgram(result)
  if (missing) return [missing]
  if (result.timedOut) {
    return [failedRun(`The tests didn’t finish in ${minutesText(timeoutMs)}`, RULE, output, HINT)]
  }
  // A server that the tests needed may have been started by a watcher, too.
  if (watches && result.code !== 0 && !passed) {
    const hint = 'It starts the tests again whenever a file changes. Have the "test" script run them once.'
    return [failedRun(`The test command goes on until it’s stopped: ${watches}`, RULE, output, hint)]
  }
  if (lost) {
    return [
      finding({
        severity: 'high',
        title: `${plural(lost, 'test')} didn’t finish`,
        rule: 'test.unhandled',
        fixHint: `The test runner ended before them (${someOf(unfinishedIn(runs))}): the log may say why.`,
      }),
    ]
  }

  const brokenRun = runs.find(run => !run.isDone)
  const saysNone = NONE_FOUND.test(output)
  if (brokenRun && !saysNone) {
    const { tool } = brokenRun
    // Some runners break off before they have told their results, when what comes behind the tests fails.
    const hasRun = runs.length === 1 && (figuresIn(output)?.passed ?? 0) > 0
    const title = hasRun ? `${tool} failed after its tests` : `${tool} couldn’t run`
    return [failedRun(title, tool, output, 'The log has the test runner’s own message.')]
  }
  const foundNone = saysNone || runs.some(run => !run.testResults.length)
  // Without any tests, a runner ends as if it had failed. `nothingPassed` speaks of that. A runner that reports nothing
  // may have run some.
  const hasPassed = passed > 0 || (figuresIn(output)?.passed ?? 0) > 0
  if (result.code === 0 || (foundNone && !total && !hasPassed)) return []
  if (foundNone) {
    return [failedRun('A part of the test command finds no tests, and fails', RULE, output, HINT)]
  }

  if (lacksBrowser(output)) return [needsBrowser()]
  const service = (await servicesOf(repo))(output)
  if (service) return [needsService([service])]
  if (!hasPassed) return [failedRun('The test script failed', RULE, output, HINT)]
  if (namesOnlyThreshold({ output, reported })) {
    const hint = 'All tests that ran have passed. Whatever follows them in the command may not have run.'
    return [failedRun('A missed coverage threshold ended the test command', RULE, output, hint)]
  }
  return [failedRun('All tests passed, but the test command failed', RULE, output, HINT)]
}

/** Names the file that has failed, so that people and agents needn't search for it. */
async function withPlaces(
  problems: readonly Found[],
  { repo: { root } }: CheckContext,
  { output, result, reported }: TestCommand,
): Promise<Found[]> {
  const failed = reported.failedPrograms.find(({ code }) => code === result.code)
  const file = (await pathMapperFor(root))(failed?.program)
  const place = (await placeIn(output, root)) ?? (file && !FOREIGN_PATH.test(file) ? { file } : null)
  return problems.map(problem => (isSetup(problem.rule) || problem.file ? problem : { ...problem, ...place }))
}

/** The names of the files with tests that never ended. */
const unfinishedIn = (runs: readonly TestRun[]): string[] =>
  runs
    .flatMap(({ testResults }) => testResults)
    .filter(({ assertionResults = [] }) => assertionResults.some(({ status }) => status === 'lost'))
    .map(({ name }) => basename(name))

// ── Neither failed nor passed ────────────────────────────────────────────────────────────────────────────────────

/** No test has passed, and none has failed. `total` is the number of tests. */
const nothingPassed = (tool: string, config: CheckConfig, total: number): CheckOutcome =>
  total
    ? noTestRan(tool, config, total)
    : noTests(tool, config, {
        fixHint: `${NAMES[tool] ?? tool} is set up but finds no test files. Fix writes tests for the core logic, or dismiss to go on without them.`,
      })

/** The outcome when “.only” has kept some tests from running. */
const withPicked = (outcome: CheckOutcome, skipped: number, file: string | null): CheckOutcome => {
  const title = `“.only” keeps ${skipped ? plural(skipped, 'test') : 'other tests'} from running`
  const fixHint = 'Take “.only” out of the tests, so that all of them run.'
  return {
    ...outcome,
    ...singleFinding(finding({ severity: 'medium', title, file, rule: 'test.only', fixHint })),
  }
}

/** The tests that have run belong to an installed package, or to another project above this one. */
const onlyForeign = (tool: string, config: CheckConfig, files: readonly string[]): Look =>
  emptyLook(
    noTests(tool, config, {
      title: 'The tests that ran aren’t the product’s',
      fixHint: `They stand in another folder: ${someOf(files)}. Fix has ${NAMES[tool] ?? tool} run those of the repository, or dismiss to go on without them.`,
    }),
  )

/**
 * Judges by figures as "3 passed" in the output, for runners that write no report. Lines that the scripts themselves
 * print don't count, as of "echo 3 passed".
 */
function judgeByFigures(
  { repo }: CheckContext,
  { output, result }: TestCommand,
  common: Pick<CheckOutcome, 'tool' | 'config' | 'output'>,
): Look {
  const scripts = [...Object.values(repo.node?.scripts ?? {}), repo.makeTest].join('\n')
  const printed = output.split('\n').filter(line => !scripts.includes(line.trim()))
  const figures = figuresIn(printed.join('\n'))
  if (figures?.failed) {
    const title = `${plural(figures.failed, 'test')} failed, and the test command ends as if all had passed`
    const problem = failedRun(title, RULE, output, 'What comes behind the test runner hides how it ended.')
    return { outcome: { ...common, ...singleFinding({ ...problem, severity: 'medium' }) } }
  }
  if (figures?.passed) {
    return {
      outcome: {
        ...common,
        hasLooked: true,
        status: 'passed',
        summary: 'The test script passed',
        findings: [],
      },
      // Nothing says which tests have run, so all whose file is still there count as passed.
      hasPassed: (_, hasMoved) => !hasMoved,
    }
  }
  if (result.code !== 0) {
    const fixHint =
      'The test command finds none, and fails because of that. Fix writes tests for the core logic, or dismiss to go on without them.'
    return emptyLook({ ...noTests(common.tool!, common.config, { fixHint }), output: common.output })
  }
  return emptyLook({
    ...noTests(common.tool!, common.config, {
      title: 'Nothing shows that a test ran',
      fixHint:
        'The test command ended well, but it has no results that Plovin knows. Fix has it run the tests with a runner that reports them. If it does run them, dismiss this: that counts for later runs, too.',
    }),
    output: common.output,
  })
}

// ── Counted ──────────────────────────────────────────────────────────────────────────────────────────────────────

interface Counts {
  total: number
  passed: number
  /** Out of those that have passed: they had to be repeated. */
  flaky: number
  failed: number
  skipped: number
  /** Tests that have begun and never ended. */
  lost: number
}

function countsIn({ testResults }: TestReport): Counts {
  const statuses = testResults.flatMap(({ assertionResults = [] }) =>
    assertionResults.map(({ status }) => status),
  )
  const count = (wanted: string) => statuses.filter(status => status === wanted).length
  const total = statuses.length
  const flaky = count('flaky')
  const passed = count('passed') + flaky
  const failed = count('failed')
  const lost = count('lost')
  return { total, passed, flaky, failed, lost, skipped: total - passed - failed - lost }
}

const statsOf = ({ total, passed, failed, skipped }: Counts, files: number): CheckStat[] => [
  { label: 'Tests', value: String(total), tone: null },
  { label: 'Passed', value: String(passed), tone: 'success' },
  { label: 'Failed', value: String(failed), tone: failed ? 'danger' : null },
  { label: 'Skipped', value: String(skipped), tone: null },
  { label: 'Files', value: String(files), tone: null },
]

/** The label of a setting of the check: a file with settings of Playwright whose tests have all run. */
export const UI_TESTS = 'UI tests'

/** Names the runners with their versions: "Vitest 4.1.12, Node.js 20.20.2". `pathOf` answers the path in the repository. */
function configWith(
  config: CheckConfig,
  runs: readonly TestRun[],
  pathOf: (path: string) => string,
): CheckConfig {
  const named = runs.map(({ tool, version }) => [NAMES[tool] ?? tool, version].filter(Boolean).join(' '))
  if (!runs.length) return config
  const uiTests = runs.flatMap(({ ui, isDone, isOnly, testResults }) => {
    const { total, lost } = countsIn({ testResults })
    const isWhole = isDone && !isOnly && total > 0 && !lost
    return ui?.runsAll && isWhole ? { label: UI_TESTS, value: pathOf(ui.config) } : []
  })
  return {
    ...config,
    tool: [...new Set(named)].join(', '),
    version: runs[0]!.version,
    settings: [...config.settings, ...uiTests],
  }
}
