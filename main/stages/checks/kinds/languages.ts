// Products in Python and Go are checked by their languages' own tools, beside what their package.json may have.

import { rm } from 'node:fs/promises'
import { devNull } from 'node:os'
import { delimiter, join, posix } from 'node:path'
import { objectIn } from '../../../../common/json'
import { OS } from '../../../core/platform'
import { executableNames, isExecutable, which } from '../../../core/process'
import { readInside } from '../../../git'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding, setupFinding } from '../findings/finding'
import { configOf, singleFinding } from '../outcome'
import { commandLine } from '../repository/commands'
import { isInFolder } from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { listFiles, TRACKED_AND_NEW } from '../repository/sources'
import type { Language, Look } from './look'
import { SUITE_RULE } from './lost-tests'
import { type TestRun, withReports } from './reported'
import { judgeScript, outputOf, type ScriptCheck, type ScriptRun } from './script'
import { type TestCommand, verdictOn } from './test-verdict'

/** What stands for the language of a product that has no package.json. Null: it has one, or is in another language. */
export const languageOf = (
  { node, python, goModule: go }: Pick<RepoFacts, 'node' | 'python' | 'goModule'>,
  names: { python: string; go: string },
): string | null => {
  // A package.json comes first: a product that has one gets null, even with Python or Go beside
  // it.
  if (node) return null
  // With both Python and a Go module, Python gives the name.
  if (python) return names.python
  return go && names.go
}

/**
 * words('ruff', 'found no problems') gives "ruff found no problems" for a pass and "ruff failed"
 * otherwise.
 */
const words = (tool: string, work: string): ScriptCheck => ({
  tool,
  passed: `${tool} ${work}`,
  failed: `${tool} failed`,
  hint: `The log has the output of ${tool}.`,
  listsProblems: true,
})

/**
 * After "--" a pattern can't be taken for an option. No list at all counts like an empty one.
 */
const hasFiles = async (context: CheckContext, ...patterns: string[]): Promise<boolean> =>
  !!(await listFiles(context, ...TRACKED_AND_NEW, '--', ...patterns))?.length

// ── Python ───────────────────────────────────────────────────────────────────────────────────────────────────────

const VENV = OS.family === 'windows' ? 'Scripts' : 'bin'

/** From the product's own environment, from its package manager, or else from this computer. */
async function pythonTool({ repo, env }: CheckContext, tool: string): Promise<[string, string[]] | null> {
  const { root, dir, python } = repo
  // Goes up from the package to the repository's root, nearest folder first, and no further:
  // "apps/web" has two parts, so it yields three levels with two names each, six folders in all.
  const folders = ['', ...dir.split('/').filter(Boolean)].flatMap((_, up) =>
    ['.venv', 'venv'].map(name => join(root, '../'.repeat(up), name, VENV)),
  )
  for (const file of folders.flatMap(folder =>
    executableNames(tool, OS.family, {}).map(name => join(folder, name)),
  )) {
    if (await isExecutable(file)) return [file, []]
  }
  // The manager starts the tool itself, so pytest becomes its command "run pytest". The arguments
  // of the tool have to follow these words.
  const manager = python?.manager && (await which(python.manager, env))
  if (manager) return [manager, ['run', tool]]
  // Many computers have Python only as python3, so that name is tried for python alone. Null tells
  // the caller that the tool is nowhere.
  const file = (await which(tool, env)) ?? (tool === 'python' ? await which('python3', env) : null)
  return file ? [file, []] : null
}

async function runPython(
  context: CheckContext,
  tool: string,
  args: readonly string[],
  env = context.env,
): Promise<ScriptRun | null> {
  const call = await pythonTool(context, tool)
  if (!call) return null
  const [file, before] = call
  // Tests import the product from where they are started or from "src", and nothing of Python's own is left beside it.
  const { root } = context.repo
  // The product's folders come before an inherited search path, so its own modules win. Without an
  // inherited one nothing is joined, since an empty entry would have a meaning of its own.
  const path = [root, join(root, 'src'), env.PYTHONPATH].filter(Boolean).join(delimiter)
  const own = { ...env, PYTHONPATH: path, PYTHONDONTWRITEBYTECODE: '1' }
  return run(context, tool, file, [...before, ...args], own)
}

const VENV_HINT =
  'Put the product’s packages and its tools into .venv in its folder (python3 -m venv .venv, then .venv/bin/pip install …), and run the check again.'

