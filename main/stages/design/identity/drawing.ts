// Draws a logo's mark with an image model of the gateway.

import { type Fields, objectIn } from '../../../../common/json'
import { lackText } from '../../../../common/who-can'
import { redact } from '../../../core/process'
import { newFailure, ok, type Result } from '../../../core/result'
import { within } from '../../../core/time-limit'
import {
  fetchCatalog,
  forgetGatewayKey,
  gatewayKey,
  gatewayUrl,
  IMAGE_MODELS,
  reportNetworkError,
  reportReachable,
} from '../../../session'
import { isObject, oneLine } from '../../common/text'

const LIMIT_MS = 3 * 60_000
const LARGEST_DOWNLOAD = 20 * 1024 * 1024
const LONGEST_MESSAGE = 400

/** The code of the refusal when nobody here can draw. */
export const NO_IMAGES = 'no_images'

/** To be asked before an agent is paid for directions that could never get their marks. Refuses only what is certain. */
export async function canDraw(): Promise<Result<null>> {
  const listed = await fetchCatalog({ refresh: true })
  if (!listed.ok) {
    return ['network_error', 'service_unavailable'].includes(listed.error.code) ? ok(null) : listed
  }
  return listed.data.some(({ id }) => IMAGE_MODELS.includes(id))
    ? ok(null)
    : { ok: false, error: NOBODY_DRAWS }
}

export const NOBODY_DRAWS = newFailure(NO_IMAGES, lackText({ toolId: 'chatgpt', why: NO_IMAGES }))

type Drawing =
  | { ok: true; png: Uint8Array; model: string }
  /** `isMissing`: there is none of the models, whatever the server's list says. */
  | { ok: false; error: string; isMissing?: true }

const failed = (error: string) => ({ ok: false as const, error })

/** Never rejects. */
export async function generateImage(
  prompt: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<Drawing> {
  let error = 'The Plovin Platform couldn’t generate the image.'
  // A key that is refused may be an old one: a new one is tried, once.
  for (let keys = 1; keys <= 2; keys++) {
    const key = await gatewayKey()
    if (!key.ok) return failed(key.error.message)
    let isRefused = false
    let missing = 0
    for (const model of IMAGE_MODELS) {
      const answer = await ask({ model, prompt }, key.data, signal)
      if ('error' in answer) return failed(answer.error)
      if ('png' in answer) return { ok: true, png: answer.png, model }
      isRefused = answer.status === 401
      if (isRefused) break
      error = answer.message
      missing += Number(answer.status === 404)
      if (answer.status < 400 || answer.status > 499) return failed(error)
    }
    if (missing === IMAGE_MODELS.length) return { ...failed(error), isMissing: true }
    if (!isRefused) break
    forgetGatewayKey()
  }
  return failed(error)
}

/** A picture; a refusal, after which another model may do; or what ends the attempt. */
type Outcome = { png: Uint8Array } | { status: number; message: string } | { error: string }

async function ask(
  { model, prompt }: { model: string; prompt: string },
  key: string,
  signal: AbortSignal | undefined,
): Promise<Outcome> {
  const limited = within(LIMIT_MS, signal)
  const cutOff = () => {
    if (signal?.aborted) return 'Stopped.'
    if (limited.aborted) return 'The image took more than 3 minutes. Try again.'
    return null
  }
  let response: Response
  try {
    response = await fetch(`${gatewayUrl()}/images/generations`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${key}`,
        'content-type': 'application/json',
        accept: 'text/event-stream, application/json',
      },
      body: JSON.stringify({ model, prompt, n: 1, size: '1024x1024' }),
      signal: limited,
    })
  } catch {
    const reason = cutOff()
    if (!reason) reportNetworkError()
    return { error: reason ?? 'Couldn’t reach the Plovin Platform.' }
  }
  reportReachable()
  const { status, body } = await answerOf(response)
  const reason = cutOff()
  if (reason) return { error: reason }
  if (status < 200 || status > 299) {
    return { status, message: messageOf(body) ?? `The Plovin Platform answered ${status}.` }
  }
  const png = await pictureIn(body, limited)
  return png?.length ? { png } : { error: cutOff() ?? 'The Plovin Platform returned no image.' }
}

// ── The gateway's answers ────────────────────────────────────────────────────────────────────────────────────────────

interface Answer {
  status: number
  body: Record<string, unknown>
}

/** Drawing takes long. Some gateways send signs of life meanwhile, and say in the last event what became of it. */
async function answerOf(response: Response): Promise<Answer> {
  const text = await response.text().catch(() => '')
  const isStream = /text\/event-stream/i.test(response.headers.get('content-type') ?? '')
  if (!isStream) return { status: response.status, body: parse(text) }
  const { ok: isDone, status: told, data, error = {} } = lastEvent(text)
  const status = typeof told === 'number' ? told : isDone === true ? 200 : 502
  if (isDone === true) return { status, body: isObject(data) ? data : {} }
  const reason = typeof error === 'string' ? error : JSON.stringify(error)
  const body = parse(reason)
  return { status, body: Object.keys(body).length || reason === '{}' ? body : { message: reason } }
}

function lastEvent(text: string): Record<string, unknown> {
  const events = text.split(/\r?\n\r?\n/).flatMap(event => {
    const lines = event.split(/\r?\n/).filter(line => line.startsWith('data:'))
    return lines.length ? [lines.map(line => line.slice(5).replace(/^ /, '')).join('\n')] : []
  })
  return parse(events.at(-1) ?? '')
}

const parse = (text: string): Fields => objectIn(text) ?? {}

function messageOf({ error, message }: Record<string, unknown>): string | null {
  const told = typeof error === 'string' ? error : ((isObject(error) ? error.message : null) ?? message)
  return (typeof told === 'string' && oneLine(redact(told), LONGEST_MESSAGE)) || null
}

async function pictureIn({ data }: Record<string, unknown>, signal: AbortSignal): Promise<Uint8Array | null> {
  const first: unknown = Array.isArray(data) ? data[0] : null
  if (!isObject(first)) return null
  if (typeof first.b64_json === 'string') return Buffer.from(first.b64_json, 'base64')
  return typeof first.url === 'string' ? download(first.url, signal) : null
}

/** The gateway's key isn't for whoever keeps the picture. */
async function download(url: string, signal: AbortSignal, redirects = 5): Promise<Uint8Array | null> {
  if (!url.startsWith('https://')) return null
  try {
    // Without a certificate it could lead to whatever listens on this machine.
    const response = await fetch(url, { signal, redirect: 'manual' })
    const next = response.status > 299 && response.status < 400 && response.headers.get('location')
    if (next) return redirects ? await download(new URL(next, url).href, signal, redirects - 1) : null
    if (!response.ok || !response.body) return null
    const pieces: Uint8Array[] = []
    let size = 0
    for await (const piece of response.body) {
      size += piece.length
      if (size > LARGEST_DOWNLOAD) return null
      pieces.push(piece)
    }
    return Buffer.concat(pieces)
  } catch {
    return null
  }
}
