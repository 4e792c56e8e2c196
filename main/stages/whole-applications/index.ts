// Starts whole applications for the tests of the stages. Each runs in a process of its own, as on another person's
// computer, and a test can kill any of them in the middle of its work.

import { execFile, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join, relative, resolve, sep } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { expect, onTestFinished } from 'vitest'
import type { StageViews } from '../../core/bridge/stage-views'
import { config } from '../../core/config'
import { madeOnce } from '../../core/for-tests/made-once'
import type { Result } from '../../core/result'
import { getIdToken } from '../../session'
import { must } from '../../session/for-tests'
import type { StageKind } from '../../session/records'
import type { Colleague, TestStages } from '../for-tests'
import type { Setup } from './application.fixture'

const APPLICATION = join(import.meta.dirname, 'application.fixture.ts')
const PROGRAM = 'application.mjs'
const TEST_REPORTERS = join(import.meta.dirname, '../checks/reporters')

const BUILD = "await (await import('vite')).build(JSON.parse(process.argv[1]))"

/** Builds the application in a process of its own: the tools for that take much memory, and would slow this one down. */
async function buildApplication(main: string, folder: string): Promise<void> {
  const options = {
    configFile: false,
    logLevel: 'error',
    root: import.meta.dirname,
    ssr: { noExternal: true, external: ['libsql', '@napi-rs/keyring', 'sharp'] },
    build: {
      ssr: main,
      outDir: folder,
      emptyOutDir: false,
      target: 'node20',
      rolldownOptions: { output: { entryFileNames: PROGRAM } },
    },
  }
  const args = ['--input-type=module', '--eval', BUILD, JSON.stringify(options)]
  await promisify(execFile)(process.execPath, args, { cwd: import.meta.dirname })
  // Packages with binaries can't be built in, so the program finds them here.
  symlinkSync(resolve('node_modules'), join(folder, 'node_modules'), 'junction')
}

/**
 * Requests that change something. Only they count as moments at which the application can die. Each attempt leaves one
 * more log to read, so if reading counted, there would be more new moments than attempts. Signs of life don't count,
 * since nobody can tell when they are sent.
 */
const WRITES = /^(?!GET |PUT .*\/drive$)/

/**
 * What kills the application: a request to the services, or a call of a program. `calls` says by its arguments which calls count, and is
 * used by grep.
 */
export type Death = 'request' | { requests: RegExp } | { program: string; calls: RegExp }

/** Everything by which git changes a repository. */
export const GIT_WRITES: Death = {
  program: 'git',
  calls:
    /(^| )(add|branch|checkout|clone|commit|commit-tree|fetch|merge|push|reset|restore|stash|switch|update-ref|worktree)( |$)/,
}

export interface ApplicationOptions {
  /** The person at that computer. Without one, it is the test's own user. */
  person?: Colleague
  diesBy?: Death
  /** Environment variables with the addresses of further services. */
  settings?: Record<string, string>
  /**
   * The moment at which it dies. Each request or call has two: 1 is right before the first, 2 right after it, 3 before
   * the second. Without a number, it lives.
   */
  diesAt?: number
  /** The module to start, when a test needs more than the stages. */
  main?: string
}

/** The application was killed before it could answer. */
export class Died extends Error {}

export async function startApplication(
  stages: TestStages,
  { person, diesBy = 'request', settings, diesAt, main = APPLICATION }: ApplicationOptions = {},
) {
  const name = relative(resolve('main'), main).replaceAll(sep, '-')
  const program = join(await madeOnce(name, folder => buildApplication(main, folder)), PROGRAM)
  const deadlyProgram = diesBy !== 'request' && 'program' in diesBy ? diesBy : null
  const deadlyRequests = diesBy !== 'request' && 'requests' in diesBy ? diesBy.requests : WRITES
  const setup: Setup = {
    userData: person?.userData ?? stages.userData,
    addresses: {
      ...stages.github?.double.env,
      ...settings,
      PLOVIN_PIPELINE_API_URL: config().pipelineApiUrl,
      PLOVIN_B2C_URL: config().accountsUrl,
    },
    token: person?.token ?? (await getIdToken()) ?? '',
    testReporters: TEST_REPORTERS,
    diesAt: deadlyProgram ? null : (diesAt ?? null),
    requests: deadlyRequests.source,
  }
  const env: NodeJS.ProcessEnv = { ...process.env, ...person?.env }
  if (deadlyProgram && diesAt) {
    env.PATH = deadlyPath(stages.folder, deadlyProgram, diesAt, env.PATH ?? '')
  }

  const child = fork(program, [JSON.stringify(setup)], { silent: true, env })
  onTestFinished(() => void child.kill('SIGKILL'))
  const died = once(child, 'exit').then(() => Promise.reject(new Died()))
  died.catch(() => {})
  const started = once(child, 'message')
  await Promise.race([started, died])

  /** What takes the answer to each question, by the question's number. */
  const waitingForAnswer = new Map<number, (answer: Result<unknown>) => void>()
  child.on('message', ([id, answer]: [number, Result<unknown>]) => waitingForAnswer.get(id)?.(answer))
  let questionCount = 0
  async function ask<T>(operation: string, ...args: unknown[]): Promise<T> {
    const id = ++questionCount
    const answer = new Promise<Result<unknown>>(resolve => waitingForAnswer.set(id, resolve))
    child.send([id, operation, ...args], () => {})
    return must((await Promise.race([answer, died])) as Result<T>)
  }

  return {
    /** Does something in the application: "quit", "sign in" with a token, a channel, or an operation of a stage as "features.approve". */
    ask,
    view: <K extends StageKind>(kind: K, refresh = false) =>
      ask<StageViews[K]>(`${kind}.state`, stages.id, refresh),
    /** Waits until a stage's work is over, and gives its view. */
    async idle<K extends StageKind>(kind: K): Promise<StageViews[K]> {
      for (;;) {
        const view = await ask<StageViews[K]>(`${kind}.state`, stages.id)
        if (!view.working) return view
        await sleep(LOOK_MS)
      }
    },
    end: () => child.kill('SIGKILL'),
  }
}

