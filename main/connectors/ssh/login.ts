// Checks the ssh login that a panel has sent, before anything is done with it.

import { open, readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { SshHost } from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { remember, tildify } from '../../core/process'
import { ServiceError } from '../common/web'
import { sshAgentRunning } from './client'
import { expandHome } from './command'

/** The fields of the panel, as they came. */
type Typed = { readonly [part in keyof SshHost]?: unknown }

interface LoginOptions {
  env: Env
  /** The login that was saved before. Its passphrase is taken when none was typed, and everything else is the same. */
  saved?: SshHost | null
  /** The message when the host is blank. */
  missingHost?: string
}

/** Throws a `ServiceError` for whatever won't do. */
export async function loginFrom(typed: Typed, options: LoginOptions): Promise<SshHost> {
  const { env, saved, missingHost = 'Enter the server’s host name or IP.' } = options
  const host = hostFrom(typed.host, missingHost)
  const port = portFrom(typed.port)
  const user = textOf(typed.user)
  if (!/^[a-z_][\w.-]{0,31}$/i.test(user)) throw new ServiceError('Enter a valid SSH user name.')

  const login = { host, port, user }
  if (typed.auth !== 'key') {
    if (!(await sshAgentRunning(env))) throw new ServiceError(noAgent())
    return { ...login, auth: 'agent', keyPath: null, passphrase: null }
  }
  const keyPath = await keyFrom(typed.keyPath)
  const newLogin = { ...login, auth: 'key', keyPath } as const
  const typedPassphrase = typeof typed.passphrase === 'string' && typed.passphrase
  const savedPassphrase = saved && isSameLogin(saved, newLogin) ? saved.passphrase : null
  return hidePassphraseInOutput({ ...newLogin, passphrase: typedPassphrase || savedPassphrase })
}

/** Whether the two differ in their passphrase at most. */
function isSameLogin(one: SshHost, other: Omit<SshHost, 'passphrase'>): boolean {
  const parts = ['host', 'port', 'user', 'auth', 'keyPath'] as const
  return parts.every(part => one[part] === other[part])
}

/** Sees to it that nothing that is shown or logged has the passphrase in it from now on. */
export function hidePassphraseInOutput<Host extends SshHost>(host: Host): Host {
  if (host.passphrase) remember('SSH key passphrase', host.passphrase)
  return host
}

const textOf = (value: unknown): string => String(value ?? '').trim()

/** One part of a host name, between two dots. */
const LABEL = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i

function hostFrom(typed: unknown, missing: string): string {
  const host = textOf(typed).replace(/^\[(.*)\]$/, '$1')
  if (!host) throw new ServiceError(missing)
  if (host.includes('@')) throw new ServiceError('Enter the SSH user in its own field.')
  if (host.includes('/')) throw new ServiceError('Enter just the host name or IP, without ssh:// or a path.')
  const isName = host.length <= 253 && host.split('.').every(label => LABEL.test(label))
  if (isName || (host.includes(':') && /^[\da-f:]{2,39}$/i.test(host))) return host
  throw new ServiceError('That isn’t a valid host name or IP.')
}

function portFrom(typed: unknown): number {
  const text = textOf(typed)
  const port = text ? Number(text) : 22
  if (Number.isInteger(port) && port >= 1 && port <= 65_535) return port
  throw new ServiceError('The SSH port must be a number from 1 to 65535.')
}

const noAgent = () =>
  OS.family === 'windows'
    ? `No SSH agent is running on ${OS.thisDevice}: start the OpenSSH Authentication Agent service and add your key (ssh-add), or choose a key file.`
    : `No SSH agent is running on ${OS.thisDevice}. Choose a key file instead.`

/** The path of a private key that ssh can read. */
async function keyFrom(typed: unknown): Promise<string> {
  const path = expandHome(textOf(typed).replace(/^(["'])(.*)\1$/, '$2'))
  if (!path) throw new ServiceError('Enter the path of the private key.')
  if (!isAbsolute(path)) {
    throw new ServiceError('Enter the full path of the private key (e.g. ~/.ssh/id_ed25519).')
  }

  const start = await startOf(path)
  if (!start) throw new ServiceError(`Plovin can’t read ${tildify(path)}.`)
  if (isPrivateKey(start)) return path
  if (/^PuTTY-User-Key-File-\d/.test(start)) {
    throw new ServiceError(
      'That is a PuTTY key (.ppk), which ssh can’t read. Export it in OpenSSH format (PuTTYgen › Conversions › Export OpenSSH key) and choose that file.',
    )
  }
  throw new ServiceError(
    /^(?:ssh|ecdsa)-/.test(start)
      ? 'That is a public key (.pub). Choose the private key next to it.'
      : `${tildify(path)} isn’t a private key.`,
  )
}

const isPrivateKey = (start: string) => /^-----BEGIN [A-Z\d ]*PRIVATE KEY-----/.test(start)

/** The first characters of a file; empty when it can't be read. */
async function startOf(path: string): Promise<string> {
  const file = await open(path).catch(() => null)
  if (!file) return ''
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(64), 0, 64, 0)
    return buffer.toString('latin1', 0, bytesRead)
  } catch {
    return ''
  } finally {
    await file.close()
  }
}

/** Private keys in the user's home folder, as people read their paths. */
export async function findSshKeys(): Promise<string[]> {
  const folder = join(homedir(), '.ssh')
  const names = await readdir(folder).catch(() => [])
  const paths = names
    .filter(name => !/\.pub$|^(?:known_hosts|authorized_keys|config)/.test(name))
    .sort()
    .map(name => join(folder, name))
  const starts = await Promise.all(paths.map(startOf))
  return paths.filter((_, index) => isPrivateKey(starts[index]!)).map(tildify)
}
