// Finds out which tests, linters and compilers a script has really run. The files in `reporters/` are loaded into every program that the
// script starts: there, test runners write a report, and linters and compilers a note.

import { readdir, readFile, realpath, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { objectIn } from '../../../../common/json'
import { type Env, OS } from '../../../core/platform'
import { joinPath, pathDirs, which, withPath } from '../../../core/process'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import type { CheckContext } from '../definition'
import type { WebServer } from './playwright/report'
import type { TestReport } from './test-report'

export interface TestRun extends TestReport {
  tool: string
  version: string | null
  /** Errors that belong to no test. */
  errors: string[]
  /** False when the runner was ended before it could write its results. */
  isDone: boolean
  /** The runner's own exit code. Missing: it isn't known. */
  code?: number
  /** The arguments that it was started with. Missing: they aren't known. */
  args?: string[]
  /** The product's own programs that have started it, by their full paths. Missing: they aren't known. */
  startedBy?: string[]
  /** Only some tests were picked out to run, as by "test.only". The report doesn't name the others. */
  isOnly?: boolean
  /** Only Playwright has these: the full path of its settings, the server that they name, and whether the command has left tests out. */
  ui?: { config: string; webServer: WebServer | null; runsAll: boolean }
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

/** A script that has run, or at least begun. */
export interface ScriptNote {
  cwd: string
  /** The package that the script belongs to. Empty: it has no name. */
  packageName: string
  script: string
}

/** A program of the product itself that has failed, by its full path. */
interface FailedProgram {
  program: string
  code: number
}

export interface Reported {
  tests: TestRun[]
  checkers: CheckerRun[]
  scripts: ScriptNote[]
  failedPrograms: FailedProgram[]
  /** A program that watched files and would never have ended: "nodemon". So it was ended. */
  watches: string | null
}

/** Set at start-up where the application is installed: other programs can't load the reporters out of its archive. */
let reportersFolder = join(import.meta.dirname, '../reporters')

export function setTestReporters(folder: string): void {
  reportersFolder = folder
}

/**
 * Runs `start` with an environment in which test runners, linters and compilers report, and adds what they have
 * reported to its result. The reports are written outside of the checkout, since some products clear their own folders
 * before they test.
 */
export const withReports = <Ran>(
  { env }: Pick<CheckContext, 'env'>,
  start: (env: Env) => Promise<Ran>,
): Promise<Ran & { reported: Reported }> =>
  inTemporaryFolder('tests', async folder => {
    const ran = await start({
      ...(await envWithReporters(env, folder)),
      PLOVIN_REPORTS: folder,
      // These tools would repeat the result of an earlier run instead of running the tests.
      TURBO_CACHE: 'local:,remote:',
      WIREIT_CACHE: 'none',
      NX_SKIP_NX_CACHE: 'true',
    })
    return { ...ran, reported: await readReports(folder) }
  })

/** The environment with our reporters for Node.js and Python, which write into the folder `reports`. */
async function envWithReporters(env: Env, reports: string): Promise<Env> {
  const home = await realpath(reportersFolder)
  // Some programs hand on NODE_OPTIONS and hardly any other variable, as Turbo does. So the file that it names knows the folder.
  const load = join(reports, 'load.cjs').replaceAll('\\', '/')
  const folderAndHome = [reports, join(home, 'load.cjs')].map(path => JSON.stringify(path))
  await writeFile(
    join(reports, 'load.cjs'),
    `process.env.PLOVIN_REPORTS = ${folderAndHome[0]}\nrequire(${folderAndHome[1]})\n`,
  )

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

/** A file in the folder of the reports. Its fields tell what kind it is. */
type Note = Partial<TestRun & CheckerRun & FailedProgram & { watches: string }>

async function readReports(folder: string): Promise<Reported> {
  const names = (await readdir(folder)).filter(name => name.endsWith('.json')).sort()
  const notes = await Promise.all(names.map(name => readNote(join(folder, name))))
  return {
    tests: notes.filter((note): note is TestRun => note.testResults !== undefined),
    checkers: notes.filter((note): note is CheckerRun => note.checker !== undefined),
    scripts: await readScripts(folder),
    failedPrograms: notes.filter((note): note is FailedProgram => note.program !== undefined),
    watches: notes.find(note => note.watches)?.watches ?? null,
  }
}

/** Each process of a script has added a line. */
async function readScripts(folder: string): Promise<ScriptNote[]> {
  const text = await readFile(join(folder, 'scripts.txt'), 'utf8').catch(() => '')
  const lines = new Set(text.split('\n').filter(Boolean))
  // The last one may have been cut off.
  const notes = [...lines].flatMap(line => objectIn<ScriptNote>(line) ?? [])
  return notes.filter((note): note is ScriptNote => note.script !== undefined)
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
