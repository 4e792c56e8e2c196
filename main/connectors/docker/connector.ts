// Docker: the engine on this computer, which every stage works with, and the host that products are deployed to.

import { type Env, OS } from '../../core/platform'
import { getShellEnv } from '../../core/process'
import { fail, ok } from '../../core/result'
import {
  type Connector,
  type ConnectorStatus,
  type ConnectorTest,
  clearSealed,
  writeSealed,
} from '../../integrations'
import { blankStatus, messageOf, timed } from '../common/status'
import { ServiceError } from '../common/web'
import { sshAgentRunning } from '../ssh/client'
import { findSshKeys } from '../ssh/login'
import { dockerApp, openEngine } from './desktop'
import { type DockerEngine, readEngine, runTestContainer, type TestContainer } from './engine'
import { checkRemote, type RemoteCheck, type RemoteView, readRemote, remoteFrom, remoteView } from './remote'
import { askServerProgram, type ServerProgram } from './server-program'

export interface DockerFacts {
  engine: DockerEngine
  remote: RemoteView | null
  /** The maker's MCP server for remote hosts, where it is installed. */
  program: ServerProgram | null
  /** Private keys in the user's home folder. */
  sshKeys: string[]
  sshAgent: boolean
}

export const dockerConnector: Connector = {
  connectionType: 'cli',
  status: () =>
    timed(async () => {
      const env = await getShellEnv()
      return statusOf(env, readEngine(env))
    }),
  test,
  configFor({ docker, server }) {
    if (!docker) return {}
    const { engine, remote } = docker
    const rows = {
      engine: engine.product ?? 'Docker Engine',
      version: engine.version,
      context: engine.context,
      platform: engine.platform,
      buildx: engine.buildx,
      compose: engine.compose,
      remoteHost: remote && `${remote.host}:${remote.port}`,
      remoteAccess: remote && docker.program && accessLabel(remote.lifecycle),
      server: server && `${server.name} ${server.version}`.trim(),
    }
    return Object.fromEntries(Object.entries(rows).filter((row): row is [string, string] => Boolean(row[1])))
  },
  async configure(input, signal) {
    try {
      const env = await getShellEnv()
      const { remote } = (input ?? {}) as { remote?: unknown }
      if (remote === null) {
        clearSealed('docker', 'remote')
        return ok(await statusOf(env, readEngine(env)))
      }
      const host = await remoteFrom(remote, env)
      const check = await checkRemote(host, env, signal)
      if (!check.reachable) throw new ServiceError([check.error, ...check.causes].join(' '))
      const saved = await writeSealed('docker', 'remote', host)
      return saved.ok ? ok(await statusOf(env, readEngine(env), check)) : saved
    } catch (error) {
      return fail('configure_failed', messageOf(error))
    }
  },
  forget: () => clearSealed('docker', 'remote'),
  openApp: async () => openEngine(await getShellEnv()),
}

const accessLabel = (lifecycle: boolean) => (lifecycle ? 'Read-only + start / stop / restart' : 'Read-only')

/** `known`: how the remote host has just answered. */
async function statusOf(
  env: Env,
  reading: Promise<DockerEngine>,
  known?: RemoteCheck,
): Promise<ConnectorStatus> {
  const [engine, host, sshKeys, sshAgent] = await Promise.all([
    reading,
    lookAtHost(env, known),
    findSshKeys(),
    sshAgentRunning(env),
  ])
  const app = dockerApp(engine)
  const { remote, server, tools, program } = host
  return blankStatus({
    toolId: 'docker',
    product: 'Docker',
    kind: 'docker',
    transport: 'stdio',
    serverUrl: engine.cli?.path ?? 'docker',
    authorized: engine.running,
    app,
    server,
    tools,
    error: engine.error,
    docker: { engine, remote, program, sshKeys, sshAgent },
  })
}

async function lookAtHost(env: Env, known?: RemoteCheck) {
  const host = await readRemote()
  const check = host && (known ?? (await checkRemote(host, env)))
  const answer = await askServerProgram(check?.reachable ? host : null, env)
  return { ...answer, remote: host && check && remoteView(host, check) }
}

async function test(): Promise<ConnectorTest> {
  const env = await getShellEnv()
  const reading = readEngine(env)
  const [status, container] = await Promise.all([
    statusOf(env, reading),
    reading.then(({ running }) => (running ? runTestContainer(env) : null)),
  ])
  // Everybody has an engine of their own.
  return { ...describe(status, container), onlyHere: true, latencyMs: container?.latencyMs ?? 0, status }
}

function describe({ app, docker }: ConnectorStatus, container: TestContainer | null) {
  const { engine, remote } = docker!
  const no = (message: string) => ({ ok: false, message })
  if (!engine.cli) {
    return no(
      app?.installed
        ? 'Docker Desktop is installed but hasn’t added the docker CLI yet. Start it once.'
        : `Docker isn’t installed on ${OS.thisDevice}.`,
    )
  }
  if (!container) return no(engine.error ?? 'Docker isn’t running.')
  if (container.error) return no(container.error)
  const parts = [
    engine.product ?? 'Docker Engine',
    engine.version && `engine ${engine.version}`,
    engine.platform,
    `hello-world ran in ${(container.latencyMs / 1000).toFixed(1)} s`,
    remote && describeRemote(remote),
  ]
  return { ok: true, message: parts.filter(Boolean).join(' · ') }
}

const describeRemote = ({ host, reachable, version, error }: RemoteView) =>
  reachable ? `remote ${host} · Docker ${version}` : `remote ${host} unreachable: ${error}`
