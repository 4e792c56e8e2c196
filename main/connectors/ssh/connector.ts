// The servers that the user logs in to: each is saved only once it has let the application in.

import type { ConnectorStatus, ServerCheck, SshClient, SshServer } from '../../../common/connections'
import { config } from '../../core/config'
import { type Env, OS } from '../../core/platform'
import { getShellEnv, lastLine, tildify } from '../../core/process'
import { timed } from '../../core/time-limit'
import { blankStatus, type Connector, clearSealed } from '../../integrations'
import { Checks, type Machine } from '../common/checks'
import { ensureReadable } from '../common/kept'
import { configuring } from '../common/status'
import { ServiceError } from '../common/web'
import { expectedSsh, readClient, sshAgentRunning } from './client'
import { findSshKeys } from './login'
import { inOneText } from './problem'
import { readServers, savedServer, serverFrom, writeServers } from './servers'
import { tryLogin } from './try-login'

const CHECK = 'uname -srm'
const LONGEST_SYSTEM = 100

const NOT_CHECKED: ServerCheck = {
  reachable: null,
  system: null,
  latencyMs: null,
  error: null,
  causes: [],
  checkedAt: null,
}

const checks = new Checks<ServerCheck>()

export const sshConnector: Connector = {
  status: () =>
    timed(async () => {
      const env = await getShellEnv()
      const client = await readClient(env)
      if (client) await checks.look(await logins(env))
      return statusOf(env, client)
    }),
  test,
  configFor({ ssh }) {
    if (!ssh) return {}
    const { client, servers } = ssh
    return {
      ...(client && { client: client.version || client.path }),
      ...(servers.length && {
        servers: servers.map(({ name, host, port }) => `${name} (${host}:${port})`).join(', '),
      }),
    }
  },
  configure: configuring(async (input, signal) => {
    const env = await getShellEnv()
    await change(input, env, signal)
    return statusOf(env, await readClient(env))
  }),

  async forget() {
    for (const { id } of await readServers()) checks.forget(id)
    clearSealed('ssh', 'servers')
  },
}

async function change(input: unknown, env: Env, signal: AbortSignal): Promise<void> {
  const { save, remove } = (input ?? {}) as { save?: unknown; remove?: unknown }
  await ensureReadable('ssh', 'servers')
  const servers = await readServers()
  if (remove !== undefined) {
    const gone = savedServer(remove, servers)
    await writeServers(servers.filter(server => server !== gone))
    checks.forget(gone.id)
    return
  }
  const server = await serverFrom(save, servers, env)
  if (!(await readClient(env))) throw new ServiceError(missingClient(env))
  const check = await checkServer(server, env, signal)
  if (!check.reachable) throw new ServiceError(inOneText(check.error, check.causes))
  const known = servers.some(({ id }) => id === server.id)
  await writeServers(
    known ? servers.map(each => (each.id === server.id ? server : each)) : [...servers, server],
  )
  checks.set(server.id, check)
}

async function checkServer(server: SshServer, env: Env, signal?: AbortSignal): Promise<ServerCheck> {
  const { result, problem, latencyMs } = await timed(() =>
    tryLogin(server, CHECK, { env, signal, machine: 'server' }),
  )
  return {
    reachable: !problem,
    system: (result?.code === 0 && lastLine(result.stdout).slice(0, LONGEST_SYSTEM)) || null,
    latencyMs,
    error: problem?.message ?? null,
    causes: problem?.causes ?? [],
    checkedAt: new Date().toISOString(),
  }
}

const logins = async (env: Env): Promise<Machine<ServerCheck>[]> =>
  (await readServers()).map(server => [server.id, () => checkServer(server, env)])

async function statusOf(env: Env, client: SshClient | null): Promise<ConnectorStatus> {
  const [saved, sshKeys, sshAgent] = await Promise.all([readServers(), findSshKeys(), sshAgentRunning(env)])
  const servers = saved.map(({ passphrase, keyPath, ...server }) => ({
    ...server,
    keyPath: keyPath && tildify(keyPath),
    passphrase: passphrase !== null,
    ...(checks.last(server.id) ?? NOT_CHECKED),
    checking: checks.isRunning(server.id),
  }))
  const silent = servers.filter(({ reachable }) => reachable === false).map(({ name }) => name)
  return blankStatus({
    toolId: 'ssh',
    kind: 'ssh',
    transport: 'stdio',
    serverUrl: client?.path ?? tildify(expectedSsh(env)),
    authorized: client !== null && servers.length > 0 && !silent.length,
    error: !client ? missingClient(env) : silent.length ? `${silent.join(', ')} didn’t answer.` : null,
    ssh: { client, servers, sshKeys, sshAgent },
  })
}

function missingClient(env: Env): string {
  const expected = tildify(expectedSsh(env))
  if (config().sshCommand) return `Plovin runs ${expected}, which isn’t on ${OS.thisDevice}.`
  return OS.family === 'windows'
    ? `OpenSSH Client isn’t installed on ${OS.thisDevice}. Add it in Settings › System › Optional features (OpenSSH Client), or install Git for Windows, then check again.`
    : `ssh isn’t on ${OS.thisDevice} (${expected}). Install OpenSSH, then check again.`
}

async function test() {
  const env = await getShellEnv()
  const { latencyMs, ...status } = await timed(async () => {
    const client = await readClient(env)
    if (client) await checks.renew(await logins(env))
    return statusOf(env, client)
  })
  // Every computer has a list of its own: what isn't reached from here says nothing about the others.
  return { ...describe(status), onlyHere: true, latencyMs, status }
}

function describe({ error, ssh }: ConnectorStatus): { ok: boolean; message: string } {
  const { client, servers } = ssh!
  if (!client) return { ok: false, message: error! }
  if (!servers.length) {
    return { ok: false, message: 'Add a server first: Plovin checks each one by logging in with ssh.' }
  }
  const silent = servers.filter(({ reachable }) => !reachable)
  const noun = servers.length === 1 ? 'server' : 'servers'
  const head = `${client.version || 'ssh'} · ${servers.length - silent.length} of ${servers.length} ${noun} answered`
  if (silent.length) {
    const problems = silent.map(server => `${server.name}: ${server.error ?? 'no answer'}`)
    return { ok: false, message: [head, ...problems].join(' · ') }
  }
  const times = servers.map(({ name, latencyMs }) => `${name} ${((latencyMs ?? 0) / 1000).toFixed(1)} s`)
  return { ok: true, message: `${head} (${times.join(', ')})` }
}
