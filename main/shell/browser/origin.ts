// The address that the screens have in the browser. It is no real one: the application answers every request to it.

import type { Answer } from './page'

/** The screens' origin: a name that never resolves. Their local storage hangs on it, so it never changes. */
export const ORIGIN = 'https://plovin-arbenza.invalid'

/**
 * What a window opens with, and soon leaves. Since it belongs to the screens' origin, the browser
 * starts the process that the screens then run in; after any other page they would wait for a second one.
 */
export const FIRST_ADDRESS = `${ORIGIN}/`

const FIRST_HTML = `<!doctype html><meta charset="utf-8"><title>Plovin Arbenza</title>
<style>:root { color-scheme: dark; background: #0b1220 }</style>`

/** Until its own page is there, a window would be white, with its first address as its title. */
export const FIRST_PAGE: Answer = {
  status: 200,
  headers: { 'content-type': 'text/html' },
  body: Buffer.from(FIRST_HTML),
}
