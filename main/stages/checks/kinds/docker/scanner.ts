// A scanner that this computer has, or else its maker's image of it. Either way it works on the checkout.

import { type ChildRunResult, which } from '../../../../core/process'
import type { CheckContext, ExecOptions } from '../../definition'
import { commandLine } from '../../repository/commands'
import { dockerIn, dockerReady, withContainer } from './engine'

interface Scanner {
  program: string
  image: string
  /** Where the image expects the checkout. */
  mount: string
  /** What the image is told before the arguments. */
  entry?: readonly string[]
}

export interface Scan {
  /** As people are shown it. */
  command: string
  result: ChildRunResult
  /** Docker couldn't start it: that says nothing about the code. */
  wasNotStarted: boolean
}

interface ScanOptions extends Pick<ExecOptions, 'env' | 'onLine'> {
  /** Options for `docker run`. */
  docker?: readonly string[]
}

export interface ReadyScanner {
  /** "semgrep CLI" */
  label: string
  isInDocker: boolean
  /** The checkout, as the scanner sees it. */
  root: string
  scan(args: readonly string[], options?: ScanOptions): Promise<Scan>
}

/** By which `docker run` tells its own failures from the program's. */
const DOCKER_FAILED = 125

/** Without one, it tells whether Docker is at least installed. */
export async function findScanner(
  context: CheckContext,
  { program, image, mount, entry = [] }: Scanner,
): Promise<ReadyScanner | { label: null; hasDocker: boolean }> {
  const { repo, shellEnv, timeoutMs, exec } = context
  const own = await which(program, shellEnv)
  if (own) {
    return {
      label: `${program} CLI`,
      isInDocker: false,
      root: repo.root,
      async scan(args, { env, onLine } = {}) {
        const result = await exec(own, args, { timeoutMs, env: { ...shellEnv, ...env }, onLine })
        return { command: commandLine(own, args), result, wasNotStarted: false }
      },
    }
  }
  const { bin, error } = await dockerReady(context)
  if (error !== null) return { label: null, hasDocker: bin !== null }
  return {
    label: `Docker (${image})`,
    isInDocker: true,
    root: mount,
    scan: (args, { env, onLine, docker = [] } = {}) =>
      withContainer(context, bin, async named => {
        const run = ['run', '--rm', ...named, ...docker, '-v', `${repo.root}:${mount}`, '-w', mount, image]
        const all = [...run, ...entry, ...args]
        const result = await dockerIn(context, bin)(all, { echo: true, timeoutMs, env, onLine })
        return { command: commandLine(bin, all), result, wasNotStarted: result.code === DOCKER_FAILED }
      }),
  }
}
