// Vercel's own MCP server, which does everything that the application wants of Vercel, with the user's authorization.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { givenText, jsonIn } from '../../../common/json'
import { isObject } from '../../../common/texts'
import { firstLine } from '../../core/process'
import { allTools, answerText, callTool, hostedServer, withSession } from '../../integrations'
import type { StepCode } from '../steps/errors'
import { isNetworkFailure, mcpFailure } from '../steps/mcp-failure'

const CALL_MS = 60_000
/** For what takes its time: uploads, new deployments, certificates. */
export const LONG_CALL_MS = 180_000

interface Failure {
  /** The failure may pass by itself. */
  network?: boolean
  /** The user has to let the application in again. */
  grant?: boolean
  causes?: readonly string[]
  /** Vercel's own, or the status of its answer. */
  code?: string | null
}

export class VercelError extends Error {
  readonly network: boolean
  readonly grant: boolean
  readonly causes: readonly string[]
  readonly code: string | null

  constructor(message: string, { network = false, grant = false, causes = [], code = null }: Failure = {}) {
    super(message)
    this.network = network
    this.grant = grant
    this.causes = causes
    this.code = code
  }
}

/** In Vercel's own words. */
const FORBIDDEN = /forbidden|not authorized for this team|don['’]t have permission/i
const NOT_LET_IN = /authoriz/i
const AWAY = /\b50[234]\b/

/** What the failure means for a deployment. */
export function stepCodeOf({ message, network, grant, code }: VercelError): StepCode | undefined {
  if (grant) return 'vercel_grant'
  if (code === NEEDS_ACTION) return 'vercel_action'
  if (code === NO_DEPLOYMENT) return 'vercel_unread'
  if (code === '403' || FORBIDDEN.test(message)) return 'vercel_refused'
  if (NOT_LET_IN.test(message)) return 'vercel_grant'
  return network || isNetworkFailure(message) || AWAY.test(message) ? 'vercel_away' : undefined
}

const NEEDS_ACTION = 'requires_user_action'
/** Vercel has made one, as far as anybody knows, but doesn't say which. */
export const NO_DEPLOYMENT = 'no_deployment'

export const isNotFound = (error: unknown): boolean =>
  error instanceof VercelError &&
  (['404', 'not_found'].includes(error.code ?? '') ||
    /not[ _]found|does(?: not|n.t) exist/i.test(error.message))

type Args = Record<string, unknown>

/** One connection. */
export interface Vercel {
  /** Null: the personal account. Every call is about this team. */
  teamId: string | null
  /** The names of what the server offers. */
  tools(): Promise<string[]>
  call(tool: string, args: Args, timeoutMs?: number): Promise<unknown>
}

/** What `use` throws itself comes out as it is, everything else as a `VercelError`. */
export async function withVercel<T>(
  teamId: string | null,
  use: (vercel: Vercel) => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  let offered: Promise<string[]> | undefined
  let thrown: unknown
  const connection = (client: Client): Vercel => ({
    teamId,
    tools() {
      offered ??= allTools(client, { signal, timeout: CALL_MS }).then(
        tools => tools.map(({ name }) => name),
        error => Promise.reject(failureOf(error, signal)),
      )
      return offered
    },
    async call(name, args, timeout = CALL_MS) {
      const scope = this.teamId ? { teamId: this.teamId } : {}
      const request = { name, arguments: { ...args, ...scope } }
      const answer = await callTool(client, request, { signal, timeout }).catch(error => {
        throw failureOf(error, signal)
      })
      return readAnswer(answer)
    },
  })
  try {
    const work = (client: Client) =>
      use(connection(client)).catch(error => {
        thrown = error
        throw error
      })
    return await withSession(hostedServer('vercel'), work, { signal })
  } catch (error) {
    throw error === thrown ? error : failureOf(error as Error, signal)
  }
}

function failureOf(error: Error, signal?: AbortSignal): VercelError {
  if (signal?.aborted) return new VercelError('Canceled.')
  const { message, ...failure } = mcpFailure(error)
  return new VercelError(message, failure)
}

// ── Answers ──────────────────────────────────────────────────────────────────────────────────────────────────────

function readAnswer(answer: Record<string, unknown>): unknown {
  const text = answerText(answer).trim()
  // There may be words around it.
  const given = answer.structuredContent ?? jsonIn(/[[{][\s\S]*[\]}]/.exec(text)?.[0] ?? '')
  if (answer.isError) throw refusal(given, text)
  const value = isObject(given) && 'result' in given && Object.keys(given).length <= 2 ? given.result : given
  if (isObject(value) && (value.status === 'requires_user_action' || value.requires_user_action === true)) {
    const message = givenText(value.message) || 'Vercel needs you to finish this in its dashboard.'
    const url = givenText(value.url)
    const causes = url ? [`Open ${url} to finish it, then retry.`] : []
    throw new VercelError(message, { causes, code: NEEDS_ACTION })
  }
  return value
}

function refusal(given: unknown, text: string): VercelError {
  const answer = isObject(given) ? given : {}
  const error = isObject(answer.error) ? answer.error : {}
  const message =
    [error.message, answer.error, answer.message].map(value => givenText(value)).find(Boolean) ||
    firstLine(text).replace(/^Error: /, '') ||
    'Vercel refused the call.'
  const told = error.code ?? error.status ?? answer.status
  const code = told ? String(told) : /\b404\b|not[ _]found/i.test(text) ? 'not_found' : null
  const network = !code && (isNetworkFailure(text) || AWAY.test(text))
  return new VercelError(message, { code, network })
}
