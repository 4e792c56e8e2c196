// Products in Python and Go are checked by their languages' own tools, beside what their package.json may have.

import { rm } from 'node:fs/promises'
import { devNull } from 'node:os'
import { delimiter, join, posix } from 'node:path'
import { OS } from '../../../core/platform'
import { executableNames, isExecutable, which } from '../../../core/process'
import type { Found } from '../../common/records'
import { plural } from '../../common/text'
import type { CheckContext } from '../definition'
import { finding, setupFinding } from '../findings/finding'
import { MISSING_RULE } from '../findings/rules'
import { configOf, emptyOutput } from '../outcome'
import type { CheckOutcome, NewFinding } from '../records'
import { commandLine } from '../repository/commands'
import { isBelow } from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { figuresIn } from './figures'

import { mayHave, SUITE } from './lost-tests'
import { judge, outputOf, type ScriptCheck, type ScriptRun } from './script'

/** One tool of a language, for one check. */
export interface Language {
  /** "pytest": a script of the package that calls it has done the same. */
  name: string
  has(context: CheckContext): boolean | Promise<boolean>
  look(context: CheckContext): Promise<Look>
}

/** What stands for the language of a product that has no package.json. Null: it has one, or is in another language. */
export const languageOf = (
  { node, python, go }: Pick<RepoFacts, 'node' | 'python' | 'go'>,
  names: { python: string; go: string },
): string | null => (node ? null : python ? names.python : go && names.go)

const words = (tool: string, work: string): ScriptCheck => ({
  tool,
  passed: `${tool} ${work}`,
  failed: `${tool} failed`,
  hint: `The log has the output of ${tool}.`,
  problems: true,
})

/** Git knows what is the product's. */
async function hasFiles({ exec, shellEnv, repo }: CheckContext, ...patterns: string[]): Promise<boolean> {
  const list = ['ls-files', '--cached', '--others', '--exclude-standard', '--', ...patterns]
  const options = { echo: false, env: shellEnv, cwd: repo.root }
  return (await exec('git', ['-c', 'core.fsmonitor=false', ...list], options)).stdout.trim() !== ''
}

// ── Python ───────────────────────────────────────────────────────────────────────────────────────────────────────

const VENV = OS.family === 'windows' ? 'Scripts' : 'bin'

/** From the product's own environment, from its package manager, or else from this computer. */
async function pythonTool({ repo, env }: CheckContext, tool: string): Promise<[string, string[]] | null> {
  const { root, dir, python } = repo
  const folders = ['', ...dir.split('/').filter(Boolean)].flatMap((_, up) =>
    ['.venv', 'venv'].map(name => join(root, '../'.repeat(up), name, VENV)),
  )
  for (const file of folders.flatMap(folder =>
    executableNames(tool, OS.family, {}).map(name => join(folder, name)),
  ))
    if (await isExecutable(file)) return [file, []]
  const manager = python?.manager && (await which(python.manager, env))
  if (manager) return [manager, ['run', tool]]
  const file = await which(tool, env)
  return file ? [file, []] : null
}

async function runPython(context: CheckContext, tool: string, args: string[]): Promise<ScriptRun | null> {
  const call = await pythonTool(context, tool)
  if (!call) return null
  const [file, before] = call
  const { repo, env } = context
  // Tests import the product from where they are started, and nothing of Python's own is left beside it.
  const path = [repo.root, env.PYTHONPATH].filter(Boolean).join(delimiter)
  return run(context, tool, file, [...before, ...args], { PYTHONPATH: path, PYTHONDONTWRITEBYTECODE: '1' })
}

const VENV_HINT =
  'Put the product’s packages and its tools into .venv in its folder (python3 -m venv .venv, then .venv/bin/pip install …), and run the check again.'

/** Not the product's own. */
const LACKS_MODULE = /^E? *ModuleNotFoundError: No module named '([\w]+)/gm

export const pytest: Language = {
  name: 'pytest',
  has: async context =>
    context.repo.python !== null && hasFiles(context, 'test_*.py', '*_test.py', '*/test_*.py'),
  async look(context) {
    // What has failed before has to be among those that pass.
    const told = context.open?.length ? '-rpfE' : '-rfE'
    const cache = join(context.reports, 'pytest-cache')
    await rm(cache, { recursive: true, force: true })
    const ran = await runPython(context, 'pytest', [
      // Without a cache it refuses settings that need one ("--ff"). With an old one, it may leave tests out.
      ...[told, '-o', `cache_dir=${cache}`, '--color=no'],
      // The product's settings may have it stop at the first that fails, and say nothing of what has passed.
      ...['--maxfail=0', '--verbosity=0'],
    ])
    if (!ran) return missing(context, 'pytest', VENV_HINT)
    const { output, result } = ran
    const lacking = [...new Set(Array.from(output.matchAll(LACKS_MODULE), ([, name]) => name!))]
    const foreign: string[] = []
    for (const name of lacking)
      if (!(await hasFiles(context, `${name}.py`, `${name}/*`, `*/${name}.py`, `*/${name}/*`)))
        foreign.push(name)
    if (foreign.length)
      return missing(
        context,
        'pytest',
        VENV_HINT,
        `Python packages that the tests need aren’t installed: ${foreign.join(', ')}`,
      )
    const look = await tested(context, ran, words('pytest', 'passed'), {
      // It may only have listed them, expect them to fail, or have been ended by one of them.
      isEmpty: result.code === NO_TESTS || (result.code === 0 && !figuresIn(output)?.passed),
      failures: pytestFailures(output),
    })
    return { ...look, hasPassed: passedIn(output) }
  },
}

