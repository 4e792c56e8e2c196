// Checks products in Python by their own tools: pytest or unittest, Ruff and mypy.

import { rm } from 'node:fs/promises'
import { devNull } from 'node:os'
import { delimiter, join } from 'node:path'
import { type Env, OS } from '../../../core/platform'
import { executableNames, isExecutable, joinPath, pathDirs, which, withPath } from '../../../core/process'
import { readInside } from '../../../git'
import type { CheckContext } from '../definition'
import type { RepoFacts } from '../repository/records'
import { hasFiles, lookByTool, missingTool, runTool } from './language-tools'
import type { Language, Look } from './look'
import { withReports } from './reported'
import type { ScriptRun } from './script'
import { type TestCommand, verdictOn } from './test-verdict'

/** Where a virtual environment has its programs. */
const PROGRAMS = OS.family === 'windows' ? 'Scripts' : 'bin'

/** A program, and the arguments that come before the tool's own: "uv run pytest" */
interface ToolCall {
  file: string
  argsBefore: string[]
}

/** Where the programs of the product's virtual environment may be. That is in the package's folder, or in one above it. */
const programFolders = ({ root, dir }: RepoFacts): string[] =>
  ['', ...dir.split('/').filter(Boolean)].flatMap((_, levelsUp) =>
    ['.venv', 'venv'].map(name => join(root, '../'.repeat(levelsUp), name, PROGRAMS)),
  )

/** The environment in which the product's commands find these programs, as after “activate”. */
export const withVirtualEnv = (repo: RepoFacts, env: Env): Env =>
  withPath(env, joinPath([...programFolders(repo), ...pathDirs(env, OS.family)], OS.family), OS.family)

/** Looks for the tool in the product's virtual environment, then asks its package manager, and takes this computer's own at last. */
async function findPythonTool({ repo, env }: CheckContext, tool: string): Promise<ToolCall | null> {
  const { python } = repo
  const candidates = programFolders(repo).flatMap(folder =>
    executableNames(tool, OS.family, {}).map(name => join(folder, name)),
  )
  for (const file of candidates) {
    if (await isExecutable(file)) return { file, argsBefore: [] }
  }

  const manager = python?.manager && (await which(python.manager, env))
  if (manager) return { file: manager, argsBefore: ['run', tool] }
  const file = (await which(tool, env)) ?? (tool === 'python' ? await which('python3', env) : null)
  return file ? { file, argsBefore: [] } : null
}

/** Null: this computer doesn't have the tool. */
async function runPython(
  context: CheckContext,
  tool: string,
  args: readonly string[],
  env = context.env,
): Promise<ScriptRun | null> {
  const call = await findPythonTool(context, tool)
  if (!call) return null
  const { root } = context.repo
  // Tests import the product from the folder where they are started, or from "src".
  const path = [root, join(root, 'src'), env.PYTHONPATH].filter(Boolean).join(delimiter)
  return runTool(context, {
    tool,
    file: call.file,
    args: [...call.argsBefore, ...args],
    // Python would leave compiled files beside the product's code.
    env: { ...env, PYTHONPATH: path, PYTHONDONTWRITEBYTECODE: '1' },
  })
}

const VENV_HINT =
  'Put the product’s packages and its tools into .venv in its folder (python3 -m venv .venv, then .venv/bin/pip install …), and run the check again.'

// ── Tests ────────────────────────────────────────────────────────────────────────────────────────────────────────

const LACKS_MODULE = /ModuleNotFoundError: No module named '([\w]+)/g

