// Where a team's server is. A package brings every address of its services along; a checkout is told the one that they
// all begin with.

import { addressesAt, TEAM_IDENTITY_PATH } from '../services/addresses'
import type { Env } from './core/platform'

const NAME = 'PLOVIN_SERVICES_ADDRESS'

/**
 * Adds the addresses of all services on the team's server to the environment. Those that are set already stay. Throws an error
 * with a sentence for the user when the server's address can't be used.
 */
export function findTeamServer(env: Env = process.env): void {
  const teamAddress = env[NAME]?.trim()
  if (!teamAddress) return
  const url = URL.canParse(teamAddress) ? new URL(teamAddress) : null
  if (!url || !/^https?:$/.test(url.protocol) || url.href !== `${url.origin}/`) {
    throw new Error(
      `${NAME} is ${teamAddress}. Use the address of your team’s server, such as https://plovin.example.com.`,
    )
  }
  for (const [name, address] of Object.entries(
    addressesAt(url.origin, TEAM_IDENTITY_PATH, { isEmbedded: false }),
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
