// Docker on this computer, as far as checks use it: whether it answers, and containers of which none outlives its check.

import { setTimeout as wait } from 'node:timers/promises'
import { type Env, OS } from '../../../../core/platform'
import { type ChildRunResult, run, which } from '../../../../core/process'
import { slug } from '../../../common/text'
import type { CheckContext, ExecOptions } from '../../definition'
import { forgetContainer, noteContainer } from './left-containers'

const ANSWER_MS = 20_000
const REMOVE_MS = 30_000
/** How long a stopped command may take until its container shows. */
const APPEARS_MS = 3000
/** Younger ones may be a colleague's, where an engine is shared. */
const LEFT_BEHIND_MS = 10 * 60_000

type DockerState =
  | { bin: string; version: string; error: null }
  /** Without `bin` it isn’t installed. `remedy` is what the user does about it: "Start Docker Desktop" */
  | { bin: string | null; version: null; error: string; remedy: string }

const START = 'Start Docker Desktop'
const OFF = { error: 'Docker isn’t running.', remedy: START }
const PROBLEMS: readonly [RegExp, typeof OFF][] = [
  [
    /500 Internal Server Error/,
    { error: 'Docker Desktop is open, but its engine isn’t answering.', remedy: START },
  ],
  [
    /permission denied/i,
    {
      error: 'Docker is running, but your user may not use it.',
      remedy: 'Add your user to the docker group and sign in again',
    },
  ],
]

export async function dockerReady({
  shellEnv,
  exec,
}: Pick<CheckContext, 'shellEnv' | 'exec'>): Promise<DockerState> {
  const bin = await which('docker', shellEnv)
  if (!bin) {
    return {
      bin,
      version: null,
      error: `Docker isn’t installed on ${OS.thisDevice}.`,
      remedy: 'Install Docker Desktop (Integrations → Docker)',
    }
  }
  const ask = dockerIn({ shellEnv, exec }, bin)
  const { code, stdout, stderr } = await ask(['version', '--format', '{{.Server.Version}}'])
  const version = code === 0 ? stdout.trim() : ''
  if (version) return { bin, version, error: null }
  return { bin, version: null, ...(PROBLEMS.find(([said]) => said.test(stderr))?.[1] ?? OFF) }
}

export type Docker = (args: readonly string[], options?: ExecOptions) => Promise<ChildRunResult>

const envOf = (shellEnv: Env): Env => ({ ...shellEnv, DOCKER_CLI_HINTS: 'false' })

/** Docker's commands aren't shown and must answer soon, unless a call says otherwise. */
export const dockerIn =
  ({ shellEnv, exec }: Pick<CheckContext, 'shellEnv' | 'exec'>, bin: string): Docker =>
  (args, { env, ...options } = {}) =>
    exec(bin, args, {
      echo: false,
      timeoutMs: ANSWER_MS,
      env: { ...envOf(shellEnv), ...env },
      ...options,
    })

/** By these, whatever a check has made is found again. */
export const ciLabels = ({ project }: Pick<CheckContext, 'project'>): string[] => [
  '--label',
  `plovin.project=${project.id}`,
  '--label',
  'plovin.purpose=ci',
]

export const ciSlug = ({ repo }: Pick<CheckContext, 'repo'>): string => slug(repo.name, 'app', 40)

/** `use` gets the options of `docker run` that name its container. Ending that command alone would leave it running. */
export async function withContainer<T>(
  context: CheckContext,
  bin: string,
  use: (options: string[], name: string) => Promise<T>,
): Promise<T> {
  const name = `plovin-ci-${ciSlug(context)}-${Date.now().toString(36)}`
  noteContainer(name, bin)
  try {
    return await use(['--name', name, ...ciLabels(context)], name)
  } finally {
    await remove(context, bin, name)
    forgetContainer(name)
  }
}

/** Also after a stop, when the context runs nothing anymore: the engine may only just be making it. */
async function remove({ shellEnv, signal }: CheckContext, bin: string, name: string): Promise<void> {
  const latest = Date.now() + APPEARS_MS
  for (;;) {
    const options = { env: envOf(shellEnv), timeoutMs: REMOVE_MS, windowsHide: true }
    const { stdout } = await run(bin, ['rm', '-f', '-v', name], options)
    if (stdout.trim() || !signal.aborted || Date.now() > latest) return
    await wait(300)
  }
}

/** What this project's checks left when the application ended before them. */
export async function removeLeftBehind({ project }: CheckContext, docker: Docker): Promise<void> {
  const filters = [`label=plovin.project=${project.id}`, 'label=plovin.purpose=ci'].flatMap(label => [
    '--filter',
    label,
  ])
  const { stdout } = await docker(['ps', '-a', ...filters, '--format', '{{.Names}}'])
  const old = stdout.split('\n').filter(name => startedAt(name) < Date.now() - LEFT_BEHIND_MS)
  if (old.length) await docker(['rm', '-f', '-v', ...old], { timeoutMs: REMOVE_MS })
}

/** A container's name ends with the time. Not a number for other names. */
const startedAt = (name: string): number =>
  Number.parseInt(/^plovin-ci-.*-([\da-z]+)$/.exec(name)?.[1] ?? '', 36)
