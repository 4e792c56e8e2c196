// The settings that a package takes along: what a team shares, and nothing else. Whoever runs its server has more of them set, and
// anybody can fetch a package.

import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const SHARED = [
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

/** Those that are set, and else those that a team's server has left in its folder, where the releases lie too.
 * @type {(env: Record<string, string | undefined>, releases: string) => Record<string, string>} */
export function sharedSettings(env, releases) {
  const file = join(dirname(releases), 'addresses.json')
  const known = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
  return Object.fromEntries(
    SHARED.flatMap(name => {
      const value = env[name]?.trim() || known[name]
      return value ? [[name, value]] : []
    }),
  )
}

const isHere = address =>
  URL.canParse(address) &&
  /^(localhost|.*\.localhost|127\..*|0\.0\.0\.0|\[::1?\])$/.test(new URL(address).hostname)

/** Why no other computer could use the package; null when one can. */
export function whyUseless(settings) {
  const [name, address] = Object.entries(settings).find(([, value]) => isHere(value)) ?? []
  return name
    ? `${name} is ${address}, which leads every other computer to itself.\n` +
        'Start the server with PLOVIN_SERVICES_ADDRESS, the address at which others reach it, and make the package then.'
    : null
}

/** What whoever hands the package out should know.
 * @type {(settings: Record<string, string>) => string[]} */
export function remarks({ PLOVIN_B2C_URL, PLOVIN_RELEASES_URL }) {
  return [
    !PLOVIN_B2C_URL &&
      'It has no team’s server: whoever starts it works alone. For a team, set what “npm run services” prints.',
    !PLOVIN_RELEASES_URL && 'Without PLOVIN_RELEASES_URL it will find no updates.',
    PLOVIN_RELEASES_URL &&
      !PLOVIN_RELEASES_URL.startsWith('https:') &&
      `It will find no updates: they come over https only, and PLOVIN_RELEASES_URL is ${PLOVIN_RELEASES_URL}.`,
  ].filter(Boolean)
}
