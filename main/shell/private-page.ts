// Takes the user's browser to an address without naming it in a command line, which everybody on the computer can read:
// a page that leads there lies for a moment in a file that only this user can open.

import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { downloads } from './folders'

/** How long the page lies there: a browser that has to start first takes its time. */
const LASTS_MS = 60_000

/**
 * Where the page's folder may lie, as the beginning of its path. Browsers in a sandbox have a temporary folder of their
 * own, so on Linux the page lies where they see it: in the downloads, or unhidden in the user's own folder. macOS would ask
 * the user before a program may look into either.
 */
const places = () => [
  ...(process.platform === 'linux' ? [join(downloads(), '.plovin-'), join(homedir(), 'plovin-')] : []),
  join(tmpdir(), 'plovin-'),
]

/** The folders that are still there. */
const pageFolders = new Set<string>()

process.on('exit', () => pageFolders.forEach(removeFolder))

function removeFolder(folder: string): void {
  pageFolders.delete(folder)
  rmSync(folder, { recursive: true, force: true })
}

export function privatePage(address: string): { file: string; remove(): void } {
  const folder = privateFolder()
  pageFolders.add(folder)
  const remove = () => removeFolder(folder)
  setTimeout(remove, LASTS_MS).unref()
  const file = join(folder, 'continue.html')
  writeFileSync(file, pageTo(address), { mode: 0o600 })
  return { file, remove }
}

function privateFolder(): string {
  for (const place of places()) {
    try {
      const folder = mkdtempSync(place)
      // Disks of other systems know no rights and show everything to everybody.
      const isOpenToOthers = Boolean(statSync(folder).mode & 0o077)
      if (!isOpenToOthers) return folder
      rmSync(folder, { recursive: true })
    } catch {}
  }
  throw new Error('There is no folder that only you can read, so the address was not opened.')
}

function pageTo(address: string): string {
  const href = address.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`)
  return `<!doctype html>
<meta charset="utf-8">
<meta name="referrer" content="no-referrer">
<meta http-equiv="refresh" content="0; url=${href}">
<title>Plovin Arbenza</title>
<a href="${href}">Continue</a>
`
}
