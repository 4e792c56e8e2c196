// Lets the user decide, in their browser, whether this application may use their account at a hosted server.

import { shell } from '../../core/shell'
import { lastAccountId } from '../../session'
import { boundedFetch, explainMcpError } from '../mcp-client'
import type { Outcome } from '../tool-adapter'
import { changeGrant, clearGrant } from './grants'
import { type Loopback, startLoopback } from './loopback'
import { StoredOAuthProvider } from './provider'
import { type HostedServer, isTrustedPage } from './servers'

/** How long the user has to decide. */
const PATIENCE_MS = 10 * 60_000

/** `prompt` is told the page that the user has to open. There is no code to enter there, as some other tools have one. */
export async function authorize(
  server: HostedServer,
  signal: AbortSignal,
  prompt: (url: string, code: null) => void,
): Promise<Outcome> {
  const user = lastAccountId()
  let isAsked = false
  const ask: typeof prompt = (...page) => {
    isAsked = true
    prompt(...page)
  }
  try {
    const loopback = await startLoopback()
    try {
      await askUser(server, loopback, signal, ask)
      return { ok: true, message: 'Authorized.' }
    } finally {
      loopback.close()
    }
  } catch (error) {
    await clearGrant(server.toolId, user)
    if (signal.aborted) return { ok: false, message: 'Authorization canceled.' }
    // The server has refused the application itself, before the user was asked anything.
    const isRefused = !isAsked && (error as { errorCode?: string }).errorCode !== undefined
    if (!isRefused || !server.needs) return { ok: false, message: explainMcpError(error) }
    const message = `${server.product} doesn’t let this application in. ${server.needs.otherwise}`
    return { ok: false, message }
  }
}

async function askUser(
  server: HostedServer,
  loopback: Loopback,
  signal: AbortSignal,
  prompt: (url: string, code: null) => void,
): Promise<void> {
  const provider = new StoredOAuthProvider(server, loopback.redirectUrl, ({ href }) => {
    prompt(href, null)
    if (isTrustedPage(server, href)) {
      shell()
        .system.openAddress(href, { secret: true })
        .catch(() => {})
    }
  })

  // The application registers anew each time, because many servers insist on the address that was registered, and the listener has
  // another one by now. Old tokens go as well: the library would renew them, and ask nobody.
  await changeGrant(server.toolId, () => ({}))
  const { auth } = await import('@modelcontextprotocol/sdk/client/auth.js')
  const options = { serverUrl: server.url, scope: server.scope, fetchFn: boundedFetch(signal) }
  if ((await auth(provider, options)) === 'AUTHORIZED') return
  const code = await loopback.waitForCode(provider.lastState, PATIENCE_MS, signal)
  const result = await auth(provider, { ...options, authorizationCode: code })
  if (result !== 'AUTHORIZED') throw new Error('The server did not issue a token.')
}
