// The only road to the pipeline service. Nothing here throws: what became of a request is its result. Each is sent once, and a second time
// only when the service has refused the user's token and there is a new one.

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
import { noteRole } from '../workspace/role'
import { activeDrive, driveLost } from './drive'

type Headers = Record<string, string>

export interface Answer<T> {
  data: T
  /** What is needed to read the next page of a list. Null: the service tells nothing more. */
  meta: Record<string, unknown> | null
}

/** The response, with the workspace that the request was made in. */
interface Reply {
  response: Response
  workspaceId: string | null
}

export const TOO_LARGE = 'payload_too_large'

function unreachable(error?: unknown) {
  const certificate = certificateProblem(error)
  const message = certificate
    ? `Couldn’t reach the Pipeline API (${certificate}).`
    : 'Couldn’t reach the Pipeline API. Check the connection.'
  return fail('network_error', message)
}

let readGate: (() => Promise<void>) | null = null

/**
 * Holds back the reads of `call` until the gate resolves: at its start, the application first closes the runs that were cut off
 * when it last ended.
 */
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
  // What `callOnce` has created without an answer may be what was deleted now. Sent again, it is to be created anew.
  if (method === 'DELETE' && answer.ok) unansweredKeys.clear()
  return answer.ok ? ok(answer.data.data) : answer
}

/** A request that the gate doesn't hold back, since the gate itself waits for it. Also gives what pages need to read on. */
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

/**
 * One request in the name of the user, whatever the form of its answer. `refusedToken`: the first try was refused with this
 * token, and this is the second.
 */
export async function request(
  method: string,
  path: string,
  options: { body?: unknown; headers?: Headers; workspaceId?: string | null } = {},
  refusedToken?: string,
): Promise<Result<Reply>> {
  const { body, workspaceId = activeWorkspaceId() } = options
  let token: string | null
  try {
    token = await getIdToken(refusedToken)
  } catch (error) {
    return error instanceof Error && error.message ? fail('network_error', error.message) : unreachable()
  }
  if (!token) sessionEnded()
  // Work of a user who has signed out meanwhile must not go on in the name of the next one.
  const isOfOtherUser = activeUser() !== signedInUser()
  if (!token || isOfOtherUser) return fail('unauthorized', 'Your session expired. Sign in again.')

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
    // A change isn't sent on: what answers elsewhere, such as a proxy's sign-in page, would look like a success.
    redirect: method === 'GET' ? 'follow' : 'manual',
    headers,
    body: body === undefined ? undefined : JSON.stringify(body, withoutSecrets),
  })
  if (!response.ok) return response

  // The token may have ended although the session goes on: then there is a new one.
  if (response.data.status === 401 && !refusedToken) {
    return request(method, path, { ...options, workspaceId }, token)
  }
  const sentWorkspaceId = headers['x-workspace-id'] ?? null
  noteRole(response.data.headers.get('x-role'), sentWorkspaceId)
  return ok({ response: response.data, workspaceId: sentWorkspaceId })
}

/** When the computer has left a network, requests may get no answer at all, and everything behind them would wait. */
const LONGEST_WAIT_MS = 60_000
/** In bytes a millisecond. A long text may take as long as it needs at this speed. */
const SLOWEST_UPLOAD = 10

/** Sends a request, and reports whether anything has answered. Files have no time limit. */
export async function exchange(url: string, init: RequestInit): Promise<Result<Response>> {
  const limit = new AbortController()
  const { body } = init
  const uploadMs = typeof body === 'string' ? body.length / SLOWEST_UPLOAD : 0
  const waitMs = LONGEST_WAIT_MS + uploadMs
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

/** Reads the body of an answer. The connection may still break meanwhile, which is a failure like any other. */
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

/** Headers for requests that create something: when the request arrives twice, only the first one creates anything. */
export const idempotent = (): Headers => ({ 'idempotency-key': randomUUID() })

/**
 * Whether a failed request may have reached the service all the same. That also holds for an internal error: a proxy answers
 * with one in place of a service that has just gone.
 */
export const mayHaveArrived = ({ code }: Failure): boolean =>
  code === 'network_error' || code === 'internal_error'

/** The keys of requests that may have arrived without an answer, by their fingerprints. */
const unansweredKeys = new Map<string, string>()

/**
 * For a request that a person sends again when no answer came. The second one has the same key as the first, so it creates
 * nothing more, and gets the answer that was lost.
 */
export async function callOnce<T>(
  method: string,
  path: string,
  body: unknown,
  headers?: Headers,
): Promise<Result<T>> {
  const request = fingerprint([activeUser(), activeWorkspaceId(), method, path, body, headers])
  const key = unansweredKeys.get(request) ?? randomUUID()
  unansweredKeys.set(request, key)
  const answer = await call<T>(method, path, body, { 'idempotency-key': key, ...headers })
  if (answer.ok || !mayHaveArrived(answer.error)) unansweredKeys.delete(request)
  return answer
}

const fingerprint = (parts: unknown[]) =>
  createHash('sha256').update(JSON.stringify(parts, withoutSecrets)).digest('base64')

interface Envelope {
  data?: unknown
  meta?: Record<string, unknown>
  error?: { code?: unknown; message?: unknown; data?: unknown }
}

/** An empty text is an answer, too, for example to a deletion. Null: this text isn't from the service. */
const parseEnvelope = (text: string): Envelope | null => (text ? objectIn<Envelope>(text) : {})

/** An object that speaks of other things comes from something on the way, such as a proxy that wants a sign-in. */
const isAnswer = (envelope: Envelope): boolean =>
  'data' in envelope || Object.keys(envelope).every(key => key === 'meta')

/**
 * A refusal as a result, with the service's own code and sentence, or else with these defaults. Others who need to know of
 * it are told: that the session has ended, that the user was removed, or that the work on a run was taken over.
 */
export function refusal(
  { response, workspaceId }: Reply,
  text: string,
  defaultMessage = `The Pipeline API answered with an error (${response.status}).`,
  // A proxy refuses what is too large with a page of its own: the service never got it.
  defaultCode = response.status === 413 ? TOO_LARGE : 'internal_error',
): Result<never> {
  // The service may quote what it keeps, with secrets in it.
  const body = parseEnvelope(redact(text))
  const code = textOr(body?.error?.code, defaultCode)
  const message = textOr(body?.error?.message, defaultMessage)
  if (response.status === 403 && code === ACCESS_DENIED) accessDenied(workspaceId)
  if (response.status === 401 && code === 'unauthorized') sessionEnded()

  const data = body?.data ?? body?.error?.data
  const details = isObject(data) ? data : undefined
  const isRemoved = details?.reason === NOT_A_MEMBER
  if (isRemoved) removed(workspaceId)
  if (isRemoved || code === TAKEN_OVER) driveLost()
  return fail(code, message, details)
}

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value ? value : fallback)

/** Makes a path, as path`/runs/${id}`. The parts are encoded, so that no id can lead to another route. */
export const path = (texts: TemplateStringsArray, ...parts: (string | number)[]): string =>
  String.raw({ raw: texts }, ...parts.map(part => encodeURIComponent(part).replace(/^\.{0,2}$/, '-')))