/**
 * The name ends at the first dot: from 'yaml.nodes' it takes "yaml", which is what can be looked
 * for among the product's files.
 */
const LACKS_MODULE = /ModuleNotFoundError: No module named '([\w]+)/g

/** Packages that neither are the product's own nor installed. */
async function lackingIn(
  context: CheckContext,
  { output, reported: { tests } }: TestCommand,
): Promise<string[]> {
  // An import error may stand in the report of a file or of a test, not only in the printed
  // output, so all three are searched.
  const messages = tests.flatMap(({ testResults }) =>
    testResults.flatMap(({ message = '', assertionResults = [] }) => [
      message,
      ...assertionResults.flatMap(({ failureMessages }) => failureMessages ?? []),
    ]),
  )
  const names = Array.from([output, ...messages].join('\n').matchAll(LACKS_MODULE), ([, name]) => name!)
  const foreign: string[] = []
  for (const name of new Set(names)) {
    if (!(await hasFiles(context, `${name}.py`, `${name}/*`, `*/${name}.py`, `*/${name}/*`))) {
      foreign.push(name)
    }
  }
  return foreign
}

/**
 * Through "tests", a package is passed over when one of its .py files has already run from
 * elsewhere, for example by a script in package.json.
 */
export const pytest: Language = {
  tests: { filePattern: /\.py$/, owns: ({ python }) => python !== null },
  // Python alone isn't enough: there must be a file with a usual test name, in the package's
  // folder or below it. Django's own name for such a file is tests.py.
  isUsedIn: async context =>
    context.repo.python !== null &&
    hasFiles(context, ...['test_*.py', '*_test.py', 'tests.py'].flatMap(name => [name, `*/${name}`])),
  async look(context) {
    // Keeps an empty look for the end, in case no later command finds tests.
    let last: Look | null = null
    for (const [tool, ...args] of await testCommands(context)) {
      const ran = await withReports(context, async env => ({
        run: await runPython(context, tool, args, env),
      }))
      // This command isn't available here, so the next one gets its turn.
      if (!ran.run) continue
      const own = { ...ran.run, reported: ran.reported }
      // This comes before the verdict, because a missing package makes tests fail that say nothing
      // about the product's code.
      const lacking = await lackingIn(context, own)
      if (lacking.length) {
        const title = `Python packages that the tests need aren’t installed: ${lacking.join(', ')}`
        return missing(context, 'pytest', VENV_HINT, title)
      }
      const found = await verdictOn(context, own)
      if (!found.isEmpty) return found
      // Without pytest, there may be tests that only that would find.
      if (!args.includes('unittest')) last = found
    }
    // If pytest is absent and unittest finds nothing, there is no look to return, and the missing
    // pytest is reported. An empty run of pytest or Django is returned as it is.
    return last ?? missing(context, 'pytest', VENV_HINT)
  },
}

/**
 * Settings by which pytest can run the tests of a Django product.
 */
const DJANGO_FOR_PYTEST = /DJANGO_SETTINGS_MODULE|--ds\b/
/**
 * The look recognizes this command by the word "unittest" in its arguments.
 */
const UNITTEST = ['python', '-m', 'unittest'] as const

/** The first that finds tests counts. */
async function testCommands({ repo, reports }: CheckContext): Promise<(readonly [string, ...string[]])[]> {
  const textOf = (name: string) => readInside(repo.root, name).catch(() => null)
  // An empty manage.py counts as well: only null means that it can't be read.
  if ((await textOf('manage.py')) !== null) {
    // Files that couldn't be read are null here, and join turns them into empty text.
    const settings = await Promise.all(['pytest.ini', 'pyproject.toml', 'setup.cfg', 'tox.ini'].map(textOf))
    if (!DJANGO_FOR_PYTEST.test(settings.join('\n'))) return [['python', 'manage.py', 'test']]
  }
  // Without a cache it refuses settings that need one ("--ff"). With an old one, it may leave tests out.
  const cache = join(reports, 'pytest-cache')
  await rm(cache, { recursive: true, force: true })
  // The order matters: unittest is tried only if pytest is absent or finds no tests. The option
  // "-o" overrides a cache folder from the product's settings.
  return [['pytest', '--color=no', '-o', `cache_dir=${cache}`], UNITTEST]
}

export const ruff: Language = {
  isUsedIn: ({ repo }) => repo.python?.hasRuff ?? false,
  async look(context) {
    // The concise format has one line per problem, with file and line, from which findings can be
    // made. Without a cache, nothing is left in the product.
    const ran = await runPython(context, 'ruff', ['check', '--no-cache', '--output-format=concise', '.'])
    return ran
      ? judged(context, ran, words('ruff', 'found no problems'))
      : missing(context, 'ruff', VENV_HINT)
  },
}

