// What npm adds to the environment of the scripts that it runs. Started by npm, the application would hand it on to all
// that it starts: this repository's npm settings to the user's projects, its programs before everybody's own.

import { type Env, type Family, OS } from '../platform'
import { delimiter, pathKeys } from './path'

/** The last of the folders that npm puts on the PATH; before it stand those of the project and of all folders above. */
const LAST = /[\\/]node-gyp-bin$/
const ADDED = /[\\/]node_modules[\\/]\.bin$/

/** Upper-case names, as in NPM_TOKEN, are people's own. */
const SET = /^npm_|^(?:INIT_CWD|NODE|COLOR)$/

export function takeNpmAway(env: Env = process.env, family: Family = OS.family): void {
  if (!env.npm_lifecycle_event) return
  for (const name of Object.keys(env)) {
    if (SET.test(name)) delete env[name]
  }
  for (const key of pathKeys(env, family)) {
    const dirs = (env[key] ?? '').split(delimiter(family))
    const last = dirs.findLastIndex(dir => LAST.test(dir))
    env[key] = dirs
      .filter((dir, at) => at > last || !(LAST.test(dir) || ADDED.test(dir)))
      .join(delimiter(family))
  }
}
