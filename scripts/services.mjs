// `npm run services`: the services alone, for a team. Their settings are in services/README.md.

import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ensureBuild, ensureDependencies } from './prepare.mjs'

ensureDependencies()
const build = ensureBuild()
await import(pathToFileURL(join(build, 'main', 'services.js')).href)
