// `npm start`: brings what is missing, builds what changed, and becomes the application's main process.

import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  ensureBrowser,
  ensureBuild,
  ensureDependencies,
  ensureGit,
  stopOnUnsupportedSystem,
} from './prepare.mjs'

// What only the user can mend is looked at first: nobody should wait for the packages, and then read that there is no
// browser.
stopOnUnsupportedSystem()
// In tests, the browser draws its window without a display.
const needsDisplay = process.platform === 'linux' && process.env.PLOVIN_ENV !== 'test'
if (needsDisplay && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.error(
    'There is no display to open the window on. Start this from a desktop session, or over ssh with “ssh -X”.',
  )
  process.exit(1)
}

ensureGit()
ensureBrowser()
ensureDependencies()
const build = ensureBuild()
await import(pathToFileURL(join(build, 'main', 'index.js')).href)
