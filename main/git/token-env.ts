// Gives git a token for one web address without writing it down anywhere: not in the address, not in a file, not in a
// command line.

import type { Env } from '../core/platform'
import { remember } from '../core/process'

/** `address` is what the token is for, as "https://host/". Settings that the environment already carries stay. */
export function withToken(env: Env, address: string, token: string): Env {
  const credentials = Buffer.from(`x-access-token:${token}`).toString('base64')
  remember('GitHub token', token)
  remember('GitHub token', credentials)
  const count = Number(env.GIT_CONFIG_COUNT) || 0
  return {
    ...env,
    GIT_CONFIG_COUNT: String(count + 1),
    [`GIT_CONFIG_KEY_${count}`]: `http.${address}.extraheader`,
    [`GIT_CONFIG_VALUE_${count}`]: `AUTHORIZATION: basic ${credentials}`,
  }
}
