// The list of servers that the user keeps, sealed on this machine.

import { randomUUID } from 'node:crypto'
import type { SshServer } from '../../../common/connections'
import type { Env } from '../../core/platform'
import { clearSealed, readSealed } from '../../integrations'
import { keep } from '../common/kept'
import { ServiceError } from '../common/web'
import { hostLabel } from './host'
import { hidePassphraseInOutput, loginFrom } from './login'

const MAX_SERVERS = 20
const MAX_NAME = 40

export async function readServers(): Promise<SshServer[]> {
  const saved = (await readSealed('ssh', 'servers')) as { servers?: unknown } | undefined
  const servers = Array.isArray(saved?.servers) ? (saved.servers as Partial<SshServer>[]) : []
  return servers.flatMap(server => completed(server) ?? [])
}

/** Null: what was saved lacks a part that every server needs. */
function completed(saved: Partial<SshServer>): SshServer | null {
  const { id, name, host, port, user, auth, keyPath = null, passphrase = null } = saved
  if (!id || !name || !host || !user) return null
  return hidePassphraseInOutput({
    id,
    name,
    host,
    user,
    port: port || 22,
    auth: auth ?? 'agent',
    keyPath,
    passphrase,
  })
}

export async function writeServers(servers: readonly SshServer[]): Promise<void> {
  if (servers.length) await keep('ssh', 'servers', { servers })
  else clearSealed('ssh', 'servers')
}

/** Checks what the panel has sent. Throws a `ServiceError` for whatever won't do. */
export async function serverFrom(
  typed: unknown,
  servers: readonly SshServer[],
  env: Env,
): Promise<SshServer> {
  if (!typed || typeof typed !== 'object') throw new ServiceError('Nothing to save.')
  const input = typed as { readonly [part in keyof SshServer]?: unknown }
  const saved = input.id ? savedServer(input.id, servers) : null
  if (!saved && servers.length >= MAX_SERVERS) {
    throw new ServiceError(`Plovin keeps up to ${MAX_SERVERS} servers. Remove one first.`)
  }

  const otherServers = servers.filter(server => server !== saved)
  const name = nameFrom(input.name, otherServers)
  const login = await loginFrom(input, { env, saved })
  const duplicate = otherServers.find(other => hostLabel(other) === hostLabel(login))
  if (duplicate) throw new ServiceError(`${duplicate.name} already logs in as ${hostLabel(login)}.`)
  return { id: saved?.id ?? randomUUID(), name, ...login }
}

export function savedServer(id: unknown, servers: readonly SshServer[]): SshServer {
  const server = servers.find(each => each.id === id)
  if (!server) throw new ServiceError('That server isn’t saved anymore.')
  return server
}

function nameFrom(typed: unknown, otherServers: readonly SshServer[]): string {
  const name = String(typed ?? '')
    .trim()
    .replace(/\s+/g, ' ')
  if (!name) throw new ServiceError('Give the server a name (e.g. staging).')
  if (name.length > MAX_NAME) throw new ServiceError(`Keep the name under ${MAX_NAME} characters.`)
  if (/\p{Cc}/u.test(name)) throw new ServiceError('The name can’t have control characters.')
  const namesake = otherServers.find(other => other.name.toLowerCase() === name.toLowerCase())
  if (namesake) throw new ServiceError(`There is already a server named ${namesake.name}.`)
  return name
}
