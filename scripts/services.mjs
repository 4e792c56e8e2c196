// `npm run services`: the services alone, for a team. Their settings are in services/README.md.

import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ensureBuild, ensureDependencies } from './prepare.mjs'

// When somebody ends npm with a SIGTERM, npm doesn't pass it on, and would leave a server behind that nobody knows of.
// So the server ends itself as soon as it has another parent process than npm.
if (process.env.npm_lifecycle_event) {
  const npmPid = process.ppid
  const parentCheck = setInterval(() => {
    if (process.ppid === npmPid) return
    clearInterval(parentCheck)
    process.kill(process.pid, 'SIGTERM')
  }, 300).unref()
}

ensureDependencies()
const build = ensureBuild()
await import(pathToFileURL(join(build, 'main', 'services.js')).href)
