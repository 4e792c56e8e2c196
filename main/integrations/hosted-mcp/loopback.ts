// Listens on this computer for the user's browser, which a hosted server sends back here after the user has approved access. The
// address carries the code for the tokens.

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface Loopback {
  redirectUrl: string
  /** Only a request with this state is accepted: it shows that the browser comes from the authorization that we have begun. */
  waitForCode(expectedState: string | null, timeoutMs: number, signal: AbortSignal): Promise<string>
  close(): void
}

/** What the browser has brought: the code, or why there is none. */
interface Verdict {
  code?: string
  refusal?: string
}

interface Waiter {
  judge(query: URLSearchParams): Verdict
  settle(verdict: Verdict): void
}

const NOT_WAITING: Verdict = { refusal: 'Plovin isn’t waiting for an authorization any more' }
const UNEXPECTED = 'The browser returned an unexpected authorization response'

export async function startLoopback(): Promise<Loopback> {
  let waiter: Waiter | null = null

  const server = createServer((request, response) => {
    const [path, query] = (request.url ?? '').split('?')
    if (path !== '/callback') return void response.writeHead(404).end()
    const waiting = waiter
    waiter = null
    const verdict = waiting?.judge(new URLSearchParams(query)) ?? NOT_WAITING
    // The browser first gets its whole page, since the listener may close as soon as the verdict is known.
    response.once('close', () => waiting?.settle(verdict))
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
    response.end(page(verdict))
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })

  const { port } = server.address() as AddressInfo

  return {
    redirectUrl: `http://127.0.0.1:${port}/callback`,
    waitForCode: (expectedState, timeoutMs, signal) =>
      new Promise((resolve, reject) => {
        const end = (finish: () => void) => {
          waiter = null
          clearTimeout(timer)
          signal.removeEventListener('abort', cancel)
          finish()
        }
        const fail = (message: string) => end(() => reject(new Error(message)))
        const cancel = () => fail('Authorization canceled.')
        const timer = setTimeout(() => fail('Authorization timed out. Start it again.'), timeoutMs)
        signal.addEventListener('abort', cancel)
        waiter = {
          judge: query => judge(query, expectedState),
          settle: ({ code, refusal }) => (code ? end(() => resolve(code)) : fail(`${refusal}.`)),
        }
        if (signal.aborted) cancel()
      }),
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

function judge(query: URLSearchParams, expectedState: string | null): Verdict {
  const error = query.get('error_description') || query.get('error')
  if (error) return { refusal: `Authorization was not granted: ${error.replace(/\.$/, '')}` }
  const code = query.get('code')
  return code && expectedState && query.get('state') === expectedState ? { code } : { refusal: UNEXPECTED }
}

function page({ refusal }: Verdict): string {
  const heading = refusal ? 'Authorization not completed' : 'Authorization received'
  const text = refusal
    ? `${escaped(refusal)}. You can close this tab and try again from Plovin.`
    : 'Plovin received the authorization. You can close this tab and return to the app.'
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${heading} · Plovin Arbenza</title>
<style>
  :root { color-scheme: light dark }
  body { font: 16px/1.5 system-ui, sans-serif; max-width: 32rem; margin: 20vh auto; padding: 0 1.5rem }
</style>
<h1>${heading}</h1>
<p>${text}</p>
</html>
`
}

const escaped = (text: string) => text.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`)
