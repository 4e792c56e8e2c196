// `npm run services`: the services alone, for a team. Their settings are in services/README.md.

import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ensureBuild, ensureDependencies } from './prepare.mjs'

// npm keeps a SIGTERM to itself, and would leave a server behind that nobody knows of.
if (process.env.npm_lifecycle_event) {
  const parent = process.ppid
  const looking = setInterval(() => {
    if (process.ppid === parent) return
    clearInterval(looking)
    process.kill(process.pid, 'SIGTERM')
  }, 300).unref()
}

ensureDependencies()
const build = ensureBuild()
await import(pathToFileURL(join(build, 'main', 'services.js')).href)
