// Sends all requests to GitHub's REST interface. They carry the user's token, which is renewed once when GitHub refuses it.
// GitHub's reasons for refusals become sentences for the user.

import { config } from '../../core/config'
import { GitHubError, unreachable } from './github-error'
import { manageUrl } from './providers'
import { getToken, renew } from './token-store'

export interface GitHubAnswer {
  status: number
  ok: boolean
  headers: Headers
  text: string
  /** The text as JSON. Null: it is none. */
  body: unknown
}

interface GitHubRequest {
  body?: unknown
  /** The content type of the answer, if it isn't JSON. */
  accept?: string
  /** The answer is a text, though JSON is asked for: GitHub redirects to it, as to a log. */
  isText?: boolean
  /** The user or organization that the repository belongs to, for the sentence about a refusal. */
  owner?: string
}

const JSON_TYPE = 'application/vnd.github+json'

/** Sends a request with this token, and gives the answer, also when it is a refusal. Throws when GitHub can't be reached. */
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
    let sent = await send(token)
    const renewed = sent.response.status === 401 ? await renew('github', token) : null
    if (renewed && renewed.accessToken !== token) sent = await send(renewed.accessToken)

    const { response, text } = sent
    const { status, ok, headers } = response
    return { status, ok, headers, text, body: parse(text) }
  }
  const answer = await exchange().catch(() => {
    throw unreachable()
  })

  // A page of a network in between mustn't pass for an answer of GitHub: it would mean, say, that no check has failed.
  const isForeign = isText ? /^\s*</.test(answer.text) : answer.body === null && answer.text.trim() !== ''
  if (answer.ok && isForeign) {
    throw new GitHubError('unavailable', 'Something on the way to GitHub has answered in its place.')
  }
  return answer
}

/** Sends a request with the stored token, and gives the answer, also when it is a refusal. */
export async function request(method: string, path: string, options?: GitHubRequest): Promise<GitHubAnswer> {
  const token = await getToken('github')
  if (!token) {
    throw new GitHubError('not_connected', 'Connect GitHub in Settings → Repository providers first.')
  }
  return gh(token, method, path, options)
}

/** Sends a request that has to succeed: a refusal is thrown. */
export async function requestOrThrow(
  method: string,
  path: string,
  options?: GitHubRequest,
): Promise<GitHubAnswer> {
  const answer = await request(method, path, options)
  if (!answer.ok) throw refusal(answer, options?.owner)
  return answer
}

/** The error for an answer that is a refusal. */
export const refusal = (answer: GitHubAnswer, owner?: string): GitHubError =>
  new GitHubError(codeOf(answer), explain(answer, owner), waitOf(answer))

function codeOf({ status, headers }: GitHubAnswer): string {
  if (status === 401) return 'unauthorized'
  if (status === 404) return 'not_found'
  const isLimited = headers.get('x-ratelimit-remaining') === '0' || headers.has('retry-after')
  if (status === 429 || (status === 403 && isLimited)) return 'rate_limited'
  return status >= 500 ? 'unavailable' : 'github_refused'
}

/** Waited at least when a rate limit is reached and GitHub doesn't say for how long. */
const SHORTEST_WAIT_MS = 60_000

/** How long to wait before the next request. Asking earlier makes a rate limit last longer. Undefined: there is no limit. */
function waitOf(answer: GitHubAnswer): number | undefined {
  if (codeOf(answer) !== 'rate_limited') return undefined
  const seconds = Number(answer.headers.get('retry-after'))
  if (seconds > 0) return seconds * 1000
  const resetAt = Number(answer.headers.get('x-ratelimit-reset')) * 1000
  return Math.max(resetAt - Date.now(), SHORTEST_WAIT_MS)
}

/** The reason for a refusal, as a sentence. Usually it is GitHub's own. */
export function explain({ status, body }: Pick<GitHubAnswer, 'status' | 'body'>, owner?: string): string {
  if (status === 401) return 'GitHub rejected the stored token (revoked or expired). Connect GitHub again.'
  const { errors, message } = (body ?? {}) as { errors?: { message?: unknown }[]; message?: unknown }
  const reason = String(errors?.[0]?.message || message || `GitHub answered ${status}.`)
  if (status !== 403 || !/OAuth App access restrictions|third-party/i.test(reason)) return reason
  const who = owner ? `The ${owner} organization` : 'One of your organizations'
  return `${who} restricts third-party apps. An owner must approve Plovin at ${manageUrl()}.`
}

/** How many pages a list has, from the headers of its first page. */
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
