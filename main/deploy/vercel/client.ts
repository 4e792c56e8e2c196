// Vercel's own MCP server, which does everything that the application wants of Vercel, with the user's authorization.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { givenText, jsonIn } from '../../../common/json'
import { isObject } from '../../../common/texts'
import { firstLine } from '../../core/process'
import { allTools, answerText, callTool, hostedServer, withSession } from '../../integrations'
import type { StepCode } from '../steps/errors'
import { isNetworkFailure, mcpFailure } from '../steps/mcp-failure'

const CALL_MS = 60_000
/** The limit for calls that take their time: uploads, new deployments, certificates. */
export const LONG_CALL_MS = 180_000

interface Failure {
  /** The failure may pass by itself. */
  network?: boolean
  /** The user has to let the application in again. */
  grant?: boolean
  /** Likely causes, for the user. */
  causes?: readonly string[]
  /** Vercel's own code of the error, or the status of its answer. */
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

/** How Vercel's messages say what is wrong. */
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
/** Vercel's answer names no deployment. As a rule, it has made one all the same. */
export const NO_DEPLOYMENT = 'no_deployment'

export const isNotFound = (error: unknown): boolean =>
  error instanceof VercelError &&
  (['404', 'not_found'].includes(error.code ?? '') ||
    /not[ _]found|does(?: not|n.t) exist/i.test(error.message))

type Args = Record<string, unknown>

/** A connection to Vercel's MCP server. */
export interface Vercel {
  /** The team that every call is about. Null: the personal account. */
  teamId: string | null
  /** The names of the tools that the server offers. */
  tools(): Promise<string[]>
  call(tool: string, args: Args, timeoutMs?: number): Promise<unknown>
}

/**
 * Connects to Vercel for as long as `use` works. Errors of `use` are thrown as they are, and those of the connection as a
 * `VercelError`.
 */
export async function withVercel<T>(
  teamId: string | null,
  use: (vercel: Vercel) => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  let toolNames: Promise<string[]> | undefined
  let errorOfUse: unknown
  const connection = (client: Client): Vercel => ({
    teamId,
    tools() {
      toolNames ??= allTools(client, { signal, timeout: CALL_MS }).then(
        tools => tools.map(({ name }) => name),
        error => Promise.reject(failureOf(error, signal)),
      )
      return toolNames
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
        errorOfUse = error
        throw error
      })
    return await withSession(hostedServer('vercel'), work, { signal })
  } catch (error) {
    throw error === errorOfUse ? error : failureOf(error as Error, signal)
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
  // The text may have words around the JSON.
  const content = answer.structuredContent ?? jsonIn(/[[{][\s\S]*[\]}]/.exec(text)?.[0] ?? '')
  if (answer.isError) throw refusal(content, text)

  const isWrapped = isObject(content) && 'result' in content && Object.keys(content).length <= 2
  const value = isWrapped ? content.result : content
  if (isObject(value) && (value.status === NEEDS_ACTION || value[NEEDS_ACTION] === true)) {
    const message = givenText(value.message) || 'Vercel needs you to finish this in its dashboard.'
    const url = givenText(value.url)
    const causes = url ? [`Open ${url} to finish it, then retry.`] : []
    throw new VercelError(message, { causes, code: NEEDS_ACTION })
  }
  return value
}

/** The error for an answer that says that a call has failed. */
function refusal(content: unknown, text: string): VercelError {
  const answer = isObject(content) ? content : {}
  const error = isObject(answer.error) ? answer.error : {}
  const message =
    [error.message, answer.error, answer.message].map(value => givenText(value)).find(Boolean) ||
    firstLine(text).replace(/^Error: /, '') ||
    'Vercel refused the call.'
  const code = codeIn(error.code ?? error.status ?? answer.status, text)
  const network = !code && (isNetworkFailure(text) || AWAY.test(text))
  return new VercelError(message, { code, network })
}

/** `value` is what the answer itself has as a code. Without one, only a missing thing can be recognised by the text. */
function codeIn(value: unknown, text: string): string | null {
  if (value) return String(value)
  return /\b404\b|not[ _]found/i.test(text) ? 'not_found' : null
}
