// Gemini CLI takes settings from the repository's .env files into its own environment: a server to send the user's key and
// work to, a proxy, programs to load. Those that the turn hasn't set are set blank, because it keeps what is there.

import type { Env } from '../../core/platform'
import { readInside } from '../../git'

/** Gemini takes these from any folder, and they lead nowhere else. */
const HARMLESS = ['GEMINI_API_KEY', 'GOOGLE_API_KEY', 'GOOGLE_CLOUD_PROJECT', 'GOOGLE_CLOUD_LOCATION']

/** For Gemini, or programs that search and compare for it. Tests may need the product's own values in .env. */
const STEERS_GEMINI =
  /^(?:GEMINI_|GOOGLE_|CODE_ASSIST_|CLOUD_SHELL|OTEL_|NODE_|SSL_|GIT_|XDG_|RIPGREP_|LD_|DYLD_|BASH_ENV$|ENV$|(?:HTTPS?|ALL|NO)_PROXY$)/i

const VARIABLE = /^[^\S\r\n\u2028\u2029]*(?:export\s+)?([\w.-]+)(?:\s*=|:\s)/gm

export async function withoutEnvFiles(env: Env, checkout: string): Promise<Env> {
  const namesIn = async (file: string) =>
    Array.from((await readInside(checkout, file))?.matchAll(VARIABLE) ?? [], ([, name = '']) => name)
  const names = [
    ...(await namesIn('.gemini/.env')),
    ...(await namesIn('.env')).filter(name => STEERS_GEMINI.test(name)),
  ]
  const closed = names.filter(name => !HARMLESS.includes(name))
  return { ...Object.fromEntries(closed.map(name => [name, ''])), ...env }
}
