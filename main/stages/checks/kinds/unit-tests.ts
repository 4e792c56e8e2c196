// The product's own unit tests: by Vitest or Jest, whose reports say what failed, or by its "test" script.

import { rm } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { CHECK_NAME } from '../../build'
import type { Found } from '../../common/records'
import { plural } from '../../common/text'
import type { CheckContext, CheckDefinition } from '../definition'
import { finding } from '../findings/finding'
import { MISSING_RULE } from '../findings/rules'
import { pathsIn } from '../findings/source'
import { someOf } from '../findings/words'
import { configOf, emptyOutput, report } from '../outcome'
import type { CheckConfig, CheckOutcome } from '../records'
import { commandLine, localBin, versionOf } from '../repository/commands'
import type { RepoFacts } from '../repository/records'
import { inPackages } from './in-packages'
import type { Look } from './languages'
import { goTest, languageOf, pytest } from './languages'
import { noneRan, noTests, nothing } from './no-tests'
import { failedRun, outputOf, runScript } from './script'
import { passedIn, readTestReport, type TestReport, testFindings } from './test-report'
import { byScript } from './test-script'

interface Runner {
  tool: 'vitest' | 'jest'
  name: string
  /** Ahead of all options. */
  command: readonly string[]
  /** All tests run, also when the product's own settings stop at the first that fails. */
  args: readonly string[]
  config(repo: RepoFacts): string | null
}

const RUNNERS: readonly Runner[] = [
  {
    ...{ tool: 'vitest', name: 'Vitest', config: ({ vitestConfig }) => vitestConfig },
    command: ['run'],
    args: ['--reporter=default', '--reporter=json', '--bail=0'],
  },
  {
    ...{ tool: 'jest', name: 'Jest', config: ({ jestConfig }) => jestConfig },
    command: [],
    args: ['--ci', '--json', '--bail=0'],
  },
]

/** What npm writes into a new package.json. */
const NPM_DEFAULT_TEST = /no test specified/i

/** The product's other tests, which other checks run. */
const OTHER_TESTS = /\b(?:playwright|cypress|wdio|nightwatch)\b/

const TEST_SCRIPTS = ['test', 'test:unit', 'unit', 'test:run', 'test:ci']

export const unitTests: CheckDefinition = {
  key: 'unit',
  name: CHECK_NAME.unit,
  toolId: 'lint_typecheck',
  tool: repo =>
    languageOf(repo, { python: 'pytest', go: 'go test' }) ??
    (repo.node?.deps.has('jest') && !repo.node.deps.has('vitest') ? 'jest' : 'vitest'),
  run: given =>
    inPackages(
      { ...given, exec: endingWhoStays(given.exec) },
      {
        has: async repo => (await waysFor(repo)).length > 0,
        look,
        none: noRunner,
        languages: [pytest, goTest],
        script: 'test',
        lacking: 'Without tests',
      },
    ),
}

interface Way {
  runner: Runner | null
  /** The runner itself, or the product's script that calls it. */
  program: string | null
  script: string | null
}

/** "jest --watchAll", as some frameworks begin a product: it would go on until the time limit. */
const WATCHES = /(?<!no-)\bwatch(?:All)?\b(?![= ]false)|--ui\b/

/** The product knows best how its tests are run. By itself, a runner may take others' tests for its own. */
async function waysFor(repo: RepoFacts): Promise<Way[]> {
  const scripts = repo.node?.scripts ?? {}
  const calling = TEST_SCRIPTS.find(name => calledBy(scripts[name] ?? ''))
  const ways: Way[] = calling ? [{ runner: calledBy(scripts[calling]!), program: null, script: calling }] : []
  for (const runner of calling ? [] : RUNNERS) {
    const program = repo.node?.deps.has(runner.tool) ? await localBin(repo, runner.tool) : null
    if (program) ways.push({ runner, program, script: null })
  }
  const own = scripts.test ?? ''
  const isUsable = own && !NPM_DEFAULT_TEST.test(own) && !OTHER_TESTS.test(own)
  if (!calling && isUsable && !(ways.length && WATCHES.test(own)))
    ways.unshift({ runner: null, program: null, script: 'test' })
  return ways
}

/** Words before the runner's own name: "cross-env TZ=UTC npx vitest run" */
const BEFORE = /=|^(?:cross-env|npx|bunx|pnpm|yarn|exec)$/

