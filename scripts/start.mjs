// `npm start`: brings what is missing, builds what changed, and becomes the application's main process.

import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ensureBrowser, ensureBuild, ensureDependencies, ensureGit, mustSuit } from './prepare.mjs'

// What the user has to see to comes first: nobody waits for the packages to read that there is no browser.
mustSuit()
const hasScreen =
  process.platform !== 'linux' ||
  process.env.DISPLAY ||
  process.env.WAYLAND_DISPLAY ||
  process.env.PLOVIN_ENV === 'test'
if (!hasScreen) {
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
