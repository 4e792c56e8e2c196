// Hands settings to single git commands through their environment. A login among them is so written nowhere: not in an
// address, a file or a command line.

import type { Env } from '../core/platform'
import { remember } from '../core/process'

/** Git's settings that log in at `address`, as "https://host/". `login` is "name:password". */
export function loginSettings(address: string, login: string): Record<string, string> {
  const credentials = Buffer.from(login).toString('base64')
  // From now on, it is masked in all logs and messages.
  remember('repository login', credentials)
  return {
    [`http.${address}.extraheader`]: `AUTHORIZATION: basic ${credentials}`,
    // The repository's own settings may name programs here, and those would see the login.
    'credential.helper': '',
    'protocol.ext.allow': 'never',
    'remote.origin.uploadpack': 'git-upload-pack',
    'remote.origin.receivepack': 'git-receive-pack',
    'lfs.basictransfersonly': 'true',
  }
}

/** Adds git settings to an environment. Those that it has already stay. */
export function withSettings(env: Env, settings: Record<string, string>): Env {
  const firstIndex = Number(env.GIT_CONFIG_COUNT) || 0
  const entries = Object.entries(settings)
  const variables = entries.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${firstIndex + index}`, key],
    [`GIT_CONFIG_VALUE_${firstIndex + index}`, value],
  ])
  return { ...env, ...Object.fromEntries(variables), GIT_CONFIG_COUNT: String(firstIndex + entries.length) }
}
