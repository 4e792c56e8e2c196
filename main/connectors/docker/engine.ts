// Reads how the Docker engine on this computer is. The docker command is asked, so that the context counts which the user has
// chosen for it.

import type { DockerEngine } from '../../../common/connections'
import { objectIn } from '../../../common/json'
import { config } from '../../core/config'
import type { Env } from '../../core/platform'
import { firstLine, run, stripAnsi, tildify, which } from '../../core/process'
import { timed } from '../../core/time-limit'
import { firstWords } from '../common/status'
import { wordOf } from '../common/web'

const ANSWER_MS = 10_000
const CONTAINER_MS = 120_000
const TEST_IMAGE = 'hello-world'

/** What `docker version` prints of an engine, here or on a host. */
export interface EngineVersion {
  Version?: unknown
  Os?: unknown
  Arch?: unknown
  Platform?: { Name?: unknown }
}

interface VersionAnswer {
  Client: { Version?: string; Context?: string }
  /** Null: the engine doesn't answer. */
  Server: EngineVersion | null
}

export async function readEngine(env: Env): Promise<DockerEngine> {
  const docker = await which('docker', env)
  const notInstalled: DockerEngine = {
    cli: null,
    context: null,
    running: false,
    product: null,
    version: null,
    platform: null,
    buildx: null,
    compose: null,
    error: null,
  }
  if (!docker) return notInstalled

  const ask = (...args: string[]) => run(docker, args, { env, timeoutMs: ANSWER_MS, windowsHide: true })
  const answer = await ask('version', '--format', '{{json .}}')
  // A command that fails may print something else than JSON.
  const { Client, Server } = objectIn<VersionAnswer>(answer.stdout) ?? {}
  const context = Client?.Context || null
  const cli = { path: tildify(docker), version: Client?.Version || null }
  const installed: DockerEngine = { ...notInstalled, cli, context }
  const version = wordOf(Server?.Version)
  if (answer.code !== 0 || !Server || !version) {
    const output = answer.spawnError ?? answer.stderr
    const error = answer.timedOut
      ? `The Docker engine didn’t answer within ${ANSWER_MS / 1000} s.`
      : explainEngine(output, context)
    return { ...installed, error, isOff: ENGINE_IS_OFF.test(output) }
  }

  const [buildx, compose] = await Promise.all([
    ask('buildx', 'version'),
    ask('compose', 'version', '--short'),
  ])
  return {
    ...installed,
    running: true,
    product: wordOf(Server.Platform?.Name),
    version,
    platform: platformOf(Server),
    buildx: (buildx.code === 0 && /\bv?(\d+\.\d+\.\d+)/.exec(buildx.stdout)?.[1]) || null,
    compose: (compose.code === 0 && firstLine(compose.stdout).trim().replace(/^v/, '')) || null,
  }
}

/** "linux/amd64" */
export function platformOf({ Os, Arch }: EngineVersion): string | null {
  const system = wordOf(Os)
  const machine = wordOf(Arch)
  return system && machine && `${system}/${machine}`
}

/** What the docker command says when the engine doesn't run. */
export const ENGINE_IS_OFF =
  /failed to connect to the docker api|cannot connect to the docker daemon|docker daemon (?:is not )?running/i

/**
 * For a command that runs on a host itself: there, Docker may also be cut off in the middle of an answer while it starts or
 * stops.
 */
export const HOST_ENGINE_IS_OFF = new RegExp(`${ENGINE_IS_OFF.source}|error during connect`, 'i')

/** A sentence for what the docker command has printed when it has failed. */
export function explainEngine(output: string, context: string | null): string {
  if (ENGINE_IS_OFF.test(output)) {
    return context ? `Docker isn’t running (context ${context}).` : 'Docker isn’t running.'
  }
  if (output.includes('500 Internal Server Error')) {
    return 'Docker Desktop is open, but its engine isn’t answering (HTTP 500). Start it; if it stays stuck, restart Docker Desktop.'
  }
  return firstWords(stripAnsi(output)) || 'The Docker engine didn’t answer.'
}

export interface TestContainer {
  latencyMs: number
  /** Null: it ran. */
  error: string | null
}

/** Runs a small container, to prove that this engine can run something. */
export async function runTestContainer(env: Env): Promise<TestContainer> {
  const docker = (await which('docker', env)) ?? 'docker'
  const labels = ['plovin.check=docker', ...(config().testMode ? ['plovin.test=1'] : [])]
  const args = ['run', '--rm', '--pull=missing', ...labels.flatMap(label => ['--label', label]), TEST_IMAGE]
  const { latencyMs, ...result } = await timed(() =>
    run(docker, args, { env, timeoutMs: CONTAINER_MS, windowsHide: true }),
  )
  const { code, stdout, stderr, spawnError = '', timedOut } = result
  if (code === 0 && stdout.includes('Hello from Docker!')) return { latencyMs, error: null }
  const why = timedOut
    ? 'it didn’t finish within 2 minutes'
    : firstLine(spawnError, stripAnsi(stderr), stripAnsi(stdout)) || `exit code ${code}`
  return { latencyMs, error: `Docker answers, but couldn’t run the hello-world container: ${why}` }
}
