// The check "Unit tests": runs the product's own test script, or else its “make test”. In a package whose tests haven't
// run by either, the test runner is started directly.

import { posix } from 'node:path'
import { CHECKS } from '../../../../common/checks'
import { someOf } from '../../../../common/texts'
import type { Env } from '../../../core/platform'
import { stripAnsi, which } from '../../../core/process'
import { readInside } from '../../../git'
import type { CheckContext, CheckDefinition } from '../definition'
import { pathMapperFor } from '../findings/source'
import { configOf } from '../outcome'
import type { CheckOutcome } from '../records'
import { commandLine, localBin } from '../repository/commands'
import { nameWithoutScope } from '../repository/detect'
import { isInFolder } from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { packageOf } from '../repository/sources'
import { MAKE_TEST } from './coverage'
import { goTest } from './go'
import { inPackages } from './in-packages'
import { languageOf, missingTool, runTool } from './language-tools'
import type { Look, Tests } from './look'
import { noTests } from './no-tests'
import { downloadBrowsers, foreignServerError } from './playwright/setup'
import { pytest, withVirtualEnv } from './python'
import { type Reported, type ScriptNote, withReports } from './reported'
import { outputOf, runScript, type ScriptRun } from './script'
import { runnerFor, unitTestFiles } from './test-runner'
import { verdictOn } from './test-verdict'

