// The settings that a package takes along: what a team shares, and nothing else. Anybody can fetch a package, and whoever
// makes it may have secrets among their settings.

import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { whyNoServer } from '../../common/node/server-address.mjs'

const SHARED_NAMES = [
  'PLOVIN_SERVICES_ADDRESS',
  'PLOVIN_B2C_URL',
  'PLOVIN_PIPELINE_API_URL',
  'PLOVIN_FIREBASE_IDENTITY_URL',
  'PLOVIN_FIREBASE_SECURETOKEN_URL',
  'PLOVIN_FIREBASE_SDK_URL',
  'PLOVIN_ACCOUNT_URL',
  'PLOVIN_DOCS_URL',
  'PLOVIN_GITHUB_CLIENT_ID',
  'PLOVIN_RELEASES_URL',
]

/**
 * What is set in the environment. What isn't set there comes from the file that a team's server has written into its
 * folder, where the releases lie, too.
 * @type {(env: Record<string, string | undefined>, releases: string) => Record<string, string>}
 */
export function sharedSettings(env, releases) {
  const serverFile = join(dirname(releases), 'addresses.json')
  const serverSettings = existsSync(serverFile) ? JSON.parse(readFileSync(serverFile, 'utf8')) : {}
  const settings = SHARED_NAMES.map(name => [name, env[name]?.trim() || serverSettings[name]])
  return Object.fromEntries(settings.filter(([, value]) => value))
}

const leadsToThisComputer = address =>
  URL.canParse(address) &&
  /^(localhost|.*\.localhost|127\..*|0\.0\.0\.0|\[::1?\])$/.test(new URL(address).hostname)

/** Why no other computer could use a package with these settings; null when others can. */
export function whyUseless(settings) {
  const { PLOVIN_SERVICES_ADDRESS: serverAddress } = settings
  const problem = serverAddress && whyNoServer(serverAddress)
  if (problem) return problem
  const localSetting = Object.entries(settings).find(([, value]) => leadsToThisComputer(value))
  if (!localSetting) return null
  const [name, address] = localSetting
  return (
    `${name} is ${address}, which leads every other computer to itself.\n` +
    'Start the server with PLOVIN_SERVICES_ADDRESS, the address at which others reach it, and make the package then.'
  )
}

/** What people should know who hand out a package with these settings.
 * @type {(settings: Record<string, string>) => string[]} */
export function remarksOn({ PLOVIN_SERVICES_ADDRESS, PLOVIN_B2C_URL, PLOVIN_RELEASES_URL }) {
  const remarks = []
  if (!PLOVIN_B2C_URL && !PLOVIN_SERVICES_ADDRESS) {
    remarks.push(
      'It leads to no team’s server: whoever starts it works alone. For a team, say where its server is: PLOVIN_SERVICES_ADDRESS=https://plovin.example.com',
    )
  }
  const releases = PLOVIN_RELEASES_URL ?? PLOVIN_SERVICES_ADDRESS
  if (!releases) {
    remarks.push('It will find no updates: they come from a team’s server, or from PLOVIN_RELEASES_URL.')
  } else if (!releases.startsWith('https:')) {
    remarks.push(`It will find no updates: they come over https only, and it looks at ${releases}.`)
  }
  return remarks
}
