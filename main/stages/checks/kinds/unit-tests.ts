// The product's own unit tests: by Vitest or Jest, whose reports say what failed, or by its "test" script.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { CHECK_NAME } from '../../build'
import { plural } from '../../common/text'
import { type Found, finding } from '../findings/finding'
import { MISSING_RULE } from '../findings/rules'
import { configOf, emptyOutput, report } from '../outcome'
import type { CheckConfig, CheckContext, CheckDefinition, CheckOutcome } from '../records'
import { commandLine, localBin, versionOf } from '../repository/commands'
import type { RepoFacts } from '../repository/records'
import { failedRun, outputOf, scriptOutcome } from './script'
import { readTestReport, type TestReport, testFindings } from './test-report'

interface Runner {
  tool: 'vitest' | 'jest'
  name: string
  /** All tests run, also when the product's own settings stop at the first that fails. */
  args: readonly string[]
  config(repo: RepoFacts): string | null
}

const RUNNERS: readonly Runner[] = [
  {
    ...{ tool: 'vitest', name: 'Vitest', config: ({ vitestConfig }) => vitestConfig },
    args: ['run', '--reporter=default', '--reporter=json', '--bail=0'],
  },
  {
    ...{ tool: 'jest', name: 'Jest', config: ({ jestConfig }) => jestConfig },
    args: ['--ci', '--json', '--bail=0'],
  },
]

/** What npm writes into a new package.json. */
const NPM_DEFAULT_TEST = /no test specified/i

/** These set the test runner up as they call it: by itself, it couldn't read the product. */
const FRAMEWORK_TEST = /^(?:npx )?(?:ng|react-scripts|craco|vue-cli-service)\b/

export const unitTests: CheckDefinition = {
  key: 'unit',
  name: CHECK_NAME.unit,
  toolId: 'lint_typecheck',
  tool: ({ node }) => (node?.deps.has('jest') && !node.deps.has('vitest') ? 'jest' : 'vitest'),
  async run(given) {
    const context = { ...given, exec: endingWhoStays(given.exec) }
    const { repo } = context
    const script = repo.node?.scripts.test ?? ''
    for (const runner of FRAMEWORK_TEST.test(script) ? [] : RUNNERS) {
      const program = repo.node?.deps.has(runner.tool) ? await localBin(repo, runner.tool) : null
      if (program) return byRunner(context, runner, program)
    }
    return script && !NPM_DEFAULT_TEST.test(script) ? byScript(context) : noRunner(context)
  },
}

async function byRunner(context: CheckContext, runner: Runner, program: string): Promise<CheckOutcome> {
  const { repo, reports, timeoutMs } = context
  const { tool, name } = runner
  const reportName = `${tool}.json`
  const file = join(reports, reportName)
  await rm(file, { recursive: true, force: true })
  const args = [...runner.args, `--outputFile=${file}`]
  const [version, result] = await Promise.all([
    versionOf(context, program),
    context.exec(program, args, { timeoutMs }),
  ])
  const configFile = runner.config(repo)
  const config = configOf(context, version ? `${name} ${version}` : name, {
    version,
    command: commandLine(program, args),
    files: configFile ? [configFile] : [],
  })
  const output = outputOf(result)
  const read = await readTestReport(file)
  if (read ? isEmpty(read) : /no test(?: file)?s found/i.test(output))
    return noTests(tool, config, {
      fixHint: `${name} is set up but finds no test files. Fix writes tests for the core logic, or dismiss to go on without them.`,
    })
  if (!read) {
    const title = `${tool} couldn’t run`
    const found = failedRun(title, tool, output, 'The log has the test runner’s own message.')
    return {
      ...{ looked: false, status: 'failed', summary: title, tool, findings: [found] },
      ...{ output: emptyOutput(), config },
    }
  }
  const findings = [...(await testFindings(context, read)), ...(result.code ? strayErrors(output) : [])]
  return outcomeOf(read, findings, tool, config, report(reportName))
}

/** A server that a test has left open keeps Jest from ending. Its report is complete by then. */
const STAYS = /^Jest did not exit/
const STAYS_MS = 10_000

const endingWhoStays =
  (exec: CheckContext['exec']): CheckContext['exec'] =>
  async (program, args, options) => {
    const stays = new AbortController()
    let timer: NodeJS.Timeout | undefined
    const onLine = (text: string) => {
      if (STAYS.test(text)) timer ??= setTimeout(() => stays.abort(), STAYS_MS)
    }
    try {
      return await exec(program, args, { ...options, onLine, signal: stays.signal })
    } finally {
      clearTimeout(timer)
    }
  }

const isEmpty = ({ numTotalTests, testResults }: TestReport) =>
  !numTotalTests && !testResults.some(({ status }) => status === 'failed')

