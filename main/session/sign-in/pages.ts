// The pages that the user's browser shows while they sign in there.

import type { SignInSettings } from '../account/settings'
import style from './pages.css?raw'
import doneScript from './passkey-done.js?raw'
import signInScript from './sign-in-page.js?raw'

export interface BrowserProvider {
  kind: 'google' | 'microsoft' | 'sso'
  /** For "sso" only. */
  providerId?: string
}

const COPY = {
  google: {
    heading: 'Continue with Google',
    account: 'Google',
    opening: 'Opening Google…',
    icon: `<svg viewBox="0 0 24 24" aria-hidden="true">
      <path fill="#4285f4" d="M22.5 12.3c0-.8-.1-1.5-.2-2.3H12v4.3h5.9a5 5 0 0 1-2.2 3.3v2.8h3.6a10.8 10.8 0 0 0 3.2-8.1"/>
      <path fill="#34a853" d="M12 23c3 0 5.5-1 7.3-2.6l-3.6-2.8a6.6 6.6 0 0 1-9.9-3.5H2.2V17A11 11 0 0 0 12 23"/>
      <path fill="#fbbc05" d="M5.8 14.1a6.6 6.6 0 0 1 0-4.2V7H2.2a11 11 0 0 0 0 10z"/>
      <path fill="#ea4335" d="M12 5.4c1.6 0 3.1.6 4.2 1.6l3.2-3.1A11 11 0 0 0 2.2 7l3.6 2.9A6.6 6.6 0 0 1 12 5.4"/>
    </svg>`,
  },
  microsoft: {
    heading: 'Continue with Microsoft',
    account: 'Microsoft',
    opening: 'Opening Microsoft…',
    icon: `<svg viewBox="0 0 24 24" aria-hidden="true">
      <path fill="#f25022" d="M2 2h9.5v9.5H2z"/>
      <path fill="#7fba00" d="M12.5 2H22v9.5h-9.5z"/>
      <path fill="#00a4ef" d="M2 12.5h9.5V22H2z"/>
      <path fill="#ffb900" d="M12.5 12.5H22V22h-9.5z"/>
    </svg>`,
  },
  sso: {
    heading: 'Continue with SSO',
    account: 'company',
    opening: 'Opening your company login…',
    icon: `<svg viewBox="0 0 24 24" aria-hidden="true" fill="none" stroke="currentColor" stroke-width="2">
      <circle cx="7.5" cy="15.5" r="5.5"/>
      <path d="m11.4 11.6 9.6-9.6M15.5 7.5l3 3L22 7l-3-3"/>
    </svg>`,
  },
} satisfies Record<BrowserProvider['kind'], unknown>

const page = (title: string, body: string, script = '') => `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>${title}</title>
    <link rel="icon" href="data:,">
    <style>${style}</style>
  </head>
  <body>
    ${body}
    <script type="module">${script}</script>
  </body>
</html>`

/**
 * The page that opens the provider's own window, with the web sign-in library at the address `library`. `usualWays`: the
 * ways to sign in that it recommends to people who have an account already, as "email and password or Google". The page
 * sends `state` back with its answer, which shows that it belongs to this sign-in.
 */
export function buildAuthPageHtml(
  settings: SignInSettings,
  { kind, providerId }: BrowserProvider,
  library: string,
  usualWays: string,
  state: string,
): string {
  const { heading, account, opening, icon } = COPY[kind]
  const data = dataOf({ settings, kind, providerId, library, opening, usualWays, state })
  return page(
    'Sign in · Plovin Arbenza',
    `<main>
      <h1>${heading}</h1>
      <p>Sign in with your ${account} account to return to Plovin Arbenza.</p>
      <button autofocus>${icon}<span>${heading}</span></button>
      <p role="alert"></p>
    </main>
    <script type="application/json" id="data">${data}</script>`,
    signInScript,
  )
}

/** The data as JSON for a script element. A "<" in it could end that element. */
const dataOf = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c')

/** A page with nothing but a sentence. */
export const notePage = (text: string, script?: string): string =>
  page('Plovin Arbenza', `<p class="note" role="status">${text}</p>`, script)

/** Sends the browser on to the account portal, and marks its tab as the one in which this sign-in was begun. */
export const passkeyStartHtml = (portal: string, state: string): string =>
  notePage(
    'Opening your Plovin account…',
    `sessionStorage.setItem('state', ${dataOf(state)}); location.replace(${dataOf(portal)})`,
  )

export const PASSKEY_DONE_HTML = notePage('Returning to Plovin Arbenza…', doneScript)
