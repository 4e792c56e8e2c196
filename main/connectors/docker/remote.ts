// The host that products are deployed to: it counts once its Docker engine has answered over ssh.

import type { RemoteCheck, RemoteHost, RemoteView, SshHost } from '../../../common/connections'
import { objectIn } from '../../../common/json'
import type { Env } from '../../core/platform'
import { lastLine, stripAnsi, tildify } from '../../core/process'
import { readSealed } from '../../integrations'
import { ensureReadable } from '../common/kept'
import { firstWords } from '../common/status'
import { ServiceError, wordOf } from '../common/web'
import { readTestHost } from '../ssh/host'
import { hidePassphraseInOutput, loginFrom } from '../ssh/login'
import { tryLogin } from '../ssh/try-login'
import { ENGINE_IS_OFF, type EngineVersion, platformOf } from './engine'

export const NOT_CHECKED: RemoteCheck = {
  reachable: null,
  version: null,
  platform: null,
  error: null,
  causes: [],
}

export async function readRemote(): Promise<RemoteHost | null> {
  const host = await readTestHost()
  if (!host) return null
  // Docker adds only this to the host's login: whether agents may start and stop containers there, through its maker's MCP server.
  const { lifecycle } = (await readSealed('docker', 'remote')) as Partial<RemoteHost>
  return hidePassphraseInOutput({ ...host, lifecycle: lifecycle === true })
}

/** Checks what the panel has sent. Throws a `ServiceError` for whatever won't do. */
export async function remoteFrom(typed: unknown, env: Env): Promise<RemoteHost> {
  if (!typed || typeof typed !== 'object') throw new ServiceError('Nothing to save.')
  await ensureReadable('docker', 'remote')
  const saved = await readRemote()
  const login = await loginFrom(typed, { env, saved, missingHost: 'Enter the host Docker runs on.' })
  return { ...login, lifecycle: (typed as { lifecycle?: unknown }).lifecycle === true }
}

export async function checkRemote(host: RemoteHost, env: Env, signal?: AbortSignal): Promise<RemoteCheck> {
  const command = "docker version --format '{{json .Server}}'"
  const { result, problem } = await tryLogin(host, command, { env, signal, machine: 'host' })
  const unreachable = { reachable: false, version: null, platform: null }
  if (problem) return { ...unreachable, error: problem.message, causes: problem.causes }

  const { code, stdout, stderr } = result!
  const engine = objectIn<EngineVersion>(lastLine(stdout)) ?? {}
  const version = wordOf(engine.Version)
  if (code === 0 && version) {
    return { reachable: true, version, platform: platformOf(engine), error: null, causes: [] }
  }
  const error = explainRemote(code, stripAnsi(`${stderr}\n${stdout}`), host)
  return { ...unreachable, error, causes: [] }
}

/** Why Docker didn't answer on a host that has let us in. A shell ends with 127 when there is no such command. */
function explainRemote(code: number | null, output: string, { host, port, user }: SshHost): string {
  if (code === 127 || /command not found/i.test(output)) return `Docker isn’t installed on ${host}.`
  if (/permission denied/i.test(output)) {
    return `${user} can’t use Docker on ${host}: add it to the docker group.`
  }
  if (ENGINE_IS_OFF.test(output)) return `Docker isn’t running on ${host}.`
  return firstWords(output) || `${host}:${port} didn’t answer.`
}

/** What the panel shows of the host: everything but the passphrase itself. */
export const remoteView = (
  { keyPath, passphrase, ...host }: RemoteHost,
  check: RemoteCheck,
  checking: boolean,
): RemoteView => ({
  ...host,
  keyPath: keyPath && tildify(keyPath),
  passphrase: passphrase !== null,
  ...check,
  checking,
})
