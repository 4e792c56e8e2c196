// Finds the installed browser for the start and the tests, where the application looks for it too.

import { browserPlaces, isProgram } from '../main/shell/browser/places.mjs'

/** The path of the browser's program, or null. `PLOVIN_BROWSER` goes first, as it does in the application. */
export function findBrowser() {
  const places = [process.env.PLOVIN_BROWSER, ...browserPlaces(process.platform, process.env)]
  return places.find(place => place && isProgram(place)) ?? null
}
