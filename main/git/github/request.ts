// The one road to GitHub's REST interface: with the user's token, which is renewed once when GitHub refuses it, and with
// GitHub's reasons put into sentences for the user.

import { config } from '../../core/config'
import { GitHubError, unreachable } from './github-error'
import { manageUrl } from './providers'
import { getToken, renew } from './token-store'

export interface GitHubAnswer {
  status: number
  ok: boolean
  headers: Headers
  text: string
  /** Null when the text is no JSON. */
  body: unknown
}

interface GitHubRequest {
  body?: unknown
  /** The answer's form; JSON when not given. */
  accept?: string
  /** GitHub is asked for JSON, and sends on to a text. */
  isText?: boolean
  /** Who a refusal is about: the user or organization that the repository belongs to. */
  owner?: string
}

const JSON_TYPE = 'application/vnd.github+json'

/** Any answer is one, also a refusal. */
export async function gh(
  token: string,
  method: string,
  path: string,
  { body, accept = JSON_TYPE, isText = accept !== JSON_TYPE }: GitHubRequest = {},
): Promise<GitHubAnswer> {
  const send = async (bearer: string) => {
    const response = await fetch(config().githubApiUrl + path, {
      method,
      headers: {
        authorization: `Bearer ${bearer}`,
        accept,
        'x-github-api-version': '2022-11-28',
        'user-agent': 'plovin-arbenza',
        ...(body !== undefined && { 'content-type': 'application/json' }),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
    })
    return { response, text: await response.text() }
  }
  const exchange = async () => {
    let { response, text } = await send(token)
    const renewed = response.status === 401 ? await renew('github', token) : null
    if (renewed && renewed.accessToken !== token) ({ response, text } = await send(renewed.accessToken))
    const { status, ok, headers } = response
    return { status, ok, headers, text, body: parse(text) }
  }
  const answer = await exchange().catch(() => {
    throw unreachable()
  })
  // Read as GitHub's, it would say that something is merged, or that no check has failed.
  const isForeign = isText ? /^\s*</.test(answer.text) : answer.body === null && answer.text.trim()
  if (answer.ok && isForeign) {
    throw new GitHubError('unavailable', 'Something on the way to GitHub has answered in its place.')
  }
  return answer
}

/** Like `gh`, with the stored token. */
export async function request(method: string, path: string, options?: GitHubRequest): Promise<GitHubAnswer> {
  const token = await getToken('github')
  if (!token) {
    throw new GitHubError('not_connected', 'Connect GitHub in Settings → Repository providers first.')
  }
  return gh(token, method, path, options)
}

/** For an answer that has to be a success. */
export async function must(method: string, path: string, options?: GitHubRequest): Promise<GitHubAnswer> {
  const answer = await request(method, path, options)
  if (!answer.ok) throw refusal(answer, options?.owner)
  return answer
}

export const refusal = (answer: GitHubAnswer, owner?: string): GitHubError =>
  new GitHubError(codeOf(answer), explain(answer, owner), waitOf(answer))

function codeOf({ status, headers }: GitHubAnswer): string {
  if (status === 401) return 'unauthorized'
  if (status === 404) return 'not_found'
  const isLimited = headers.get('x-ratelimit-remaining') === '0' || headers.has('retry-after')
  if (status === 429 || (status === 403 && isLimited)) return 'rate_limited'
  return status >= 500 ? 'unavailable' : 'github_refused'
}

const SHORTEST_WAIT_MS = 60_000

/** Asking again before that makes a limit last longer. */
function waitOf(answer: GitHubAnswer): number | undefined {
  if (codeOf(answer) !== 'rate_limited') return undefined
  const seconds = Number(answer.headers.get('retry-after'))
  if (seconds > 0) return seconds * 1000
  const until = Number(answer.headers.get('x-ratelimit-reset')) * 1000
  return Math.max(until - Date.now(), SHORTEST_WAIT_MS)
}

/** GitHub's own reason, unless a better one is known. */
export function explain({ status, body }: Pick<GitHubAnswer, 'status' | 'body'>, owner?: string): string {
  if (status === 401) return 'GitHub rejected the stored token (revoked or expired). Connect GitHub again.'
  const { errors, message } = (body ?? {}) as { errors?: { message?: unknown }[]; message?: unknown }
  const reason = String(errors?.[0]?.message || message || `GitHub answered ${status}.`)
  if (status !== 403 || !/OAuth App access restrictions|third-party/i.test(reason)) return reason
  const who = owner ? `The ${owner} organization` : 'One of your organizations'
  return `${who} restricts third-party apps. An owner must approve Plovin at ${manageUrl()}.`
}

/** How many pages a list has. */
export function lastPage(headers: Headers): number {
  const address = /<([^>]+)>;[^,]*\brel="last"/.exec(headers.get('link') ?? '')?.[1]
  const page = address && URL.canParse(address) ? Number(new URL(address).searchParams.get('page')) : 1
  return page > 0 ? page : 1
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
