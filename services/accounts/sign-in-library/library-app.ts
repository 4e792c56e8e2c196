// Serves the two scripts that a page needs to sign in here, under
// the names that it knows from an outside identity service.

import { Hono } from 'hono'
import app from './firebase-app.js?raw'
import auth from './firebase-auth.js?raw'

/** Pages of any origin may load these scripts: they hold nothing of this installation. */
export function libraryApp(): Hono {
  const scripts = new Hono()
  for (const [name, text] of [
    ['firebase-app.js', app],
    ['firebase-auth.js', auth],
  ] as const) {
    scripts.get(`/${name}`, c =>
      c.body(text, 200, {
        'content-type': 'text/javascript; charset=utf-8',
        'access-control-allow-origin': '*',
      }),
    )
  }
  return scripts
}
