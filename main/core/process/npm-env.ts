// What npm adds to the environment of the scripts that it runs. Started by npm, the application would hand it on to all
// that it starts: this repository's npm settings to the user's projects, its programs before everybody's own.

import { type Env, type Family, OS } from '../platform'
import { delimiter, pathKeys } from './path'

/** Folders that npm puts on the PATH: first those of the project and of all folders above it, and at last its own. */
const PROJECT_BIN = /[\\/]node_modules[\\/]\.bin$/
const NPM_BIN = /[\\/]node-gyp-bin$/

/** The variables that npm sets. Upper-case names, as NPM_TOKEN, are people's own. */
const NPM_VARIABLE = /^npm_|^(?:INIT_CWD|NODE|COLOR)$/

export function takeNpmAway(env: Env = process.env, family: Family = OS.family): void {
  if (!env.npm_lifecycle_event) return
  for (const name of Object.keys(env)) {
    if (NPM_VARIABLE.test(name)) delete env[name]
  }
  for (const key of pathKeys(env, family)) {
    const dirs = (env[key] ?? '').split(delimiter(family))
    const lastOfNpm = dirs.findLastIndex(dir => NPM_BIN.test(dir))
    const isOfNpm = (dir: string, index: number) =>
      index <= lastOfNpm && (NPM_BIN.test(dir) || PROJECT_BIN.test(dir))
    env[key] = dirs.filter((dir, index) => !isOfNpm(dir, index)).join(delimiter(family))
  }
}
