// Where a team's server is. A package made in that server's folder brings every address of its services along; otherwise
// the application is told the one that they all begin with.

import { whyNoServer } from '../common/node/server-address.mjs'
import { addressesAt, TEAM_IDENTITY_PATH } from '../services/addresses'
import type { Env } from './core/platform'

/**
 * Adds the addresses of all services on the team's server to the environment. Those that are set already stay. Throws an error
 * with a sentence for the user when the server's address can't be used.
 */
export function findTeamServer(env: Env = process.env): void {
  const teamAddress = env.PLOVIN_SERVICES_ADDRESS?.trim()
  if (!teamAddress) return
  const problem = whyNoServer(teamAddress)
  if (problem) throw new Error(problem)
  for (const [name, address] of Object.entries(
    addressesAt(new URL(teamAddress).origin, TEAM_IDENTITY_PATH, { isEmbedded: false }),
  )) {
    if (!env[name]?.trim()) env[name] = address
  }
}

/**
 * A click on a link may start the application without the environment that the user has set for it. Without these variables,
 * it would then show a workspace of this computer's own, or no window at all.
 */
const ALSO_FOR_LINKS = [
  'PLOVIN_BROWSER',
  'PLOVIN_GITHUB_CLIENT_ID',
  'NODE_EXTRA_CA_CERTS',
  ...Object.keys(addressesAt('', '', { isEmbedded: false })),
]

export const settingsForLinks = (env: Env = process.env): Record<string, string> =>
  Object.fromEntries(ALSO_FOR_LINKS.flatMap(name => (env[name]?.trim() ? [[name, env[name].trim()]] : [])))