export const mypy: Language = {
  // An empty list of arguments still means that mypy is used.
  isUsedIn: ({ repo }) => !!repo.python?.mypyArgs,
  async look(context) {
    const ran = await runPython(context, 'mypy', [
      `--cache-dir=${devNull}`,
      '--no-color-output',
      ...(context.repo.python?.mypyArgs ?? []),
    ])
    if (!ran) return missing(context, 'mypy', VENV_HINT)
    // "a.py:2: error: Wrong type  [return-value]", and notes that belong to the line above.
    const output = ran.output.replace(/^.+: note: .*\n?/gm, '').replace(/ {2}\[([\w-]+)\]$/gm, ' ($1)')
    // Only the text is changed, and the exit code stays. "a.py:2: error: Wrong type
    // [return-value]" has become "a.py:2: error: Wrong type (return-value)", and the lines with
    // notes are gone.
    return judged(context, { ...ran, output }, words('mypy', 'found no problems'))
  },
}

// ── Go ───────────────────────────────────────────────────────────────────────────────────────────────────────────

const GO_HINT = 'Install it from https://go.dev/dl/, then run the check again.'

/** 'main.go:2:8: example.com/b@v1.0.0: Get "https://…": dial tcp: lookup …: no such host' */
const NOT_FETCHED = /: Get "https?:.*": .*(?:dial tcp|no such host|timeout|TLS handshake)/m

/**
 * Gives either a run that can be judged or a finished look that says why there is none. Callers
 * tell them apart by "outcome", which only the look has.
 */
async function runGo(
  context: CheckContext,
  args: string[],
  onLine?: (line: string) => void,
): Promise<ScriptRun | Look> {
  const file = await which('go', context.env)
  if (!file) return missing(context, 'go', GO_HINT)
  const ran = await run(context, `go ${args[0]}`, file, args, context.env, onLine)
  // A network error counts only if the command has failed. It is a matter of setup then, not a
  // problem in the product's code. Otherwise "vet: " is cut off, so that those lines begin with
  // the file, too.
  return ran.result.code !== 0 && NOT_FETCHED.test(ran.output)
    ? missing(context, 'go', 'Check the network, then run the check again.', 'Go’s modules can’t be fetched')
    : { ...ran, output: ran.output.replace(/^vet: /gm, '') }
}

const hasGo: Language['isUsedIn'] = ({ repo }) => repo.goModule !== null

export const goTest: Language = {
  // A module without test files isn't looked at here, though go vet and go build still take it.
  isUsedIn: async context => context.repo.goModule !== null && hasFiles(context, '*_test.go'),
  async look(context) {
    const { log, repo } = context
    // The raw output is JSON and isn't echoed, so the command and the readable text of its events
    // are logged here.
    log('$ go test ./...', 'cmd')
    const events: GoEvent[] = []
    const ran = await runGo(context, ['test', '-json', './...'], line => {
      const event = eventIn(line)
      // Events without a test are about a whole package, and would otherwise count as tests.
      if (event.Test) events.push(event)
      if (event.Output?.trim()) log(event.Output.trimEnd())
    })
    if ('outcome' in ran) return ran
    // Turns the events back into plain text. Lines that are no events pass through, so the
    // compiler's messages can be found in it.
    const output = ran.output
      .split('\n')
      .map(line => eventIn(line).Output?.trimEnd() ?? '')
      .join('\n')
    // If nothing was run there is no report at all, rather than one without results.
    const tests = events.length ? [goRun(events, repo.goModule ?? '')] : []
    const own = { ...ran, output, reported: { tests, checkers: [], missesCoverage: false, watches: null } }
    const look = await verdictOn(context, own, notBuilt(output))
    // Go doesn't name the file of a test that has passed.
    return { ...look, hasPassed: ({ file }) => file?.endsWith('.go') ?? false }
  },
}

interface GoEvent {
  Action?: string
  Package?: string
  Test?: string
  Output?: string
}

/** What the compiler says is no event in all versions. */
const eventIn = (line: string): GoEvent => objectIn<GoEvent>(line) ?? { Output: line }

/**
 * These actions end a test. Others, such as "run" and "output", have no status.
 */
const GO_STATUS: Record<string, string> = { pass: 'passed', fail: 'failed', skip: 'pending' }

