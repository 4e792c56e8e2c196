// Finds out which tests, linters and compilers a script has really run. The files in `reporters/` are loaded into every program that the
// script starts: there, test runners write a report, and linters and compilers a note.

import { readdir, readFile, realpath } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { objectIn } from '../../../../common/json'
import { type Env, OS } from '../../../core/platform'
import { joinPath, pathDirs, which, withPath } from '../../../core/process'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import type { CheckContext } from '../definition'
import type { TestReport } from './test-report'

export interface TestRun extends TestReport {
  tool: string
  version: string | null
  /** Errors that belong to no test. */
  errors: string[]
  /** False when the runner was ended before it could write its results. */
  isDone: boolean
  /** Only some tests were picked out to run, as by "test.only". The report doesn't name the others. */
  isOnly?: boolean
}

/** The note of a linter or a compiler that has ended. */
export interface CheckerRun {
  /** The checker's package: "typescript" */
  checker: string
  cwd: string
  args: string[]
  code: number
}

/** These compilers also read components, as of Svelte, and always check all TypeScript projects of a package. */
export const COMPONENT_COMPILERS = ['svelte-check', 'astro', '@glint/core']
/** Packages of compilers. Every other `CheckerRun` is of a linter. */
export const COMPILERS = ['typescript', 'vue-tsc', '@typescript/native-preview', ...COMPONENT_COMPILERS]

export interface Reported {
  tests: TestRun[]
  checkers: CheckerRun[]
  /** All tests have passed, but a coverage threshold wasn't reached. */
  missesCoverage: boolean
  /** A program that would have watched files and never ended: "nodemon". It was ended at once. */
  watches: string | null
}

/** Set at start-up where the application is installed: other programs can't load the reporters out of its archive. */
let reportersFolder = join(import.meta.dirname, '../reporters')

export function setTestReporters(folder: string): void {
  reportersFolder = folder
}

/**
 * Runs `start` with an environment in which test runners, linters and compilers report, and adds what they have reported to its result. The
 * reports are written outside of the checkout, since some products clear their own folders before they test.
 */
export const withReports = <Ran>(
  { env, stageTools }: Pick<CheckContext, 'env' | 'stageTools'>,
  start: (env: Env) => Promise<Ran>,
): Promise<Ran & { reported: Reported }> =>
  inTemporaryFolder('tests', async folder => {
    const ran = await start({
      ...(await envWithReporters(env)),
      PLOVIN_REPORTS: folder,
      // The UI tests have a check of their own then, so scripts skip them here.
      ...(stageTools.includes('playwright') && { PLOVIN_LEAVES: 'playwright' }),
      // These tools would repeat the result of an earlier run instead of running the tests.
      TURBO_CACHE: 'local:,remote:',
      WIREIT_CACHE: 'none',
      NX_SKIP_NX_CACHE: 'true',
      // Otherwise Turbo hands on only those variables that its settings name.
      TURBO_ENV_MODE: 'loose',
    })
    return { ...ran, reported: await readReports(folder) }
  })

/** The environment with our reporters for Node.js and Python. */
async function envWithReporters(env: Env): Promise<Env> {
  // `load.cjs` finds its own entries by this path, to take them out again for the tests. It knows itself by its real path.
  const home = await realpath(reportersFolder)
  const load = join(home, 'load.cjs').replaceAll('\\', '/')

  // A script that sets NODE_OPTIONS itself overwrites ours. So a program of ours called "node" comes first on the path, and adds them
  // again. It is a shell script, which Windows can't start.
  const node = OS.family === 'windows' ? null : await which('node', env)
  const path = joinPath([join(home, 'bin'), ...pathDirs(env, OS.family)], OS.family)
  return {
    ...(node ? { ...withPath(env, path, OS.family), PLOVIN_NODE: node } : env),
    NODE_OPTIONS: [`--require="${load}"`, env.NODE_OPTIONS].filter(Boolean).join(' '),
    PYTHONPATH: [join(home, 'python'), env.PYTHONPATH].filter(Boolean).join(delimiter),
    // Python would leave compiled files beside those that it reads.
    PYTHONDONTWRITEBYTECODE: '1',
  }
}

/** A file in the folder of the reports. Its fields tell what kind it is. `isBelow`: a coverage threshold wasn't reached. */
type Note = Partial<TestRun & CheckerRun & { isBelow: boolean; watches: string }>

async function readReports(folder: string): Promise<Reported> {
  const names = (await readdir(folder)).sort()
  const notes = await Promise.all(names.map(name => readNote(join(folder, name))))
  return {
    tests: notes.filter((note): note is TestRun => note.testResults !== undefined),
    checkers: notes.filter((note): note is CheckerRun => note.checker !== undefined),
    missesCoverage: notes.some(note => note.isBelow),
    watches: notes.find(note => note.watches)?.watches ?? null,
  }
}

/** A file that can't be read stands for a test runner that was ended while it wrote its report. */
const readNote = async (path: string): Promise<Note> =>
  objectIn<Note>(await readFile(path, 'utf8').catch(() => '')) ?? {
    testResults: [],
    errors: [],
    isDone: false,
    tool: 'The test runner',
    version: null,
  }
