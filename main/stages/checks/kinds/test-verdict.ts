// What the tests that a command has run say of the product. Reports tell which ran, failed and were left out, the exit code whether all
// parts of the command ended well: green needs both. Words that were printed count only where nothing has reported.

import { basename } from 'node:path'
import { plural } from '../../../../common/amounts'
import { isSetup } from '../../../../common/finding-rules'
import { someOf } from '../../../../common/texts'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { pathMapperFor } from '../findings/source'
import { distinct, minutesText } from '../findings/words'
import { report, singleFinding } from '../outcome'
import type { CheckConfig, CheckOutcome, CheckStat } from '../records'
import { writeReportsFile } from '../repository/reports'
import { figuresIn } from './figures'
import type { Look } from './look'
import { emptyLook, noTestRan, noTests } from './no-tests'
import type { Reported, TestRun } from './reported'
import { failedRun, type ScriptRun, scriptStats } from './script'
import { needsService, servicesOf } from './services'
import { hasPickedTests, passedIn, type TestReport, testFindings } from './test-report'

export interface TestCommand extends ScriptRun {
  reported: Reported
}

const NAMES: Record<string, string> = { vitest: 'Vitest', jest: 'Jest', mocha: 'Mocha', node: 'Node.js' }

const RULE = 'script.test'
const HINT = 'The log has the test runner’s output.'

/** Outside of the repository, or in what was installed. */
const NOT_OURS = /^\.\.\/|(?:^|\/)node_modules\//

/** As some runners say it in place of a report. */
const NONE_FOUND = /no test(?: file)?s found/i

/** `others` have kept tests from running, and no report has them. */
export async function verdictOn(
  context: CheckContext,
  ran: TestCommand,
  others: readonly Found[] = [],
): Promise<Look> {
  const { tests: runs, missesCoverage: isBelow } = ran.reported
  const tool = [...new Set(runs.map(run => run.tool))].join(', ') || ran.config.tool
  const config = configWith(ran.config, runs)
  const whole: TestReport = { testResults: runs.flatMap(run => run.testResults) }
  const pathIn = await pathMapperFor(context.repo.root)
  const files = [...new Set(whole.testResults.map(({ name }) => pathIn(name) ?? ''))]
  if (files.length && files.every(path => NOT_OURS.test(path))) return foreign(tool, config, files)
  const counts = countsIn(whole)
  const stats = statsOf(counts, files.length)
  const name = `${runs[0]?.tool.replace(/\W+/g, '-')}.json`
  if (runs.length) await writeReportsFile(context.reports, name, JSON.stringify(whole))
  const common = {
    tool,
    config,
    noun: 'failing tests',
    output: runs.length
      ? { stats, files: [{ label: `${tool} report (JSON)`, path: report(name) }] }
      : { stats: scriptStats(ran.output, ran.result.code) },
  }
  const look: Pick<Look, 'ranFiles' | 'hasPassed'> = { ranFiles: files, hasPassed: passedIn(whole, pathIn) }

  const failures = [...(await failuresIn(context, whole, runs)), ...others]
  const findings = failures.length ? failures : await brokenOff(context, ran, counts)
  if (findings.length) {
    const isWhole = failures.length > 0 && !counts.lost
    return { ...look, outcome: failedWith({ ...common, findings }, counts, isWhole) }
  }
  if (!runs.length) return byWords(context, ran, common)
  if (!counts.passed) {
    return emptyLook(
      counts.total
        ? noTestRan(tool, config, counts.total)
        : noTests(tool, config, {
            fixHint: `${NAMES[tool] ?? tool} is set up but finds no test files. Fix writes tests for the core logic, or dismiss to go on without them.`,
          }),
    )
  }
  if (isBelow) {
    stats.push({ label: 'Coverage', value: 'below its threshold', tone: 'warning' })
    context.log('All tests passed; a coverage threshold isn’t reached.', 'warn')
  }
  const good = `${plural(counts.passed, 'test')} passed in ${plural(files.length, 'file')}${counts.skipped ? `, ${counts.skipped} skipped` : ''}`
  const passed: CheckOutcome = { ...common, hasLooked: true, status: 'passed', summary: good, findings: [] }
  const picked = runs.some(run => run.isOnly) || (await hasPickedTests(context, whole))
  return { ...look, outcome: picked ? withPicked(passed, counts.skipped) : passed }
}

// ── Red ──────────────────────────────────────────────────────────────────────────────────────────────────────────

function failedWith(
  common: Pick<CheckOutcome, 'config' | 'findings' | 'output' | 'tool' | 'noun'>,
  { failed, total }: Counts,
  isWhole: boolean,
): CheckOutcome {
  const { findings } = common
  const needs = findings.some(({ rule }) => isSetup(rule))
  const summary =
    failed && !(needs && findings.length === 1)
      ? `${failed} of ${plural(total, 'test')} failed`
      : findings.length > 1
        ? `${findings.length} problems outside the tests`
        : findings[0]!.title
  return { ...common, hasLooked: isWhole && !needs, status: 'failed', summary }
}