/** As the runners of Node.js report. What belongs to a test ("TestPay/by_card") is told with it. */
function goRun(events: readonly GoEvent[], module: string): TestRun {
  const tests = new Map<string, GoEvent[]>()
  for (const event of events) {
    // Subtests share the key of their test: "TestPay" and "TestPay/sub" both go to
    // "example.com/shop/pay TestPay". Neither part contains a space, so the key can be split again
    // below.
    const key = `${event.Package} ${event.Test!.split('/')[0]}`
    const own = tests.get(key) ?? []
    own.push(event)
    tests.set(key, own)
  }
  const testResults = Array.from(tests, ([key, own]) => {
    const [place = '', name = ''] = key.split(' ')
    // Leaves out Go's own marks, such as "=== RUN" and "--- FAIL:", so that the message is what
    // the test itself has said.
    const said = own.flatMap(({ Output }) =>
      Output && !/^\s*(?:===|---) /.test(Output) ? Output.trim() : [],
    )
    const [, file = '', line] = /([\w.-]+_test\.go):(\d+): /.exec(said.join('\n')) ?? []
    // Only the test's own end decides, not that of a subtest. If it never came, as after a crash,
    // the test is "lost".
    const ended = own.findLast(({ Test, Action = '' }) => Test === name && Action in GO_STATUS)
    const status = GO_STATUS[ended?.Action ?? ''] ?? 'lost'
    const test = {
      fullName: name,
      status,
      failureMessages: [said.join('\n')],
      location: { line: Number(line) },
    }
    // For the module "example.com/shop", 17 characters are cut from "example.com/shop/pay", which
    // leaves "pay" and gives "pay/pay_test.go". For the package at the module's root nothing is
    // left, and the file stands alone.
    return { name: posix.join(place.slice(module.length + 1), file), status, assertionResults: [test] }
  })
  return { tool: 'go test', version: null, testResults, errors: [], isDone: true }
}

/** Without an indent, it is the compiler's, and the tests of that package couldn't run. */
const notBuilt = (output: string): Found[] =>
  Array.from(output.matchAll(/^(?:\.\/)?([\w./-]+\.go):(\d+):\d+: (.+)$/gm), ([, file, line, title = '']) =>
    finding({ severity: 'high', title, file, line: Number(line), rule: SUITE_RULE }),
  )

/**
 * The first argument names the tool, so ['vet', './...'] is told as "go vet". The pattern "./..."
 * takes in the packages of the module in this folder and below.
 */
const byGo = (args: string[], work: string): Language => ({
  isUsedIn: hasGo,
  async look(context) {
    const ran = await runGo(context, args)
    return 'outcome' in ran ? ran : judged(context, ran, words(`go ${args[0]}`, work))
  },
})

export const goVet = byGo(['vet', './...'], 'found no problems')
/** Go's programs are built, and kept nowhere. */
export const goBuild = byGo(['build', '-o', devNull, './...'], 'passed')

// ── All of them ──────────────────────────────────────────────────────────────────────────────────────────────────

async function run(
  context: CheckContext,
  tool: string,
  file: string,
  args: string[],
  env = context.env,
  onLine?: (line: string) => void,
): Promise<ScriptRun> {
  const { timeoutMs, exec } = context
  // Output goes either to the caller line by line or straight to the terminal, never to both.
  const result = await exec(file, args, { timeoutMs, env, onLine, echo: !onLine })
  return {
    result,
    output: outputOf(result),
    config: configOf(context, tool, { command: commandLine(file, args) }),
  }
}

/**
 * The tool's name becomes part of the rule, with a hyphen for its space: "go vet" gives
 * "script.go-vet".
 */
const judged = async (context: CheckContext, ran: ScriptRun, check: ScriptCheck): Promise<Look> => ({
  // Modules of Go end where another one begins.
  covers: part => !check.tool.startsWith('go ') && isInFolder(part.dir, context.repo),
  outcome: await judgeScript(context, check.tool.replace(' ', '-'), check, ran),
})

/**
 * Without a title, the tool itself is what's missing. Callers pass one when the tool is there but
 * lacks something, such as modules or packages.
 */
function missing(
  context: CheckContext,
  tool: string,
  hint: string,
  title = `${tool} isn’t installed on ${OS.thisDevice}`,
): Look {
  context.log(title, 'error')
  const found = setupFinding(tool, title, hint)
  return { outcome: { ...singleFinding(found, 'failed'), tool, config: configOf(context, tool) } }
}
