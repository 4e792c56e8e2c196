// The only road to the pipeline service. Nothing here throws, waits longer than the service does, or tries twice: each
// request is sent once, and what became of it is the result.

import { createHash, randomUUID } from 'node:crypto'
import { objectIn } from '../../../common/json'
import { certificateProblem } from '../../../common/node/trust'
import { ACCESS_DENIED, NOT_A_MEMBER, TAKEN_OVER } from '../../../common/refusals'
import { isObject } from '../../../common/texts'
import { config } from '../../core/config'
import { redact, withoutSecrets } from '../../core/process'
import { type Failure, fail, ok, type Result } from '../../core/result'
import { getIdToken } from '../id-token'
import { reportNetworkError, reportReachable } from '../reachability'
import { accessDenied, removed, sessionEnded } from '../workspace/access-lost'
import { activeUser, activeWorkspaceId, signedInUser } from '../workspace/active'
import { roleTold } from '../workspace/role'
import { activeDrive, driveLost } from './drive'
import { wayInWords } from './older-service'

type Headers = Record<string, string>

export interface Answer<T> {
  data: T
  meta: Record<string, unknown> | null
}

/** What an answer is about, with the workspace that the request named. */
interface Reply {
  response: Response
  workspaceId: string | null
}

export const TOO_LARGE = 'payload_too_large'

function unreachable(error?: unknown) {
  const certificate = certificateProblem(error)
  const why = certificate ? ` (${certificate}).` : '. Check the connection.'
  return fail('network_error', `Couldn’t reach the Pipeline API${why}`)
}

let readGate: (() => Promise<void>) | null = null

/** Holds back the reads of `call` until the gate lets them through. */
export function gateReads(gate: (() => Promise<void>) | null): void {
  readGate = gate
}

/** The ordinary way to ask the service for something. */
export async function call<T>(
  method: string,
  path: string,
  body?: unknown,
  headers?: Headers,
): Promise<Result<T>> {
  const workspaceId = activeWorkspaceId()
  if (method === 'GET') await readGate?.()
  const answer = await sendTo<T>(workspaceId, method, path, body, headers)
  // What was deleted may be what had arrived: sent once more, it is meant.
  if (method === 'DELETE' && answer.ok) unanswered.clear()
  return answer.ok ? ok(answer.data.data) : answer
}

/** For what reads on from page to page, and for what the gate itself waits for. */
export const send = <T>(method: string, path: string, body?: unknown): Promise<Result<Answer<T>>> =>
  sendTo(activeWorkspaceId(), method, path, body)

export async function sendTo<T>(
  workspaceId: string | null,
  method: string,
  path: string,
  body?: unknown,
  headers?: Headers,
): Promise<Result<Answer<T>>> {
  const reply = await request(method, path, { body, headers, workspaceId })
  if (!reply.ok) return reply
  const text = await readBody(reply.data.response, response => response.text())
  if (!text.ok) return text
  // A page that something on the way has sent in place of the service is no success, whatever its status says.
  const envelope = reply.data.response.ok && parseEnvelope(text.data)
  if (!envelope || !isAnswer(envelope)) return refusal(reply.data, text.data)
  return ok({ data: (envelope.data ?? null) as T, meta: envelope.meta ?? null })
}

/** One exchange, whatever the form of its answer. */
export async function request(
  method: string,
  path: string,
  options: { body?: unknown; headers?: Headers; workspaceId?: string | null } = {},
  refused?: string,
): Promise<Result<Reply>> {
  const { body, workspaceId = activeWorkspaceId() } = options
  let token: string | null
  try {
    token = await getIdToken(refused)
  } catch (error) {
    return error instanceof Error && error.message ? fail('network_error', error.message) : unreachable()
  }
  if (!token) sessionEnded()
  if (!token || activeUser() !== signedInUser()) {
    return fail('unauthorized', 'Your session expired. Sign in again.')
  }
  const drive = method === 'GET' ? null : activeDrive()
  const headers: Headers = {
    authorization: `Bearer ${token}`,
    ...(drive && { 'x-drive': drive }),
    ...(workspaceId && { 'x-workspace-id': workspaceId }),
    ...(body !== undefined && { 'content-type': 'application/json' }),
    ...options.headers,
  }
  const response = await exchange(config().pipelineApiUrl + path, {
    method,
    // What answers elsewhere, such as a proxy's sign-in, has changed nothing.
    redirect: method === 'GET' ? 'follow' : 'manual',
    headers,
    body: body === undefined ? undefined : JSON.stringify(body, withoutSecrets),
  })
  if (!response.ok) return response
  // The token may be over, and its session not.
  if (response.data.status === 401 && !refused) {
    return request(method, path, { ...options, workspaceId }, token)
  }
  const asked = headers['x-workspace-id'] ?? null
  roleTold(response.data.headers.get('x-role'), asked)
  return ok({ response: response.data, workspaceId: asked })
}

