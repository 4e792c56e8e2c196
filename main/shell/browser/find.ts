// Which program opens the window: any installed browser of the Chromium family.

import { browserPlaces, isProgram } from './places.mjs'

/** The browser's program. A setting that names none fails here, and isn't passed over in silence. */
export function findBrowser(setting: string | null): string {
  if (setting) {
    if (isProgram(setting)) return setting
    throw new Error(`The browser that is set, ${setting}, is not a program on this computer.`)
  }
  const found = browserPlaces(process.platform, process.env).find(isProgram)
  if (found) return found
  throw new Error('No browser was found. Install Google Chrome, Chromium or Microsoft Edge and start again.')
}
