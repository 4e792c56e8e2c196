// What the checks need of Docker: whether it answers, how its commands are run, and containers that are removed with their check.

import { setTimeout as wait } from 'node:timers/promises'
import { type Env, OS } from '../../../../core/platform'
import { type ChildRunResult, run, which } from '../../../../core/process'
import { slug } from '../../../common/text'
import type { CheckContext, ExecOptions } from '../../definition'
import { forgetContainer, noteContainer } from './left-containers'

const ANSWER_MS = 20_000
const REMOVE_MS = 30_000
/** After a stopped `docker run`, its container may still appear for this long. */
const APPEARS_MS = 3000
/** Only older containers are removed as left behind. Younger ones may be in use by a colleague who shares the Docker engine. */
const LEFT_BEHIND_MS = 10 * 60_000

type DockerState =
  | { bin: string; version: string; error: null }
  /** `bin` is null when Docker isn't installed. `remedy` is what the user does about it: "Start Docker Desktop" */
  | { bin: string | null; version: null; error: string; remedy: string }

const START = 'Start Docker Desktop'
const OFF = { error: 'Docker isn’t running.', remedy: START }
/** Other reasons why Docker doesn't answer, by its message. */
const PROBLEMS: readonly [message: RegExp, problem: typeof OFF][] = [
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
  return { bin, version: null, ...(PROBLEMS.find(([message]) => message.test(stderr))?.[1] ?? OFF) }
}

/** Runs a Docker command, as `docker(['ps', '-a'])`. */
export type Docker = (args: readonly string[], options?: ExecOptions) => Promise<ChildRunResult>

const envOf = (shellEnv: Env): Env => ({ ...shellEnv, DOCKER_CLI_HINTS: 'false' })

/** By default, the commands aren't shown in the check's terminal, and have to answer soon. */
export const dockerIn =
  ({ shellEnv, exec }: Pick<CheckContext, 'shellEnv' | 'exec'>, bin: string): Docker =>
  (args, { env, ...options } = {}) =>
    exec(bin, args, {
      echo: false,
      timeoutMs: ANSWER_MS,
      env: { ...envOf(shellEnv), ...env },
      ...options,
    })

/** Labels by which the checks' images and containers are found again. */
export const ciLabels = ({ project }: Pick<CheckContext, 'project'>): string[] => [
  '--label',
  `plovin.project=${project.id}`,
  '--label',
  'plovin.purpose=ci',
]

export const ciSlug = ({ repo }: Pick<CheckContext, 'repo'>): string => slug(repo.name, 'app', 40)

/**
 * Removes the container after `use`. Ending `docker run` alone would leave it running. `use` gets the options by which `docker run` gives the
 * container its name.
 */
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

/**
 * Tries again for a moment after the check was stopped, since the engine may only just be making the container. The context runs nothing any
 * more by then, so this doesn't use it.
 */
async function remove({ shellEnv, signal }: CheckContext, bin: string, name: string): Promise<void> {
  const deadline = Date.now() + APPEARS_MS
  for (;;) {
    const options = { env: envOf(shellEnv), timeoutMs: REMOVE_MS, windowsHide: true }
    const { stdout } = await run(bin, ['rm', '-f', '-v', name], options)
    if (stdout.trim() || !signal.aborted || Date.now() > deadline) return
    await wait(300)
  }
}

/** Removes containers of this project's checks that are left because the application ended before them. */
export async function removeLeftBehind({ project }: CheckContext, docker: Docker): Promise<void> {
  const filters = [`label=plovin.project=${project.id}`, 'label=plovin.purpose=ci'].flatMap(label => [
    '--filter',
    label,
  ])
  const { stdout } = await docker(['ps', '-a', ...filters, '--format', '{{.Names}}'])
  const oldNames = stdout.split('\n').filter(name => startedAt(name) < Date.now() - LEFT_BEHIND_MS)
  if (oldNames.length) await docker(['rm', '-f', '-v', ...oldNames], { timeoutMs: REMOVE_MS })
}

/** When a container was started: the time ends its name. NaN for containers with other names. */
const startedAt = (name: string): number =>
  Number.parseInt(/^plovin-ci-.*-([\da-z]+)$/.exec(name)?.[1] ?? '', 36)
