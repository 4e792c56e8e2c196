// What the programs that a check has started tell of themselves. The files in `reporters/` have every test runner write a report, and
// linters and compilers a note, wherever a script starts them from. What a script's text says proves nothing.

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
  /** A runner that was ended early has left only that it began. */
  isDone: boolean
  /** Tests that were picked out keep others from running, which aren't named. */
  isOnly?: boolean
}

/** A linter or a compiler that has ended. */
export interface CheckerRun {
  /** The checker's package: "typescript" */
  checker: string
  cwd: string
  args: string[]
  code: number
}

/** These read a package's components as well, and all of its projects. */
export const COMPONENT_COMPILERS = ['svelte-check', 'astro', '@glint/core']
/** All others are linters. */
export const COMPILERS = ['typescript', 'vue-tsc', '@typescript/native-preview', ...COMPONENT_COMPILERS]

export interface Reported {
  tests: TestRun[]
  checkers: CheckerRun[]
  /** All tests passed, and a coverage threshold wasn't reached. */
  missesCoverage: boolean
  /** What would have gone on until it was stopped: "nodemon" */
  watches: string | null
}

/** Other programs load the reporters from the application's folder: in the product's, its linter would read them. */
let folder = join(import.meta.dirname, '../reporters')

export function setTestReporters(place: string): void {
  folder = place
}

/** `start` gets the variables by which they do. Some products clear their own folders before they test. */
export const withReports = <Ran>(
  { env, stageTools }: Pick<CheckContext, 'env' | 'stageTools'>,
  start: (env: Env) => Promise<Ran>,
): Promise<Ran & { reported: Reported }> =>
  inTemporaryFolder('tests', async place => {
    const ran = await start({
      ...(await throughOurs(env)),
      PLOVIN_REPORTS: place,
      ...(stageTools.includes('playwright') && { PLOVIN_LEAVES: 'playwright' }),
      // What these remember of an earlier run is no run.
      TURBO_CACHE: 'local:,remote:',
      WIREIT_CACHE: 'none',
      NX_SKIP_NX_CACHE: 'true',
      // Turbo hands on only the variables that it knows.
      TURBO_ENV_MODE: 'loose',
    })
    return { ...ran, reported: await readFrom(place) }
  })

async function throughOurs(env: Env): Promise<Env> {
  // As they know themselves: they take out again what stands here.
  const home = await realpath(folder)
  const load = join(home, 'load.cjs').replaceAll('\\', '/')
  const node = OS.family === 'windows' ? null : await which('node', env)
  const path = joinPath([join(home, 'bin'), ...pathDirs(env, OS.family)], OS.family)
  return {
    ...(node ? { ...withPath(env, path, OS.family), PLOVIN_NODE: node } : env),
    NODE_OPTIONS: [`--require="${load}"`, env.NODE_OPTIONS].filter(Boolean).join(' '),
    PYTHONPATH: [join(home, 'python'), env.PYTHONPATH].filter(Boolean).join(delimiter),
    // Nothing of Python's own is left beside the files that it reads.
    PYTHONDONTWRITEBYTECODE: '1',
  }
}

type Note = Partial<TestRun & CheckerRun & { isBelow: boolean; watches: string }>

async function readFrom(place: string): Promise<Reported> {
  const names = (await readdir(place)).sort()
  const notes = await Promise.all(names.map(name => readNote(join(place, name))))
  return {
    tests: notes.filter((note): note is TestRun => note.testResults !== undefined),
    checkers: notes.filter((note): note is CheckerRun => note.checker !== undefined),
    missesCoverage: notes.some(note => note.isBelow),
    watches: notes.find(note => note.watches)?.watches ?? null,
  }
}

/** The test runner may have been ended while it wrote the note. */
const readNote = async (path: string): Promise<Note> =>
  objectIn<Note>(await readFile(path, 'utf8').catch(() => '')) ?? {
    testResults: [],
    errors: [],
    isDone: false,
    tool: 'The test runner',
    version: null,
  }
