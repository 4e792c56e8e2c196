// Settings for single git commands, a login among them, that are written down nowhere: not in an address, not in a
// file, not in a command line.

import type { Env } from '../core/platform'
import { remember } from '../core/process'

/** `login` is "name:password"; `address` is what it is for, as "https://host/". */
export function loginSettings(address: string, login: string): Record<string, string> {
  const credentials = Buffer.from(login).toString('base64')
  remember('repository login', credentials)
  return {
    [`http.${address}.extraheader`]: `AUTHORIZATION: basic ${credentials}`,
    // The repository may name programs of its own for these, and they would see the login.
    'credential.helper': '',
    'protocol.ext.allow': 'never',
    'remote.origin.uploadpack': 'git-upload-pack',
    'remote.origin.receivepack': 'git-receive-pack',
    'lfs.basictransfersonly': 'true',
  }
}

/** Settings that the environment already carries stay. */
export function withSettings(env: Env, settings: Record<string, string>): Env {
  const firstIndex = Number(env.GIT_CONFIG_COUNT) || 0
  const entries = Object.entries(settings)
  const variables = entries.flatMap(([key, value], at) => [
    [`GIT_CONFIG_KEY_${firstIndex + at}`, key],
    [`GIT_CONFIG_VALUE_${firstIndex + at}`, value],
  ])
  return { ...env, ...Object.fromEntries(variables), GIT_CONFIG_COUNT: String(firstIndex + entries.length) }
}