async function failuresIn(
  context: CheckContext,
  whole: TestReport,
  runs: readonly TestRun[],
): Promise<Found[]> {
  const serviceIn = await servicesOf(context.repo)
  const errors = runs.flatMap(run => run.errors)
  // A command may run the same tests twice, as for two browsers.
  const all = [...distinct(await testFindings(context, whole)), ...(errors.length ? [stray(errors)] : [])]
  const services = all.map(({ fixHint, snippet }) => serviceIn(`${fixHint}\n${snippet}`))
  const missing = services.filter(service => service !== null)
  return [
    ...all.filter((_, at) => services[at] === null),
    // All that fail for the same reason are mended together, and not in the code.
    ...(missing.length ? [needsService(missing)] : []),
  ]
}

const stray = (errors: readonly string[]): Found =>
  finding({
    severity: 'high',
    title: `${plural(errors.length, 'error')} outside the tests`,
    rule: 'test.unhandled',
    snippet: errors[0],
    fixHint: 'Nothing waited for it (a timer, a promise, a server): a test may have passed because of it.',
  })

/** No test has failed, and not everything has run to its end. */
async function brokenOff(
  { repo, timeoutMs }: CheckContext,
  { result, output, reported: { tests: runs, watches } }: TestCommand,
  { lost, passed, total }: Counts,
): Promise<Found[]> {
  const failed = (title: string, hint = HINT) => [failedRun(title, RULE, output, hint)]
  if (result.timedOut) return failed(`The tests didn’t finish in ${minutesText(timeoutMs)}`)
  if (watches) {
    return failed(
      `The test command goes on until it’s stopped: ${watches}`,
      'It starts the tests again whenever a file changes. Have the "test" script run them once.',
    )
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
  const broken = runs.find(run => !run.isDone)
  const hasNone = !total && NONE_FOUND.test(output)
  if (!hasNone && broken) {
    return [
      failedRun(
        `${broken.tool} couldn’t run`,
        broken.tool,
        output,
        'The log has the test runner’s own message.',
      ),
    ]
  }
  if (result.code === 0 || (hasNone && broken)) return []
  const service = (await servicesOf(repo))(output)
  if (service) return [needsService([service])]
  return failed(passed ? 'All tests passed, but the test command failed' : 'The test command failed')
}

const unfinishedIn = (runs: readonly TestRun[]): string[] =>
  runs
    .flatMap(({ testResults }) => testResults)
    .filter(({ assertionResults = [] }) => assertionResults.some(({ status }) => status === 'lost'))
    .map(({ name }) => basename(name))

// ── Neither red nor green ────────────────────────────────────────────────────────────────────────────────────────

const withPicked = (outcome: CheckOutcome, skipped: number): CheckOutcome => {
  const title = `“.only” keeps ${skipped ? plural(skipped, 'test') : 'other tests'} from running`
  const fixHint = 'Take “.only” out of the tests, so that all of them run.'
  return { ...outcome, ...singleFinding(finding({ severity: 'medium', title, rule: 'test.only', fixHint })) }
}

const foreign = (tool: string, config: CheckConfig, files: readonly string[]): Look =>
  emptyLook(
    noTests(tool, config, {
      title: 'The tests that ran aren’t the product’s',
      fixHint: `They stand in another folder: ${someOf(files)}. Fix has ${NAMES[tool] ?? tool} run those of the repository, or dismiss to go on without them.`,
    }),
  )

/** Runners that nobody here knows print their figures. What a script itself has written there is none. */
function byWords(
  { repo }: CheckContext,
  { output }: TestCommand,
  common: Pick<CheckOutcome, 'tool' | 'config' | 'output'>,
): Look {
  const scripts = Object.values(repo.node?.scripts ?? {}).join('\n')
  const printed = output.split('\n').filter(line => !scripts.includes(line.trim()))
  const figures = figuresIn(printed.join('\n'))
  if (figures?.failed) {
    const title = `${plural(figures.failed, 'test')} failed, and the test command ends as if all had passed`
    const found = failedRun(title, RULE, output, 'What comes behind the test runner hides how it ended.')
    return { outcome: { ...common, ...singleFinding({ ...found, severity: 'medium' }) } }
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
      // The script may not name the tests: all that are still there have passed.
      hasPassed: (_, hasMoved) => !hasMoved,
    }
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
  failed: number
  skipped: number
  /** Tests whose worker has ended before them. */
  lost: number
}

function countsIn({ testResults }: TestReport): Counts {
  const all = testResults.flatMap(({ assertionResults = [] }) => assertionResults.map(({ status }) => status))
  const count = (...statuses: string[]) => all.filter(status => statuses.includes(status)).length
  const total = all.length
  const passed = count('passed')
  const failed = count('failed')
  const lost = count('lost')
  return { total, passed, failed, lost, skipped: total - passed - failed - lost }
}

const statsOf = ({ total, passed, failed, skipped }: Counts, files: number): CheckStat[] => [
  { label: 'Tests', value: String(total), tone: null },
  { label: 'Passed', value: String(passed), tone: 'success' },
  { label: 'Failed', value: String(failed), tone: failed ? 'danger' : null },
  { label: 'Skipped', value: String(skipped), tone: null },
  { label: 'Files', value: String(files), tone: null },
]

/** "Vitest 4.1.12, Node.js 20.20.2" */
function configWith(config: CheckConfig, runs: readonly TestRun[]): CheckConfig {
  const named = runs.map(({ tool, version }) => [NAMES[tool] ?? tool, version].filter(Boolean).join(' '))
  return runs.length ? { ...config, tool: [...new Set(named)].join(', '), version: runs[0]!.version } : config
}