/** What pytest ends with where it has found no test. */
const NO_TESTS = 5

/** "FAILED tests/test_pay.py::test_pay[by card] - AssertionError: assert 2 == 1" */
const SUMMARY = /^(FAILED|ERROR) ([^:\n]+?\.py)(?:::([^\s[]+(?:\[.*?\](?= - |$))?))?(?: - (.*))?$/gm

const failedTitle = (name: string): string =>
  finding({ severity: 'high', title: `${name.replaceAll('::', ' › ')} failed` }).title

function pytestFailures(output: string): Found[] {
  return Array.from(output.matchAll(SUMMARY), ([, how, file = '', name, message]) => {
    const line = new RegExp(`^${file.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}:(\\d+): `, 'm').exec(output)?.[1]
    return finding({
      severity: 'high',
      title: name ? failedTitle(name) : `${file} couldn’t run`,
      ...{ file, line: Number(line), rule: how === 'ERROR' ? SUITE : 'test.failed', fixHint: message },
    })
  })
}

/** "PASSED tests/test_pay.py::test_pay" */
const passedIn =
  (output: string) =>
  (mended: NewFinding, hasMoved: boolean): boolean => {
    const { rule, title } = mended
    const passed = Array.from(output.matchAll(/^PASSED ([^:\n]+?\.py)::(.+)$/gm), ([, ...test]) => test)
    return passed.some(
      ([place = '', name = '']) =>
        mayHave(mended, hasMoved, place) && (rule === SUITE || failedTitle(name.trim()) === title),
    )
  }

export const ruff: Language = {
  name: 'ruff',
  has: ({ repo }) => repo.python?.ruff ?? false,
  async look(context) {
    const ran = await runPython(context, 'ruff', ['check', '--no-cache', '--output-format=concise', '.'])
    return ran
      ? judged(context, ran, words('ruff', 'found no problems'))
      : missing(context, 'ruff', VENV_HINT)
  },
}

export const mypy: Language = {
  name: 'mypy',
  has: ({ repo }) => !!repo.python?.mypy,
  async look(context) {
    const ran = await runPython(context, 'mypy', [
      `--cache-dir=${devNull}`,
      '--no-color-output',
      ...(context.repo.python?.mypy ?? []),
    ])
    if (!ran) return missing(context, 'mypy', VENV_HINT)
    // "a.py:2: error: Wrong type  [return-value]", and notes that belong to the line above.
    const output = ran.output.replace(/^.+: note: .*\n?/gm, '').replace(/ {2}\[([\w-]+)\]$/gm, ' ($1)')
    return judged(context, { ...ran, output }, words('mypy', 'found no problems'))
  },
}

// ── Go ───────────────────────────────────────────────────────────────────────────────────────────────────────────

const GO_HINT = 'Install it from https://go.dev/dl/, then run the check again.'

/** 'main.go:2:8: example.com/b@v1.0.0: Get "https://…": dial tcp: lookup …: no such host' */
const NOT_FETCHED = /: Get "https?:.*": .*(?:dial tcp|no such host|timeout|TLS handshake)/m

async function runGo(context: CheckContext, args: string[]): Promise<ScriptRun | Look> {
  const file = await which('go', context.env)
  if (!file) return missing(context, 'go', GO_HINT)
  const ran = await run(context, `go ${args[0]}`, file, args)
  return ran.result.code !== 0 && NOT_FETCHED.test(ran.output)
    ? missing(context, 'go', 'Check the network, then run the check again.', 'Go’s modules can’t be fetched')
    : { ...ran, output: ran.output.replace(/^vet: /gm, '') }
}

const hasGo: Language['has'] = ({ repo }) => repo.go !== null

export const goTest: Language = {
  name: 'go test',
  has: async context => context.repo.go !== null && hasFiles(context, '*_test.go'),
  async look(context) {
    const ran = await runGo(context, ['test', './...'])
    if ('outcome' in ran) return ran
    const isEmpty = ran.result.code === 0 && !figuresIn(ran.output)?.passed
    const failures = [...goFailures(ran.output, context.repo.go ?? ''), ...notBuilt(ran.output)]
    const look = await tested(context, ran, words('go test', 'passed'), { isEmpty, failures })
    // It names only those that fail.
    return { ...look, hasPassed: ({ file }) => file?.endsWith('.go') ?? false }
  },
}

/** Each package's failures stand before the line that names it: "FAIL	example.com/shop/pay	0.026s" */
function goFailures(output: string, module: string): Found[] {
  const parts = output.split(/^FAIL\t(\S+).*$/m)
  return parts.flatMap((text, at) => {
    const folder = parts[at + 1]?.slice(module.length + 1)
    if (at % 2 || folder === undefined) return []
    return Array.from(text.matchAll(/^--- FAIL: (\S+) .*\n((?:[ \t]+.*\n?)*)/gm), ([, name, said = '']) => {
      const [, file, line] = /([\w.-]+_test\.go):(\d+): /.exec(said) ?? []
      return finding({
        severity: 'high',
        title: `${name} failed`,
        ...{ file: file && (folder ? `${folder}/${file}` : file), line: Number(line), rule: 'test.failed' },
        fixHint: said.replace(/^[ \t]+/gm, ''),
      })
    })
  })
}

/** Without an indent, it is the compiler's, and the tests of that package couldn't run. */
const notBuilt = (output: string): Found[] =>
  Array.from(output.matchAll(/^(?:\.\/)?([\w./-]+\.go):(\d+):\d+: (.+)$/gm), ([, file, line, title = '']) =>
    finding({ severity: 'high', title, file, line: Number(line), rule: SUITE }),
  )

const byGo = (args: string[], work: string): Language => ({
  name: `go ${args[0]}`,
  has: hasGo,
  async look(context) {
    const ran = await runGo(context, args)
    return 'outcome' in ran ? ran : judged(context, ran, words(`go ${args[0]}`, work))
  },
})

export const goVet = byGo(['vet', './...'], 'found no problems')
/** Its programs are built, and kept nowhere. */
export const goBuild = byGo(['build', '-o', devNull, './...'], 'passed')

// ── All of them ──────────────────────────────────────────────────────────────────────────────────────────────────

async function run(
  context: CheckContext,
  tool: string,
  file: string,
  args: string[],
  more: Record<string, string> = {},
): Promise<ScriptRun> {
  const { env, timeoutMs, exec } = context
  const result = await exec(file, args, { timeoutMs, env: { ...env, ...more } })
  return {
    result,
    output: outputOf(result),
    config: configOf(context, tool, { command: commandLine(file, args) }),
  }
}

const covers = () => false

const judged = async (context: CheckContext, ran: ScriptRun, check: ScriptCheck): Promise<Look> => ({
  // Modules of Go end where another one begins.
  covers: part => !check.tool.startsWith('go ') && isBelow(part.dir, context.repo),
  outcome: await judge(context, check.tool.replace(' ', '-'), check, ran),
})

async function tested(
  context: CheckContext,
  ran: ScriptRun,
  check: ScriptCheck,
  { isEmpty, failures }: { isEmpty: boolean; failures: Found[] },
): Promise<Look> {
  const { outcome } = await judged(context, ran, check)
  const { dir } = context.repo
  // It names the files as it goes on.
  const hasRun: Look['covers'] = part => ran.output.includes(`\n${posix.relative(dir, part.dir)}/`)
  if (!failures.length)
    return isEmpty
      ? { covers: hasRun, isEmpty, outcome: { ...outcome, ...noneRan(check.tool) } }
      : { covers: hasRun, outcome }
  const summary = `${plural(failures.length, 'test')} failed`
  const found = {
    findings: failures,
    summary,
    sub: plural(failures.length, 'finding'),
    what: 'failing tests',
  }
  // The product may have had it end as if all were fine.
  return { covers: hasRun, outcome: { ...outcome, ...found, looked: true, status: 'failed' } }
}

/** It may well end as if all were fine. */
const noneRan = (tool: string) => ({
  ...{ looked: false, status: 'needs_review' as const, summary: 'No unit test ran', sub: '1 finding' },
  findings: [
    finding({
      ...{ severity: 'medium', title: 'No unit test ran' },
      rule: `${MISSING_RULE}.tests.${tool === 'pytest' ? 'python' : 'go'}`,
      fixHint: `${tool} finds none, or skips all that there are. Fix makes them run, or dismiss to go on without them.`,
    }),
  ],
})

function missing(
  context: CheckContext,
  tool: string,
  hint: string,
  title = `${tool} isn’t installed on ${OS.thisDevice}`,
): Look {
  const outcome: CheckOutcome = {
    ...{ looked: false, status: 'failed', summary: title, sub: '1 finding', tool },
    findings: [setupFinding(tool, title, hint)],
    ...{ output: emptyOutput(), config: configOf(context, tool) },
  }
  context.log(title, 'error')
  return { covers, outcome }
}

/** What a check has come to in one place. */
export interface Look {
  outcome: CheckOutcome
  /** The package needs no look of its own. */
  covers(part: RepoFacts): boolean
  /** Nothing was there to run. That says nothing about the others. */
  isEmpty?: boolean
  /** What a script of the product has said. */
  printed?: string
  /** A test that had failed has passed now. Its file is named as in the package, and may have moved since. */
  hasPassed?(finding: NewFinding, hasMoved: boolean): boolean
}
