// A machine that is reached over ssh, and how its login is kept.

import type { SshHost } from '../../../common/connections'
import { readSealed } from '../../integrations'

/** "ana@host", with the port when it isn't the usual one. */
export const hostLabel = ({ user, host, port }: Pick<SshHost, 'user' | 'host' | 'port'>): string =>
  `${user}@${host}${port === 22 ? '' : `:${port}`}`

/** The host that products are deployed to, for production too, as it was set up with Docker. */
export async function readTestHost(): Promise<SshHost | null> {
  const saved = (await readSealed('docker', 'remote')) as Partial<SshHost> | undefined
  if (!saved?.host || !saved.user) return null
  const { host, user, port, auth = 'agent', keyPath = null, passphrase = null } = saved
  return { host, user, port: port || 22, auth, keyPath, passphrase }
}