/** What npm writes into a new package.json. Whatever does more than that is a command. */
const NPM_DEFAULT_TEST = /^echo (["'])[^"'&|;]*no test specified[^"'&|;]*\1(?: && exit \d)?$/i
/** The first that the product has counts. */
const TEST_SCRIPTS = ['test', 'test:unit', 'unit', 'test:run', 'test:ci']

/** All test files that aren't Python's. */
const TESTS: Tests = { filePattern: /\.(?!py$)\w+$/, owns: ({ node }) => node !== null }

export const unitTests: CheckDefinition = {
  key: 'unit',
  name: CHECKS.unit.name,
  toolId: 'lint_typecheck',
  tool: repo =>
    languageOf(repo, { python: 'pytest', go: 'go test' }) ??
    (repo.node?.deps.has('jest') && !repo.node.deps.has('vitest') ? 'jest' : 'vitest'),
  async run(context) {
    const owners = context.repo.packages.filter(TESTS.owns)
    const files = (await unitTestFiles(context)).map(path => ({ path, dir: packageOf(path, owners) }))
    const filesOf = ({ dir }: RepoFacts) => files.flatMap(file => (file.dir === dir ? file.path : []))
    return inPackages(context, {
      hasTools: part => hasOwnCommand(part) || (part.node !== null && filesOf(part).length > 0),
      look: partContext => look(partContext, filesOf(partContext.repo)),
      noneHasTools: noRunner,
      languages: [pytest, goTest],
      tests: TESTS,
      hasOwnCommand,
      emptyLabel: 'Without tests',
    })
  },
}

function scriptOf({ node }: RepoFacts): string | null {
  const scripts = node?.scripts ?? {}
  return TEST_SCRIPTS.find(name => scripts[name] && !NPM_DEFAULT_TEST.test(scripts[name])) ?? null
}

const hasOwnCommand = (part: RepoFacts): boolean => scriptOf(part) !== null || part.makeTest !== null

async function look(context: CheckContext, files: readonly string[]): Promise<Look> {
  const { repo, env } = context
  const script = scriptOf(repo)
  const make = script === null && repo.makeTest !== null ? await which('make', env) : null
  if (script || make) {
    const runCommand = (env: Env) =>
      script ? runTestScript(context, script, env) : runMake(context, make!, env)
    const ran = await withBrowsers(context, () => withReports(context, runCommand))
    const covers = await ranScripts(context, ran.reported.scripts)
    const found: Look = { ...(await verdictOn(context, { ...ran, script: script ?? MAKE_TEST })), covers }
    // The product's own command has failed, so that counts, also where it has found no test.
    if (ran.result.code !== 0) return found.isEmpty ? findsNone(found, files) : found
    const hasReportedTests = ran.reported.tests.some(({ testResults }) => testResults.length)
    // A command that finds no test, though there are some, may only look for those of the last changes.
    if (!found.isEmpty || hasReportedTests || !files.length) return found
  }
  // Other languages may have tests all the same.
  if (!files.length) {
    return { ...missingTool(context, 'make', 'Install it, then run the check again.'), isEmpty: true }
  }
  return runWithoutScript(context, files)
}

const runTestScript = (context: CheckContext, script: string, env: Env): Promise<ScriptRun> =>
  runScript(context, script, `${context.repo.node!.pm} ${script === 'test' ? '' : 'run '}${script}`, env)

const runMake = (context: CheckContext, file: string, env: Env): Promise<ScriptRun> =>
  runTool(context, { tool: MAKE_TEST, file, args: ['test'], env: withVirtualEnv(context.repo, env) })

/**
 * Runs a command that may have UI tests. Browsers that these miss are downloaded, and then it runs once more. When
 * another program has answered at the app's address, which Playwright may take for the app, that counts as an error.
 */
async function withBrowsers<Ran extends { reported: Reported }>(
  context: CheckContext,
  run: () => Promise<Ran>,
): Promise<Ran> {
  const { repo, signal } = context
  let ran = await run()
  const program = await localBin(repo, 'playwright')
  if (program && (await downloadBrowsers(context, program, failureMessages(ran.reported)))) ran = await run()

  const pathIn = await pathMapperFor(repo.root)
  for (const { ui, errors } of ran.reported.tests) {
    if (!ui) continue
    const settings = (await readInside(repo.root, pathIn(ui.config) ?? '').catch(() => null)) ?? ''
    const error = await foreignServerError({ config: { webServer: ui.webServer } }, settings, signal)
    if (error) errors.push(error.message)
  }
  return ran
}

const failureMessages = ({ tests }: Reported): string[] =>
  tests
    .flatMap(({ testResults }) => testResults)
    .flatMap(({ assertionResults = [] }) => assertionResults)
    .flatMap(({ failureMessages }) => failureMessages ?? [])
    .map(stripAnsi)

/** Answers a function that tells whether a package's own test command has run below the one that was started. */
async function ranScripts(
  { repo }: CheckContext,
  notes: readonly ScriptNote[],
): Promise<(part: RepoFacts) => boolean> {
  const pathIn = await pathMapperFor(repo.root)
  const scripts = notes.map(note => ({ ...note, dir: posix.join(repo.dir, pathIn(note.cwd) ?? '') }))
  // A script may go on in a folder below its package, as after "cd src". It may also go into the folder of another
  // package, so the names have to be the same as well.
  return part =>
    scripts.some(
      ({ dir, packageName, script }) =>
        script === scriptOf(part) && isInFolder(dir, part) && nameWithoutScope(packageName) === part.name,
    )
}

/** The outcome of a command that fails because it finds no test. `files` are the tests that are there. */
function findsNone({ outcome }: Look, files: readonly string[]): Look {
  if (!files.length) return { outcome }
  const missing = noTests(outcome.tool ?? '', outcome.config, {
    title: 'The test command finds none of the tests that are there',
    fixHint: `It fails because of that, and leaves out ${someOf(files)}. Fix has it run them.`,
  })
  return { outcome: { ...outcome, ...missing } }
}

async function runWithoutScript(context: CheckContext, files: readonly string[]): Promise<Look> {
  const { repo, exec, timeoutMs } = context
  const runner = await runnerFor(context, files)
  if (!runner) {
    return {
      outcome: noTests('vitest', configOf(context, 'vitest'), {
        title: 'Nothing runs the tests that are there',
        fixHint: `No script runs ${someOf(files)}, and no test runner is installed for them. Fix sets that up, or dismiss to go on without them.`,
      }),
    }
  }
  const { program, args } = runner
  const ran = await withReports(context, async env => {
    const result = await exec(program, args, { timeoutMs, env })
    const config = configOf(context, runner.name, { command: commandLine(program, args) })
    return { result, output: outputOf(result), config }
  })
  const configFiles: Record<string, string | null> = { vitest: repo.vitestConfig, jest: repo.jestConfig }
  const configFile = configFiles[runner.name]
  return verdictOn(context, { ...ran, config: { ...ran.config, files: configFile ? [configFile] : [] } })
}

function noRunner(context: CheckContext): CheckOutcome {
  const { otherCodeFile } = context.repo
  const runner = languageOf(context.repo, { python: 'pytest', go: 'go test' })
  if (runner) {
    return noTests(runner, configOf(context, runner), {
      fixHint:
        'The repository has no tests. Fix writes some for the core logic, or dismiss to go on without them.',
    })
  }
  const config = configOf(context, 'vitest', {
    settings: [{ label: 'Looked for', value: 'vitest, jest, a "test" script' }],
  })
  return noTests(
    'vitest',
    config,
    otherCodeFile
      ? {
          title: 'Nothing at the root of the repository runs its unit tests',
          fixHint: `Fix adds a "test" script to package.json that runs all that there are (see ${otherCodeFile}), or dismiss to go on without them.`,
        }
      : {
          fixHint:
            'The repository has no test runner (Vitest or Jest) and no "test" script. Fix adds Vitest with tests for the core logic, or dismiss to go on without them.',
        },
  )
}