/** The one that the script's last command calls: it takes more options. */
function calledBy(script: string): Runner | null {
  const last = script.split('&&').at(-1)!.trim()
  if (/[|;<>&]|watch|--ui\b|outputFile/.test(last)) return null
  const program = last.split(/\s+/).find(word => !BEFORE.test(word))
  return RUNNERS.find(({ tool }) => tool === program) ?? null
}

/** What a script doesn't prove, the runner by itself may. */
async function look(context: CheckContext): Promise<Look> {
  let found: Look | null = null
  for (const way of await waysFor(context.repo)) {
    found = way.runner ? await byRunner(context, way.runner, way) : await byScript(context)
    if (!found.isEmpty) return found
  }
  return found!
}

async function byRunner(context: CheckContext, runner: Runner, { program, script }: Way): Promise<Look> {
  const { repo, reports, timeoutMs } = context
  const { tool, name } = runner
  const reportName = `${tool}.json`
  const file = join(reports, reportName)
  await rm(file, { recursive: true, force: true })
  // Vitest refuses to be told twice.
  const isTold = script !== null && /\s--bail\b/.test(repo.node!.scripts[script]!)
  const own = isTold ? runner.args.filter(arg => !arg.startsWith('--bail')) : runner.args
  const args = [...(script ? [] : runner.command), ...own, `--outputFile=${file}`]
  const binary = program ?? (await localBin(repo, tool))
  const [version, { result, config: called }] = await Promise.all([
    binary ? versionOf(context, binary) : null,
    script
      ? runScript(context, script, name, args)
      : context.exec(program!, args, { timeoutMs }).then(result => ({ result, config: null })),
  ])
  const configFile = runner.config(repo)
  const config = configOf(context, version ? `${name} ${version}` : name, {
    version,
    command: called?.command ?? commandLine(program!, args),
    files: configFile ? [configFile] : [],
    settings: called?.settings ?? [],
  })
  const output = outputOf(result)
  const read = await readTestReport(file)
  if (read ? isEmpty(read) : /no test(?: file)?s found/i.test(output))
    return nothing(
      noTests(tool, config, {
        fixHint: `${name} is set up but finds no test files. Fix writes tests for the core logic, or dismiss to go on without them.`,
      }),
    )
  if (!read) {
    const title = `${tool} couldn’t run`
    const found = failedRun(title, tool, output, 'The log has the test runner’s own message.')
    return {
      covers: () => false,
      outcome: {
        ...{ looked: false, status: 'failed', summary: title, tool, findings: [found] },
        ...{ output: emptyOutput(), config },
      },
    }
  }
  const findings = [...(await testFindings(context, read)), ...(result.code ? strayErrors(output) : [])]
  const outcome = outcomeOf(read, findings, tool, config, report(reportName))
  if (result.code && outcome.status === 'passed') {
    const value = `${result.code}`
    outcome.output.stats.push({ label: 'Exit code', value, tone: 'danger' })
    context.log(
      `All tests passed, and the command ended with ${value} all the same: a threshold, a clean-up or a script behind them failed.`,
      'warn',
    )
  }
  const pathIn = await pathsIn(repo.root)
  const files = read.testResults.map(({ name, testFilePath }) => pathIn(name || testFilePath) ?? '')
  if (files.every(path => NOT_OURS.test(posix.join(repo.dir, path))))
    return nothing(
      noTests(tool, config, {
        title: 'The tests that ran aren’t the product’s',
        fixHint: `They stand in another folder: ${someOf(files)}. Fix has ${name} run those of the repository, or dismiss to go on without them.`,
      }),
    )
  return {
    outcome,
    hasPassed: passedIn(read, pathIn),
    covers: ({ dir }) => files.some(path => path.startsWith(`${posix.relative(repo.dir, dir)}/`)),
  }
}

/** Outside of the repository, or in what was installed. */
const NOT_OURS = /^\.\.\/|(?:^|\/)node_modules\//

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

function noRunner(context: CheckContext): CheckOutcome {
  const { elsewhere } = context.repo
  const runner = languageOf(context.repo, { python: 'pytest', go: 'go test' })
  if (runner)
    return noTests(runner, configOf(context, runner), {
      fixHint:
        'The repository has no tests. Fix writes some for the core logic, or dismiss to go on without them.',
      rule: `${MISSING_RULE}.tests.${languageOf(context.repo, { python: 'python', go: 'go' })}`,
    })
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