/** A network that was left may swallow requests, and everything behind them waits. */
const LONGEST_WAIT_MS = 60_000
/** Bytes in a millisecond. */
const SLOWEST = 10

/** Any answer shows that the service can be reached, also a refusal. Files take as long as they take. */
export async function exchange(url: string, init: RequestInit): Promise<Result<Response>> {
  const limit = new AbortController()
  const { body } = init
  const waitMs = LONGEST_WAIT_MS + (typeof body === 'string' ? body.length / SLOWEST : 0)
  const timer = body instanceof Blob ? undefined : setTimeout(() => limit.abort(), waitMs)
  try {
    const response = await fetch(url, { ...init, signal: limit.signal })
    reportReachable()
    return ok(response)
  } catch (error) {
    reportNetworkError()
    return unreachable(error)
  } finally {
    clearTimeout(timer)
  }
}

/** The connection may still break while the answer comes in. */
export async function readBody<T>(
  response: Response,
  read: (response: Response) => Promise<T>,
): Promise<Result<T>> {
  try {
    return ok(await read(response))
  } catch {
    reportNetworkError()
    return unreachable()
  }
}

/** For requests that create something: a copy of the request creates nothing more. */
export const idempotent = (): Headers => ({ 'idempotency-key': randomUUID() })

/** Nobody knows whether it has arrived: a proxy answers in place of a service that has just gone. */
export const mayHaveArrived = ({ code }: Failure): boolean =>
  code === 'network_error' || code === 'internal_error'

/** The keys of what was sent and never answered. */
const unanswered = new Map<string, string>()

/**
 * For what a person sends, and sends again when no answer came: the same once more creates nothing more. It gets the
 * answer that was lost.
 */
export async function callOnce<T>(
  method: string,
  path: string,
  body: unknown,
  headers?: Headers,
): Promise<Result<T>> {
  const request = fingerprint([activeUser(), activeWorkspaceId(), method, path, body, headers])
  const key = unanswered.get(request) ?? randomUUID()
  unanswered.set(request, key)
  const answer = await call<T>(method, path, body, { 'idempotency-key': key, ...headers })
  if (answer.ok || !mayHaveArrived(answer.error)) unanswered.delete(request)
  return answer
}

const fingerprint = (parts: unknown[]) =>
  createHash('sha256').update(JSON.stringify(parts, withoutSecrets)).digest('base64')

interface Envelope {
  data?: unknown
  meta?: Record<string, unknown>
  error?: { code?: unknown; message?: unknown; data?: unknown }
}

/** Nothing at all is an answer too, of a deletion for one. Null: this is no answer of the service. */
const parseEnvelope = (text: string): Envelope | null => (text ? objectIn<Envelope>(text) : {})

/** An object that speaks of other things comes from something on the way, such as a proxy that wants a sign-in. */
const isAnswer = (envelope: Envelope): boolean =>
  'data' in envelope || Object.keys(envelope).every(key => key === 'meta')

/** The service's own code and sentence, as far as it gave them. It may quote what it keeps. */
export function refusal(
  { response, workspaceId }: Reply,
  text: string,
  otherwise = `The Pipeline API answered with an error (${response.status}).`,
  // A proxy refuses what is too large with a page of its own: the service never got it.
  otherwiseCode = response.status === 413 ? TOO_LARGE : 'internal_error',
): Result<never> {
  const body = parseEnvelope(redact(text))
  const code = textOr(body?.error?.code, otherwiseCode)
  const message = textOr(body?.error?.message, otherwise)
  if (response.status === 403 && code === ACCESS_DENIED) accessDenied(workspaceId)
  if (response.status === 401 && code === 'unauthorized') sessionEnded()
  const told = body?.data ?? body?.error?.data
  const details = isObject(told) ? told : undefined
  const isRemoved = details?.reason === NOT_A_MEMBER
  if (isRemoved) removed(workspaceId)
  if (isRemoved || code === TAKEN_OVER) driveLost()
  const way = details?.way ?? wayInWords(code, message)
  return fail(code, message, way ? { ...details, way } : details)
}

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value ? value : fallback)

/** Puts ids into a path, so that none can lead to another route. */
export const path = (texts: TemplateStringsArray, ...parts: (string | number)[]): string =>
  String.raw({ raw: texts }, ...parts.map(part => encodeURIComponent(part).replace(/^\.{0,2}$/, '-')))
