// Whole applications for the tests of the stages: several people at once, each on a computer of their own, and any of them
// killed in the middle of whatever it does.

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

const BUILD = "await (await import('vite')).build(JSON.parse(process.argv[1]))"

/** In a process of its own: the tools that build it would stay in this one's memory, and slow down all that it starts. */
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
  // Some packages can't become part of a program.
  symlinkSync(resolve('node_modules'), join(folder, 'node_modules'), 'junction')
}

/**
 * Requests that change something. Each try leaves a run with a log to read: were reading counted too, the moments would
 * grow faster than they are tried. Nor do signs of life count: they come when they come.
 */
const WRITES = /^(?!GET |PUT .*\/drive$)/

/** What ends the application: requests to the services, or a program that it runs, by the calls that count (for grep). */
export type Death = 'request' | { requests: RegExp } | { program: string; calls: RegExp }

/** Everything by which git changes a repository. */
export const GIT_WRITES: Death = {
  program: 'git',
  calls:
    /(^| )(add|branch|checkout|clone|commit|commit-tree|fetch|merge|push|reset|restore|stash|switch|update-ref|worktree)( |$)/,
}

export interface ApplicationOptions {
  /** Whose computer it is. The test's own user without it. */
  person?: Colleague
  by?: Death
  /** Where it finds other services, beside those of the test. */
  settings?: Record<string, string>
  /** At the so many-th of these: before it when the number is odd, right behind it when it is even. */
  dies?: number
  /** A module that adds an area which comes later. */
  main?: string
}

export class Died extends Error {}

export async function startApplication(
  t: TestStages,
  { person, by = 'request', settings, dies, main = APPLICATION }: ApplicationOptions = {},
) {
  const name = relative(resolve('main'), main).replaceAll(sep, '-')
  const program = join(await madeOnce(name, folder => buildApplication(main, folder)), PROGRAM)
  const setup: Setup = {
    userData: person?.userData ?? t.userData,
    addresses: {
      ...t.github?.double.env,
      ...settings,
      PLOVIN_PIPELINE_API_URL: config().pipelineApiUrl,
      PLOVIN_B2C_URL: config().accountsUrl,
    },
    token: person?.token ?? (await getIdToken()) ?? '',
    dies: by === 'request' || 'requests' in by ? (dies ?? null) : null,
    requests: by !== 'request' && 'requests' in by ? by.requests.source : WRITES.source,
  }
  const env: NodeJS.ProcessEnv = { ...process.env, ...person?.env }
  if (by !== 'request' && 'program' in by && dies) env.PATH = deadlyPath(t.folder, by, dies, env.PATH ?? '')
  const child = fork(program, [JSON.stringify(setup)], { silent: true, env })
  onTestFinished(() => void child.kill('SIGKILL'))
  const died = once(child, 'exit').then(() => Promise.reject(new Died()))
  died.catch(() => {})

  const waiting = new Map<number, (answer: Result<unknown>) => void>()
  const started = once(child, 'message')
  await Promise.race([started, died])
  child.on('message', ([id, answer]: [number, Result<unknown>]) => waiting.get(id)?.(answer))
  let count = 0
  async function ask<T>(what: string, ...args: unknown[]): Promise<T> {
    const id = ++count
    const answer = new Promise<Result<unknown>>(resolve => waiting.set(id, resolve))
    child.send([id, what, ...args], () => {})
    return must((await Promise.race([answer, died])) as Result<T>)
  }
  return {
    /** "quit", "sign in" (with a token), a channel, or an operation of a stage: "features.approve". */
    ask,
    view: <K extends StageKind>(kind: K, refresh = false) =>
      ask<StageViews[K]>(`${kind}.state`, t.id, refresh),
    async idle<K extends StageKind>(kind: K): Promise<StageViews[K]> {
      for (;;) {
        const view = await ask<StageViews[K]>(`${kind}.state`, t.id)
        if (!view.working) return view
        await sleep(LOOK_MS)
      }
    },
    end: () => child.kill('SIGKILL'),
  }
}

export type Application = Awaited<ReturnType<typeof startApplication>>

const LOOK_MS = 50

/** A program of that name first on the PATH, which runs the real one and ends the application around one of its calls. */
function deadlyPath(
  folder: string,
  { program, calls }: Extract<Death, { program: string }>,
  dies: number,
  path: string,
) {
  const bin = mkdtempSync(join(folder, 'deadly-'))
  // The agents' own calls don't count.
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
if [ $((at - 1)) -eq ${dies} ]; then kill -9 "$asks"; exit 1; fi
if [ "$at" -ne ${dies} ]; then exec ${program} "$@"; fi
${program} "$@"
kill -9 "$asks"
`
  writeFileSync(join(bin, 'path'), path)
  writeFileSync(join(bin, program), script, { mode: 0o755 })
  return [bin, path].join(delimiter)
}

/** What the user does when they see this, as an operation with its arguments; null: there is nothing left to do. */
export type Clicks<K extends StageKind> = (
  view: StageViews[K],
) => [operation: string, ...args: unknown[]] | null

/** Until there is nothing left to do. */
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
  by?: Death
  /** Every so many-th moment is tried. All of them take long: `PLOVIN_EVERY_KILL=1`. */
  every?: number
}

const TOO_OFTEN = 400

/**
 * Ends the application at one moment after the other, each time a bit later, until it isn't ended any more. In between
 * the user does what the screen offers them, and nothing else. Gives how often it was ended.
 */
export async function survives<K extends StageKind>(
  t: TestStages,
  { stage, clicks, by, settings, every = 1 }: Survival<K>,
): Promise<number> {
  const step = process.env.PLOVIN_EVERY_KILL ? 1 : every
  for (let life = 1; ; life++) {
    expect(life).toBeLessThan(TOO_OFTEN)
    try {
      const app = await startApplication(t, { by, settings, dies: life * step })
      await click(app, t.id, stage, clicks)
      app.end()
      return life - 1
    } catch (error) {
      if (!(error instanceof Died)) throw error
    }
  }
}
