// Draws a logo's mark, its symbol without the name, with an image model of the Plovin Platform, which is reached through its gateway.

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
/** In bytes. */
const LARGEST_DOWNLOAD = 20 * 1024 * 1024
/** In characters, for what the gateway says of a failure. */
const LONGEST_MESSAGE = 400

/** The error's code when neither the platform nor ChatGPT can draw on this computer. */
export const NO_IMAGES = 'no_images'

/**
 * Whether the platform has a model that draws. Asked before an agent is paid for directions that could never get their marks. A
 * platform that can't be reached now may be there by then, so that is no refusal.
 */
export async function checkImageModels(): Promise<Result<null>> {
  const catalog = await fetchCatalog({ refresh: true })
  if (!catalog.ok) {
    const isUnreachable = ['network_error', 'service_unavailable'].includes(catalog.error.code)
    return isUnreachable ? ok(null) : catalog
  }
  return catalog.data.some(({ id }) => IMAGE_MODELS.includes(id))
    ? ok(null)
    : { ok: false, error: NOBODY_DRAWS }
}

export const NOBODY_DRAWS = newFailure(NO_IMAGES, lackText({ toolId: 'chatgpt', why: NO_IMAGES }))

type GeneratedImage =
  | { ok: true; png: Uint8Array; model: string }
  /** `hasNoModel`: the gateway knows none of the models, whatever its catalog says. */
  | { ok: false; error: string; hasNoModel?: true }

const failed = (error: string) => ({ ok: false as const, error })

/** Tries one model after the other. Never rejects. */
export async function generateImage(
  prompt: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<GeneratedImage> {
  let error = 'The Plovin Platform couldn’t generate the image.'
  // A key that is refused may be an old one, so a second attempt is made with a new one.
  for (let attempt = 1; attempt <= 2; attempt++) {
    const key = await gatewayKey()
    if (!key.ok) return failed(key.error.message)

    let isKeyRefused = false
    let missingModels = 0
    for (const model of IMAGE_MODELS) {
      const answer = await requestImage({ model, prompt }, key.data, signal)
      if ('error' in answer) return failed(answer.error)
      if ('png' in answer) return { ok: true, png: answer.png, model }

      isKeyRefused = answer.status === 401
      if (isKeyRefused) break
      error = answer.message
      if (answer.status === 404) missingModels += 1
      const isModelRefused = answer.status >= 400 && answer.status <= 499
      if (!isModelRefused) return failed(error)
    }

    if (missingModels === IMAGE_MODELS.length) return { ...failed(error), hasNoModel: true }
    if (!isKeyRefused) break
    forgetGatewayKey()
  }
  return failed(error)
}

type Outcome =
  | { png: Uint8Array }
  /** The gateway's refusal. Another model may still draw the image. */
  | { status: number; message: string }
  /** No other model would do better, as when the network is gone. */
  | { error: string }

async function requestImage(
  { model, prompt }: { model: string; prompt: string },
  key: string,
  signal: AbortSignal | undefined,
): Promise<Outcome> {
  const limitedSignal = within(LIMIT_MS, signal)
  const whyCutOff = () => {
    if (signal?.aborted) return 'Stopped.'
    if (limitedSignal.aborted) return 'The image took more than 3 minutes. Try again.'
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
      signal: limitedSignal,
    })
  } catch {
    const reason = whyCutOff()
    if (!reason) reportNetworkError()
    return { error: reason ?? 'Couldn’t reach the Plovin Platform.' }
  }
  reportReachable()

  const { status, body } = await answerOf(response)
  const reason = whyCutOff()
  if (reason) return { error: reason }
  if (status < 200 || status > 299) {
    return { status, message: messageOf(body) ?? `The Plovin Platform answered ${status}.` }
  }

  const png = await pictureIn(body, limitedSignal)
  return png?.length ? { png } : { error: whyCutOff() ?? 'The Plovin Platform returned no image.' }
}

// ── The gateway's answers ────────────────────────────────────────────────────────────────────────────────────────

interface Answer {
  status: number
  body: Record<string, unknown>
}

async function answerOf(response: Response): Promise<Answer> {
  const text = await response.text().catch(() => '')
  const isEventStream = /text\/event-stream/i.test(response.headers.get('content-type') ?? '')
  return isEventStream ? answerOfStream(text) : { status: response.status, body: parse(text) }
}

/** Drawing takes long. Some gateways send signs of life meanwhile, and the last event says what became of the image. */
function answerOfStream(text: string): Answer {
  const { ok: isDrawn, status: toldStatus, data, error = {} } = lastEvent(text)
  if (isDrawn === true) {
    const status = typeof toldStatus === 'number' ? toldStatus : 200
    return { status, body: isObject(data) ? data : {} }
  }

  const status = typeof toldStatus === 'number' ? toldStatus : 502
  const reason = typeof error === 'string' ? error : JSON.stringify(error)
  const body = parse(reason)
  const isJson = Object.keys(body).length > 0 || reason === '{}'
  return { status, body: isJson ? body : { message: reason } }
}

function lastEvent(text: string): Record<string, unknown> {
  const events = text.split(/\r?\n\r?\n/).flatMap(event => {
    const lines = event.split(/\r?\n/).filter(line => line.startsWith('data:'))
    return lines.length ? [lines.map(line => line.slice(5).replace(/^ /, '')).join('\n')] : []
  })
  return parse(events.at(-1) ?? '')
}

const parse = (text: string): Fields => objectIn(text) ?? {}

/** Gateways answer `{ error: "…" }`, `{ error: { message: "…" } }` or `{ message: "…" }`. */
function messageOf({ error, message }: Record<string, unknown>): string | null {
  const errorText = isObject(error) ? error.message : null
  const text = typeof error === 'string' ? error : (errorText ?? message)
  return (typeof text === 'string' && oneLine(redact(text), LONGEST_MESSAGE)) || null
}

async function pictureIn({ data }: Record<string, unknown>, signal: AbortSignal): Promise<Uint8Array | null> {
  const first: unknown = Array.isArray(data) ? data[0] : null
  if (!isObject(first)) return null
  if (typeof first.b64_json === 'string') return Buffer.from(first.b64_json, 'base64')
  return typeof first.url === 'string' ? download(first.url, signal) : null
}

/** Without the gateway's key: another server may keep the picture. Null: it can't be had from there. */
async function download(url: string, signal: AbortSignal, redirectsLeft = 5): Promise<Uint8Array | null> {
  // Any other address, also one that a redirect names, could lead to whatever listens on this machine.
  if (!url.startsWith('https://')) return null
  try {
    const response = await fetch(url, { signal, redirect: 'manual' })
    const isRedirect = response.status > 299 && response.status < 400
    const location = isRedirect && response.headers.get('location')
    if (location) {
      return redirectsLeft ? await download(new URL(location, url).href, signal, redirectsLeft - 1) : null
    }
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