/** What is thrown after a test's end fails no test, and Vitest's report doesn't have it. */
function strayErrors(output: string): Found[] {
  const count = Number(/^[ \t]*Errors[ \t]+(\d+) errors?$/m.exec(output)?.[1] ?? 0)
  if (!count) return []
  const [, ...errors] = output.split(/^⎯+ (?:Uncaught|Unhandled) (?!Errors)[\w ]+ ⎯+$/m)
  return [
    finding({
      severity: 'high',
      title: `${plural(count, 'error')} outside the tests`,
      rule: 'test.unhandled',
      snippet: errors[0]?.trim(),
      fixHint: 'Nothing waited for it (a timer, a promise, a server): a test may have passed because of it.',
    }),
  ]
}

function outcomeOf(
  read: TestReport,
  found: Found[],
  tool: string,
  config: CheckConfig,
  path: string,
): CheckOutcome {
  const { numTotalTests: total = 0, numPassedTests: passed = 0, numFailedTests: failed = 0 } = read
  const { numPendingTests: skipped = 0, numTodoTests: todo = 0, testResults } = read
  // Their worker has ended before them.
  const lost = total - passed - failed - skipped - todo
  const findings = lost > 0 && !found.length ? [unfinished(lost)] : found
  const files = testResults.length
  if (!findings.length && !passed) return noneRan(tool, config, total)
  const good = `${plural(passed, 'test')} passed in ${plural(files, 'file')}${skipped ? `, ${skipped} skipped` : ''}`
  return {
    looked: lost <= 0,
    status: findings.length ? 'failed' : 'passed',
    summary: failed
      ? `${failed} of ${plural(total, 'test')} failed`
      : findings.length === 1
        ? findings[0]!.title
        : findings.length
          ? `${findings.length} problems outside the tests`
          : good,
    sub: findings.length ? plural(findings.length, 'finding') : null,
    tool,
    findings,
    what: 'failing tests',
    output: {
      ...emptyOutput(),
      stats: [
        { label: 'Tests', value: String(total), tone: null },
        { label: 'Passed', value: String(passed), tone: 'success' },
        { label: 'Failed', value: String(failed), tone: failed ? 'danger' : null },
        { label: 'Skipped', value: String(skipped), tone: null },
        { label: 'Files', value: String(files), tone: null },
      ],
      files: [{ label: `${tool} report (JSON)`, path }],
    },
    config,
  }
}

const unfinished = (count: number): Found =>
  finding({
    severity: 'high',
    title: `${plural(count, 'test')} didn’t finish`,
    rule: 'test.unhandled',
    fixHint: 'The test runner ended before them: the log may say why.',
  })

async function byScript(context: CheckContext): Promise<CheckOutcome> {
  const tool = `${context.repo.node!.pm} test`
  const outcome = await scriptOutcome(context, 'test', {
    ...{ tool, passed: 'The test script passed', failed: 'The test script failed' },
    hint: 'The log has the test runner’s output.',
    hasWorked: output => !NONE.test(output) || SOME.test(output),
  })
  const { config, output } = outcome
  const total = output.stats.find(({ label }) => label === 'Tests')?.value
  return outcome.status === 'needs_review'
    ? { ...noneRan(tool, config, Number(total ?? 0)), output }
    : outcome
}

/** As Node's own test runner, Jest, Vitest and Mocha say it. Each part of a repository may have tests of its own. */
const NONE =
  /^[ \t]*[ℹ#] pass 0\b|^[ \t]*0 passing\b|no test(?: file)?s found|^[ \t]*Tests:? .*\b(?:skipped|todo)\b/im
const SOME = /^[ \t]*[ℹ#] pass [1-9]|\b[1-9]\d* pass(?:ed|ing)\b/m

const noneRan = (tool: string, config: CheckConfig, total: number) =>
  noTests(tool, config, {
    title: 'No unit test ran',
    fixHint: total
      ? `${total === 1 ? 'The only test is' : `All ${total} tests are`} skipped. Fix makes them run again, or dismiss to go on without them.`
      : 'The test script finds no tests. Fix writes tests for the core logic, or dismiss to go on without them.',
  })

function noRunner(context: CheckContext): CheckOutcome {
  const { elsewhere } = context.repo
  const config = configOf(context, 'vitest', {
    settings: [{ label: 'Looked for', value: 'vitest, jest, a "test" script' }],
  })
  return noTests(
    'vitest',
    config,
    elsewhere
      ? {
          title: 'Nothing at the root of the repository runs its unit tests',
          fixHint: `Fix adds a "test" script to package.json that runs all that there are (see ${elsewhere}), or dismiss to go on without them.`,
        }
      : {
          fixHint:
            'The repository has no test runner (Vitest or Jest) and no "test" script. Fix adds Vitest with tests for the core logic, or dismiss to go on without them.',
        },
  )
}

const noTests = (tool: string, config: CheckConfig, { title, fixHint }: Partial<Found>): CheckOutcome => ({
  looked: false,
  status: 'needs_review',
  summary: title ?? 'No unit tests in the repository',
  sub: '1 finding',
  tool,
  findings: [
    finding({ severity: 'medium', title: title ?? 'No unit tests', rule: `${MISSING_RULE}.tests`, fixHint }),
  ],
  output: emptyOutput(),
  config,
})
