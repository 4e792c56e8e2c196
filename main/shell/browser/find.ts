// Which program opens the window: any installed browser of the Chromium family.

import { browserPlaces, isProgram } from './places.mjs'

/** The browser's program. `setting` is the user's choice; when it names no program, this fails rather than look for another. */
export function findBrowser(setting: string | null): string {
  if (setting) {
    if (isProgram(setting)) return setting
    throw new Error(`The browser that is set, ${setting}, is not a program on this computer.`)
  }
  const program = browserPlaces(process.platform, process.env).find(isProgram)
  if (program) return program
  throw new Error('No browser was found. Install Google Chrome, Chromium or Microsoft Edge and start again.')
}
