// Docker: the engine on this computer, which every stage works with, and the host that products are deployed to.

import type {
  ConnectorStatus,
  DockerEngine,
  RemoteCheck,
  RemoteHost,
  RemoteView,
} from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { getShellEnv } from '../../core/process'
import { timed } from '../../core/time-limit'
import { blankStatus, type Connector, type ConnectorTest, clearSealed } from '../../integrations'
import { Checks, type Machine } from '../common/checks'
import { keep } from '../common/kept'
import { configuring } from '../common/status'
import { ServiceError } from '../common/web'
import { sshAgentRunning } from '../ssh/client'
import { findSshKeys } from '../ssh/login'
import { withCauses } from '../ssh/problem'
import { dockerApp, openEngine } from './desktop'
import { readEngine, runTestContainer, type TestContainer } from './engine'
import { checkRemote, NOT_CHECKED, readRemote, remoteFrom, remoteView } from './remote'
import { askServerProgram, type ServerAnswer } from './server-program'

export const dockerConnector: Connector = {
  status: () =>
    timed(async () => {
      const env = await getShellEnv()
      const [engine] = await Promise.all([readEngine(env), checks.look(await savedHostCheck(env))])
      return statusOf(env, engine)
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
  configure: configuring(async (input, signal) => {
    const env = await getShellEnv()
    const { remote } = (input ?? {}) as { remote?: unknown }
    if (remote === null) {
      forget()
    } else {
      const host = await remoteFrom(remote, env)
      const check = await checkHost(host, env, signal)
      if (!check.reachable) throw new ServiceError(withCauses(check.error, check.causes))
      await keep('docker', 'remote', host)
      checks.set(HOST, check)
    }
    return statusOf(env, await readEngine(env))
  }),

  forget,
  openApp: async () => openEngine(await getShellEnv()),
}

const accessLabel = (lifecycle: boolean) => (lifecycle ? 'Read-only + start / stop / restart' : 'Read-only')

/** How the remote host has answered, and what the maker's MCP server has answered about it. */
type HostCheck = RemoteCheck & ServerAnswer

/** There is only one remote host, and its check is kept under this id. */
const HOST = 'remote'
const checks = new Checks<HostCheck>()

function forget(): void {
  checks.forget(HOST)
  clearSealed('docker', 'remote')
}

async function checkHost(host: RemoteHost, env: Env, signal?: AbortSignal): Promise<HostCheck> {
  const check = await checkRemote(host, env, signal)
  return { ...check, ...(await askServerProgram(check.reachable ? host : null, env)) }
}

/** The check of the saved host; empty when there is none. */
async function savedHostCheck(env: Env): Promise<Machine<HostCheck>[]> {
  const host = await readRemote()
  return host ? [[HOST, () => checkHost(host, env)]] : []
}

async function statusOf(env: Env, engine: DockerEngine): Promise<ConnectorStatus> {
  const [host, sshKeys, sshAgent] = await Promise.all([readRemote(), findSshKeys(), sshAgentRunning(env)])
  const { server, tools, program, ...check } = checks.last(HOST) ?? {
    ...NOT_CHECKED,
    ...(await askServerProgram(null, env)),
  }
  const remote = host && remoteView(host, check, checks.isRunning(HOST))
  return blankStatus({
    toolId: 'docker',
    kind: 'docker',
    transport: 'stdio',
    serverUrl: engine.cli?.path ?? 'docker',
    authorized: engine.running,
    app: dockerApp(engine),
    server,
    tools,
    error: engine.error,
    docker: { engine, remote, program, sshKeys, sshAgent },
  })
}

async function test(): Promise<ConnectorTest> {
  const env = await getShellEnv()
  const [{ engine, container }] = await Promise.all([tryEngine(env), checks.renew(await savedHostCheck(env))])
  const status = await statusOf(env, engine)
  // Everybody has an engine of their own, so this result says nothing about others' computers.
  return { ...describe(status, container), onlyHere: true, latencyMs: container?.latencyMs ?? 0, status }
}

async function tryEngine(env: Env) {
  const engine = await readEngine(env)
  return { engine, container: engine.running ? await runTestContainer(env) : null }
}

function describe({ app, docker }: ConnectorStatus, container: TestContainer | null) {
  const { engine, remote } = docker!
  const failure = (message: string) => ({ ok: false, message })
  if (!engine.cli) {
    return failure(
      app?.installed
        ? 'Docker Desktop is installed but hasn’t added the docker CLI yet. Start it once.'
        : `Docker isn’t installed on ${OS.thisDevice}.`,
    )
  }
  if (!container) return failure(engine.error ?? 'Docker isn’t running.')
  if (container.error) return failure(container.error)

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
