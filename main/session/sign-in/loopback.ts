// One attempt to sign in with the user's own browser: a small server on this computer that shows the browser its pages
// and waits for what comes back. It is made anew for every attempt and ends with it.

import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { shell } from '../../core/shell'
import { within } from '../../core/time-limit'
import type { Tokens } from '../account/account'
import { type Body, parseBody } from '../account/exchange'
import { notePage } from './pages'

const FLOW_TIMEOUT_MS = 5 * 60_000
const BODY_LIMIT = 1_000_000
const CLOSE_TAB = 'You can close this tab.'

export interface BrowserFlow {
  /** How messages name it: "sign-in". */
  name: string
  /**
   * The page that the browser is sent to. Whatever sends an answer back has to name `state`: no foreign page can know it,
   * and no tab of an earlier attempt.
   */
  start(address: string, state: string): string
  /** Other pages, by their paths. */
  pages?: Record<string, string>
  /** Reads the tokens out of an answer. Throws, with a message for the user, when the sign-in has failed. */
  read(answer: Body): Tokens
}

interface Reply {
  status: number
  page?: string
  /** Set when the attempt is over with this request. */
  outcome?: Tokens | Error
}

/** Sends the user's browser to the flow's first page, and waits for the tokens. `givenUp` ends that, with its own reason. */
export async function askBrowser(
  flow: BrowserFlow,
  givenUp: AbortSignal,
  timeoutMs = FLOW_TIMEOUT_MS,
): Promise<Tokens> {
  const timeout = within(timeoutMs)
  const server = createServer()
  try {
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const host = `127.0.0.1:${(server.address() as AddressInfo).port}`
    // Other users of this computer can find the port. The first page has `state` in it, so nobody may guess its path.
    const startPath = `/${randomBytes(24).toString('base64url')}`
    const replyTo = repliesOf(flow, host, startPath)
    return await new Promise((resolve, reject) => {
      server.on('error', reject)
      server.on('request', async (request, response) => {
        const reply = await replyTo(request)
        if (!reply) return response.destroy()
        const { status, page, outcome } = reply
        // Only now, since the server goes away with the attempt: first the browser gets its answer.
        response.on('close', () => {
          if (outcome instanceof Error) reject(outcome)
          else if (outcome) resolve(outcome)
        })
        response.writeHead(status, {
          'content-type': page ? 'text/html; charset=utf-8' : 'application/json',
          'cache-control': 'no-store',
          'content-security-policy': "frame-ancestors 'none'",
        })
        response.end(page ?? (status === 404 ? '' : JSON.stringify({ ok: status === 200 })))
      })
      timeout.addEventListener('abort', () =>
        reject(new Error(`Timed out waiting for the ${flow.name} in the browser.`)),
      )
      givenUp.addEventListener('abort', () => reject(givenUp.reason))
      givenUp.throwIfAborted()
      shell()
        .system.openAddress(`http://${host}${startPath}`, { secret: true })
        .catch(() => reject(new Error('We couldn’t open your browser.')))
    })
  } finally {
    server.close()
    server.closeAllConnections()
  }
}

/** The function that it answers replies to a request; with null when the request is too long to be read. */
function repliesOf(flow: BrowserFlow, host: string, startPath: string) {
  const state = randomBytes(24).toString('base64url')
  const startPage = flow.start(`http://${host}`, state)
  const pagesByPath = new Map(Object.entries({ ...flow.pages, [startPath]: startPage }))

  return async (request: IncomingMessage): Promise<Reply | null> => {
    const path = request.url?.split('?', 1)[0] ?? ''
    const page = pagesByPath.get(path)
    // A foreign site can have a name that leads to this computer. Under that name, its pages could read ours.
    if (request.headers.host !== host) return { status: 404 }
    if (request.method === 'GET' && page) return { status: 200, page }
    if (request.method !== 'POST' || (!page && path !== '/callback')) return { status: 404 }

    const body = await bodyOf(request)
    if (body === null) return null
    const isForm = request.headers['content-type']?.startsWith('application/x-www-form-urlencoded')
    const answer: Body = isForm ? Object.fromEntries(new URLSearchParams(body)) : parseBody(body)
    if (answer.state !== state) return { status: 403 }
    const outcome = outcomeOf(() => flow.read(answer))
    const isFailure = outcome instanceof Error
    return {
      // A page that reports a failure of the sign-in has sent a valid answer.
      status: isFailure && !answer.error ? 400 : 200,
      page: isForm ? notePage(isFailure ? CLOSE_TAB : `Signed in. ${CLOSE_TAB}`) : undefined,
      outcome,
    }
  }
}

function outcomeOf(read: () => Tokens): Tokens | Error {
  try {
    return read()
  } catch (error) {
    return error as Error
  }
}

/** Null when the body is too long, and when it breaks off. */
async function bodyOf(request: IncomingMessage): Promise<string | null> {
  let text = ''
  try {
    for await (const piece of request.setEncoding('utf8')) {
      text += piece
      if (text.length > BODY_LIMIT) return null
    }
    return text
  } catch {
    return null
  }
}
