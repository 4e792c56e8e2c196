// SSH under Integrations: the servers that the user logs in to. Each is saved only once it has let the application in.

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
import { withCauses } from './problem'
import { readServers, savedServer, serverFrom, writeServers } from './servers'
import { tryLogin } from './try-login'

/** The command that each server is checked with. It prints the name of its system: "Linux 6.8.0 x86_64" */
const CHECK = 'uname -srm'
/**
 * The text comes from the server and could be of any length, so it is cut before it reaches the
 * status.
 */
const LONGEST_SYSTEM = 100

/**
 * Stands in until a server has its first check. `reachable` is null and not false, so that
 * `statusOf` doesn't report such a server as silent.
 */
const NOT_CHECKED: ServerCheck = {
  reachable: null,
  system: null,
  latencyMs: null,
  error: null,
  causes: [],
  checkedAt: null,
}

/** Keeps the last check of each server. `look` waits for new ones only for a moment, and `renew` for all of them. */
const checks = new Checks<ServerCheck>()

export const sshConnector: Connector = {
  status: () =>
    timed(async () => {
      const env = await getShellEnv()
      const client = await readClient(env)
      // Without a client no login is tried, and `statusOf` reports the missing ssh instead.
      if (client) await checks.look(await loginChecks(env))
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
    // The ids have to be read before the list is cleared, or the checks kept under them could no
    // longer be found.
    for (const { id } of await readServers()) checks.forget(id)
    clearSealed('ssh', 'servers')
  },
}

/** Saves or removes a server, as the panel asks for. */
async function change(input: unknown, env: Env, signal: AbortSignal): Promise<void> {
  // If both are given, `remove` wins and `save` is ignored.
  const { save, remove } = (input ?? {}) as { save?: unknown; remove?: unknown }
  await ensureReadable('ssh', 'servers')
  const servers = await readServers()
  if (remove !== undefined) {
    const removedServer = savedServer(remove, servers)
    // Compares by identity, so `savedServer` has to answer an element of this very list. A copy
    // would remove nothing.
    await writeServers(servers.filter(server => server !== removedServer))
    checks.forget(removedServer.id)
    return
  }

  // Writing comes after the validation, the search for a client and a real login. Whatever throws
  // on the way leaves the saved list as it was.
  const server = await serverFrom(save, servers, env)
  if (!(await readClient(env))) throw new ServiceError(missingClient(env))
  const check = await checkServer(server, env, signal)
  if (!check.reachable) throw new ServiceError(withCauses(check.error, check.causes))
  const isSaved = servers.some(({ id }) => id === server.id)
  // A known id is replaced in its place, which keeps the order of the list; a new one goes to the
  // end.
  await writeServers(
    isSaved ? servers.map(one => (one.id === server.id ? server : one)) : [...servers, server],
  )
  // `configure` answers with `statusOf`, which starts no check itself. Without this line it would
  // show the previous result, or none.
  checks.set(server.id, check)
}

/**
 * `reachable` depends on the login alone. `system` also needs exit code 0 and a last line that
 * isn't empty, so a server can be reachable with `system` null. Taking the last line skips what a
 * login may print first.
 */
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

/**
 * These are only functions: no login starts until `checks` calls one. They pass no signal, so a
 * canceled panel request doesn't end them.
 */
const loginChecks = async (env: Env): Promise<Machine<ServerCheck>[]> =>
  (await readServers()).map(server => [server.id, () => checkServer(server, env)])

async function statusOf(env: Env, client: SshClient | null): Promise<ConnectorStatus> {
  const [saved, sshKeys, sshAgent] = await Promise.all([readServers(), findSshKeys(), sshAgentRunning(env)])
  // The passphrase is taken out here and replaced by whether there is one, so the status doesn't
  // carry the secret itself.
  const servers = saved.map(({ passphrase, keyPath, ...server }) => ({
    ...server,
    keyPath: keyPath && tildify(keyPath),
    passphrase: passphrase !== null,
    ...(checks.last(server.id) ?? NOT_CHECKED),
    checking: checks.isRunning(server.id),
  }))
  const silentNames = servers.filter(({ reachable }) => reachable === false).map(({ name }) => name)
  const silence = silentNames.length ? `${silentNames.join(', ')} didn’t answer.` : null
  // One silent server is enough to make the whole connector unauthorized, and so is an empty list,
  // though that gives no error.
  return blankStatus({
    toolId: 'ssh',
    kind: 'ssh',
    transport: 'stdio',
    serverUrl: client?.path ?? tildify(expectedSsh(env)),
    authorized: client !== null && servers.length > 0 && !silence,
    error: client ? silence : missingClient(env),
    ssh: { client, servers, sshKeys, sshAgent },
  })
}

/**
 * A command set in the configuration gets its own message, since installing OpenSSH wouldn't make
 * that path exist.
 */
function missingClient(env: Env): string {
  const expected = tildify(expectedSsh(env))
  if (config().sshCommand) return `Plovin runs ${expected}, which isn’t on ${OS.thisDevice}.`
  return OS.family === 'windows'
    ? `OpenSSH Client isn’t installed on ${OS.thisDevice}. Add it in Settings › System › Optional features (OpenSSH Client), or install Git for Windows, then check again.`
    : `ssh isn’t on ${OS.thisDevice} (${expected}). Install OpenSSH, then check again.`
}

async function test() {
  const env = await getShellEnv()
  // `latencyMs` covers finding the client and all logins together. It is split off so that
  // `status` has the same shape as elsewhere.
  const { latencyMs, ...status } = await timed(async () => {
    const client = await readClient(env)
    if (client) await checks.renew(await loginChecks(env))
    return statusOf(env, client)
  })
  // Every computer has a list of its own: what isn't reached from here says nothing about the others.
  return { ...describe(status), onlyHere: true, latencyMs, status }
}

/**
 * Relies on `statusOf`: it always fills `ssh`, and sets `error` whenever the client is null.
 */
function describe({ error, ssh }: ConnectorStatus): { ok: boolean; message: string } {
  const { client, servers } = ssh!
  if (!client) return { ok: false, message: error! }
  if (!servers.length) {
    return { ok: false, message: 'Add a server first: Plovin checks each one by logging in with ssh.' }
  }

  // Unlike in `statusOf`, a server without a result counts as silent here. It has no error of its
  // own, hence "no answer" below.
  const silentServers = servers.filter(({ reachable }) => !reachable)
  const noun = servers.length === 1 ? 'server' : 'servers'
  // With one of three servers silent, this gives "OpenSSH_9.6p1 · 2 of 3 servers answered".
  const head = `${client.version || 'ssh'} · ${servers.length - silentServers.length} of ${servers.length} ${noun} answered`
  if (silentServers.length) {
    const problems = silentServers.map(server => `${server.name}: ${server.error ?? 'no answer'}`)
    return { ok: false, message: [head, ...problems].join(' · ') }
  }
  // 1234 ms becomes "web 1.2 s".
  const times = servers.map(({ name, latencyMs }) => `${name} ${((latencyMs ?? 0) / 1000).toFixed(1)} s`)
  return { ok: true, message: `${head} (${times.join(', ')})` }
}
