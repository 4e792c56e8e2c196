// The host that products are deployed to: it counts once its Docker engine has answered over ssh.

import type { RemoteCheck, RemoteHost, RemoteView, SshHost } from '../../../common/connections'
import { objectIn } from '../../../common/json'
import type { Env } from '../../core/platform'
import { lastLine, stripAnsi, tildify } from '../../core/process'
import { readSealed } from '../../integrations'
import { ensureReadable } from '../common/kept'
import { sayingOf } from '../common/status'
import { ServiceError, wordOf } from '../common/web'
import { readTestHost } from '../ssh/host'
import { hidePassphrase, loginFrom } from '../ssh/login'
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
  const { lifecycle } = (await readSealed('docker', 'remote')) as Partial<RemoteHost>
  return hidePassphrase({ ...host, lifecycle: lifecycle === true })
}

/** Throws a sentence. */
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
  const unknown = { reachable: false, version: null, platform: null }
  if (problem) return { ...unknown, error: problem.message, causes: problem.causes }
  const { code, stdout, stderr } = result!
  const engine = objectIn<EngineVersion>(lastLine(stdout)) ?? {}
  const version = wordOf(engine.Version)
  if (code === 0 && version) {
    return { reachable: true, version, platform: platformOf(engine), error: null, causes: [] }
  }
  return { ...unknown, error: explainRemote(code, stripAnsi(`${stderr}\n${stdout}`), host), causes: [] }
}

function explainRemote(code: number | null, said: string, { host, port, user }: SshHost): string {
  if (code === 127 || /command not found/i.test(said)) return `Docker isn’t installed on ${host}.`
  if (/permission denied/i.test(said)) {
    return `${user} can’t use Docker on ${host}: add it to the docker group.`
  }
  if (ENGINE_IS_OFF.test(said)) return `Docker isn’t running on ${host}.`
  return sayingOf(said) || `${host}:${port} didn’t answer.`
}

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