/** Names of the packages that the tests couldn't import, and that aren't modules of the product itself. */
async function missingPackages(
  context: CheckContext,
  { output, reported: { tests } }: TestCommand,
): Promise<string[]> {
  const messages = tests.flatMap(({ testResults }) =>
    testResults.flatMap(({ message = '', assertionResults = [] }) => [
      message,
      ...assertionResults.flatMap(({ failureMessages }) => failureMessages ?? []),
    ]),
  )
  const modules = Array.from([output, ...messages].join('\n').matchAll(LACKS_MODULE), ([, name]) => name!)
  const packages: string[] = []
  for (const name of new Set(modules)) {
    const isOwnModule = await hasFiles(context, `${name}.py`, `${name}/*`, `*/${name}.py`, `*/${name}/*`)
    if (!isOwnModule) packages.push(name)
  }
  return packages
}

export const pytest: Language = {
  tests: { filePattern: /\.py$/, owns: ({ python }) => python !== null },
  isUsedIn: async context =>
    context.repo.python !== null &&
    hasFiles(context, ...['test_*.py', '*_test.py', 'tests.py'].flatMap(name => [name, `*/${name}`])),
  async look(context) {
    let emptyLook: Look | null = null
    for (const [tool, ...args] of await testCommands(context)) {
      const { run, reported } = await withReports(context, async env => ({
        run: await runPython(context, tool, args, env),
      }))
      if (!run) continue
      const command = { ...run, reported }
      const packages = await missingPackages(context, command)
      if (packages.length) {
        const title = `Python packages that the tests need aren’t installed: ${packages.join(', ')}`
        return missingTool(context, 'pytest', VENV_HINT, title)
      }
      const look = await verdictOn(context, command)
      if (!look.isEmpty) return look
      // That unittest has found nothing isn't told of: where pytest is missing, there may be tests that only pytest would find.
      if (!args.includes('unittest')) emptyLook = look
    }
    return emptyLook ?? missingTool(context, 'pytest', VENV_HINT)
  },
}

const DJANGO_FOR_PYTEST = /DJANGO_SETTINGS_MODULE|--ds\b/
const UNITTEST = ['python', '-m', 'unittest'] as const

/** The commands that may run the tests. The first one that finds any counts. */
async function testCommands({ repo, reports }: CheckContext): Promise<(readonly [string, ...string[]])[]> {
  const textOf = (name: string) => readInside(repo.root, name).catch(() => null)
  const isDjango = (await textOf('manage.py')) !== null
  if (isDjango) {
    const settings = await Promise.all(['pytest.ini', 'pyproject.toml', 'setup.cfg', 'tox.ini'].map(textOf))
    if (!DJANGO_FOR_PYTEST.test(settings.join('\n'))) return [['python', 'manage.py', 'test']]
  }
  // Without a cache, pytest refuses settings that need one ("--ff"). With an old one, it may leave tests out.
  const cache = join(reports, 'pytest-cache')
  await rm(cache, { recursive: true, force: true })
  return [['pytest', '--color=no', '-o', `cache_dir=${cache}`], UNITTEST]
}

// ── Lint and types ───────────────────────────────────────────────────────────────────────────────────────────────

export const ruff: Language = {
  isUsedIn: ({ repo }) => repo.python?.hasRuff ?? false,
  async look(context) {
    const ran = await runPython(context, 'ruff', ['check', '--no-cache', '--output-format=concise', '.'])
    return ran
      ? lookByTool(context, 'ruff', 'found no problems', ran)
      : missingTool(context, 'ruff', VENV_HINT)
  },
}

export const mypy: Language = {
  isUsedIn: ({ repo }) => !!repo.python?.mypyArgs,
  async look(context) {
    const ran = await runPython(context, 'mypy', [
      `--cache-dir=${devNull}`,
      '--no-color-output',
      ...(context.repo.python?.mypyArgs ?? []),
    ])
    if (!ran) return missingTool(context, 'mypy', VENV_HINT)
    // Notes explain the error above them. The rule of "a.py:2: error: Wrong type  [return-value]" is put into round brackets, as other
    // tools have it.
    const output = ran.output.replace(/^.+: note: .*\n?/gm, '').replace(/ {2}\[([\w-]+)\]$/gm, ' ($1)')
    return lookByTool(context, 'mypy', 'found no problems', { ...ran, output })
  },
}