export type Application = Awaited<ReturnType<typeof startApplication>>

const LOOK_MS = 50

/**
 * Puts a program of the same name first on the PATH. It runs the real one, and kills the application before or after one of its calls.
 * Answers the new PATH.
 */
function deadlyPath(
  folder: string,
  { program, calls }: Extract<Death, { program: string }>,
  diesAt: number,
  path: string,
) {
  const bin = mkdtempSync(join(folder, 'deadly-'))
  // Only calls by the application itself count, and not those by its agents. Each adds two bytes to the file "count". So its size is
  // the moment right after this call, as `diesAt` counts them, and one less is the moment right before it.
  const script = `#!/bin/sh
bin=$(dirname "$0")
PATH=$(cat "$bin/path")
at=0
asks=$PPID
# On Linux the application has a small process start its programs.
if [ "$asks" != "$DYING_APPLICATION" ] && [ -r "/proc/$asks/status" ]; then
  asks=$(sed -n 's/^PPid:[^0-9]*//p' "/proc/$asks/status")
fi
if [ "$asks" = "$DYING_APPLICATION" ] && printf '%s' "$*" | grep -Eq '${calls.source}'; then
  printf .. >> "$bin/count"
  at=$(wc -c < "$bin/count")
fi
if [ $((at - 1)) -eq ${diesAt} ]; then kill -9 "$asks"; exit 1; fi
if [ "$at" -ne ${diesAt} ]; then exec ${program} "$@"; fi
${program} "$@"
kill -9 "$asks"
`
  writeFileSync(join(bin, 'path'), path)
  writeFileSync(join(bin, program), script, { mode: 0o755 })
  return [bin, path].join(delimiter)
}

/** What the user does when they see this view, as an operation with its arguments. Null: there is nothing left to do. */
export type Clicks<K extends StageKind> = (
  view: StageViews[K],
) => [operation: string, ...args: unknown[]] | null

/** Does what the user would do, until there is nothing left. */
export async function click<K extends StageKind>(
  app: Application,
  projectId: string,
  kind: K,
  clicks: Clicks<K>,
): Promise<void> {
  for (;;) {
    const view = await app.idle(kind)
    const next = clicks(view)
    if (!next) return
    await app.ask(`${kind}.${next[0]}`, projectId, ...next.slice(1))
  }
}

interface Survival<K extends StageKind> extends Pick<ApplicationOptions, 'settings'> {
  stage: K
  clicks: Clicks<K>
  diesBy?: Death
  /** With 3, only every third moment is tried, since all of them take long. `PLOVIN_EVERY_KILL=1` tries them all. */
  triesEvery?: number
}

/** After so many deaths, the application doesn't get on any more. */
const TOO_OFTEN = 400

/**
 * Kills the application again and again, each time at a later moment, until it gets through its work alive. In between,
 * the user does only what the screen offers them. Answers how often it was killed.
 */
export async function survives<K extends StageKind>(
  stages: TestStages,
  { stage, clicks, diesBy, settings, triesEvery = 1 }: Survival<K>,
): Promise<number> {
  const step = process.env.PLOVIN_EVERY_KILL ? 1 : triesEvery
  for (let life = 1; ; life++) {
    expect(life).toBeLessThan(TOO_OFTEN)
    try {
      const app = await startApplication(stages, { diesBy, settings, diesAt: life * step })
      await click(app, stages.id, stage, clicks)
      app.end()
      return life - 1
    } catch (error) {
      if (!(error instanceof Died)) throw error
    }
  }
}
