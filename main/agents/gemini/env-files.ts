// Gemini CLI takes variables from the repository's .env files into its own environment. They could name a server that gets the
// user's key and work, a proxy, or programs to load. Gemini CLI never replaces a variable that is there already, so those that
// the turn doesn't set itself are set to a blank text.

import type { Env } from '../../core/platform'
import { readInside } from '../../git'

/** Variables that may come from the repository: they don't send anything to another server. */
const HARMLESS = ['GEMINI_API_KEY', 'GOOGLE_API_KEY', 'GOOGLE_CLOUD_PROJECT', 'GOOGLE_CLOUD_LOCATION']

/**
 * Variables that steer Gemini CLI itself, or the programs that search and compare for it. Others in `.env` belong to the product,
 * and its tests may need them.
 */
const STEERS_GEMINI =
  /^(?:GEMINI_|GOOGLE_|CODE_ASSIST_|CLOUD_SHELL|OTEL_|NODE_|SSL_|GIT_|XDG_|RIPGREP_|LD_|DYLD_|BASH_ENV$|ENV$|(?:HTTPS?|ALL|NO)_PROXY$)/i

/** A line that sets a variable: "NAME=…", "export NAME = …", "NAME: …" */
const VARIABLE = /^[^\S\r\n\u2028\u2029]*(?:export\s+)?([\w.-]+)(?:\s*=|:\s)/gm

export async function withoutEnvFiles(env: Env, checkout: string): Promise<Env> {
  const namesIn = async (file: string) => {
    const text = (await readInside(checkout, file)) ?? ''
    return Array.from(text.matchAll(VARIABLE), ([, name = '']) => name)
  }
  const names = [
    ...(await namesIn('.gemini/.env')),
    ...(await namesIn('.env')).filter(name => STEERS_GEMINI.test(name)),
  ]
  const namesToBlank = names.filter(name => !HARMLESS.includes(name))
  return { ...Object.fromEntries(namesToBlank.map(name => [name, ''])), ...env }
}
