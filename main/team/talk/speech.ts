// Has the model gateway read a teammate's answers aloud.

import { type Fields, objectIn } from '../../../common/json'
import { redact } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { within } from '../../core/time-limit'
import { forgetGatewayKey, gatewayKey, gatewayUrl, reportNetworkError, reportReachable } from '../../session'
import type { SpeechClip } from '../records'

const MODEL = 'eleven-multilingual-v2'
const VOICE = 'george'
const INPUT_MAX = 10_000
const TIMEOUT_MS = 120_000
const CLIPS_KEPT = 32
const LONGEST_MESSAGE = 280
const PLATFORM_DOWN = 'The Plovin Platform couldn’t generate speech. Try again in a moment.'

/** Messages about the inner workings of the gateway. They don't help the user, and aren't shown. */
const INTERNALS = /unable to map the custom llm provider|OpenrouterException|APIConnectionError/i

/** The last clips by their texts. The one that was heard longest ago is the first. */
const clips = new Map<string, SpeechClip>()

export async function speak(text: string): Promise<Result<SpeechClip>> {
  const made = await synthesizeSpeech(text)
  if (!made.ok) return fail('speech_failed', made.error)
  const { mime, audio, model } = made
  return ok({ mime, audio, model })
}

type Speech = ({ ok: true } & SpeechClip) | { ok: false; error: string }

const failure = (error: string): Speech => ({ ok: false, error })

async function synthesizeSpeech(markdown: unknown): Promise<Speech> {
  const input = speakableText(typeof markdown === 'string' ? markdown : '')
  if (!input) return failure('Nothing to read aloud.')
  const keptClip = clips.get(input)
  if (keptClip) {
    keepClip(input, keptClip)
    return { ok: true, ...keptClip }
  }
  // The key may have expired: then it is tried once more with a new one.
  for (const refresh of [false, true]) {
    const key = await gatewayKey({ refresh })
    if (!key.ok) return failure(key.error.message)
    const speech = await askGateway(input, key.data)
    if (speech !== 'refused') return speech
    forgetGatewayKey()
  }
  return failure('Your Plovin session expired. Sign in again.')
}

async function askGateway(input: string, key: string): Promise<Speech | 'refused'> {
  const limit = within(TIMEOUT_MS)
  try {
    const response = await fetch(`${gatewayUrl()}/audio/speech`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${key}`,
        'content-type': 'application/json',
        accept: 'audio/mpeg, application/json',
      },
      body: JSON.stringify({ model: MODEL, input, voice: VOICE, response_format: 'mp3' }),
      signal: limit,
    })
    reportReachable()
    if (response.status === 401) return 'refused'
    return await clipOf(response, input)
  } catch {
    if (limit.aborted) return failure('The audio took too long. Try again.')
    reportNetworkError()
    return failure('Couldn’t reach the Plovin Platform.')
  }
}

async function clipOf(response: Response, input: string): Promise<Speech> {
  const mime = response.headers.get('content-type')?.split(';')[0]?.trim() || 'audio/mpeg'
  if (!response.ok) {
    const raw = await response.text().catch(() => '')
    return failure(userFacingError(response.status, raw, objectIn(raw) ?? {}))
  }
  if (/json/i.test(mime)) {
    const answer = objectIn(await response.text()) ?? {}
    return failure(messageOf(answer) ?? 'The Plovin Platform returned no audio.')
  }
  const bytes = Buffer.from(await response.arrayBuffer())
  if (!bytes.length) return failure('The Plovin Platform returned no audio.')
  const clip = { mime, audio: bytes.toString('base64'), model: MODEL }
  keepClip(input, clip)
  return { ok: true, ...clip }
}

function keepClip(input: string, clip: SpeechClip): void {
  clips.delete(input)
  clips.set(input, clip)
  for (const oldest of [...clips.keys()].slice(0, -CLIPS_KEPT)) clips.delete(oldest)
}

/** The text without its Markdown, which nobody wants to hear. */
export const speakableText = (markdown: string): string =>
  markdown
    .replace(/```[\s\S]*?```/g, ' ')
    .replace(/`([^`]+)`/g, '$1')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/^#{1,6}\s+/gm, '')
    .replace(/^\s*[-*+]\s+/gm, '')
    .replace(/^\s*\d+\.\s+/gm, '')
    .replace(/[*_~]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, INPUT_MAX)

/** The message in an error answer. Gateways put it into different fields. */
function messageOf({ error, message }: Fields): string | null {
  const innerMessage = (error as { message?: unknown } | null | undefined)?.message
  const text = [error, innerMessage, message].find(value => typeof value === 'string')
  return typeof text === 'string' ? redact(text) : null
}

/** What the user reads when the gateway has refused. */
export function userFacingError(status: number, raw: string, body: Fields): string {
  const message = messageOf(body) || redact(raw.trim())
  if (INTERNALS.test(message) || message.length > LONGEST_MESSAGE) return PLATFORM_DOWN
  return message || (status >= 500 ? PLATFORM_DOWN : `The Plovin Platform answered ${status}.`)
}
