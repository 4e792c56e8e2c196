// Runs a code scanner on the checkout: the program that is installed on this computer, or else its maker's Docker image.

import { type ChildRunResult, which } from '../../../../core/process'
import type { CheckContext, ExecOptions } from '../../definition'
import { commandLine } from '../../repository/commands'
import { dockerIn, dockerReady, withContainer } from './engine'

interface Scanner {
  /** The program's name, when it is installed. */
  program: string
  image: string
  /** Where the image expects the checkout. */
  mount: string
  /** Arguments that the image needs before the scanner's own. */
  entry?: readonly string[]
}

export interface Scan {
  /** The command line for people. */
  command: string
  result: ChildRunResult
  /** Docker couldn't start the scanner, so its failure says nothing about the code. */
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
  /** The checkout's path as the scanner sees it. */
  root: string
  scan(args: readonly string[], options?: ScanOptions): Promise<Scan>
}

/** The exit code of `docker run` when Docker itself has failed, and not the program in the container. */
const DOCKER_FAILED = 125

/** When there is neither the program nor a running Docker, `hasDocker` tells whether Docker is at least installed. */
export async function findScanner(
  context: CheckContext,
  { program, image, mount, entry = [] }: Scanner,
): Promise<ReadyScanner | { label: null; hasDocker: boolean }> {
  const { repo, shellEnv, timeoutMs, exec } = context
  const installed = await which(program, shellEnv)
  if (installed) {
    return {
      label: `${program} CLI`,
      isInDocker: false,
      root: repo.root,
      async scan(args, { env, onLine } = {}) {
        const result = await exec(installed, args, { timeoutMs, env: { ...shellEnv, ...env }, onLine })
        return { command: commandLine(installed, args), result, wasNotStarted: false }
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
      withContainer(context, bin, async nameOptions => {
        const mountOptions = ['-v', `${repo.root}:${mount}`, '-w', mount]
        const runArgs = ['run', '--rm', ...nameOptions, ...docker, ...mountOptions, image, ...entry, ...args]
        const result = await dockerIn(context, bin)(runArgs, { echo: true, timeoutMs, env, onLine })
        return { command: commandLine(bin, runArgs), result, wasNotStarted: result.code === DOCKER_FAILED }
      }),
  }
}
