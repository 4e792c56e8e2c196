// Texts that are too long to be sent to a page as an event. Each waits as a "letter", packed, at an address of its own,
// and the page fetches it from there.

import { promisify } from 'node:util'
import { constants, deflateRaw, type InputType, type ZlibOptions } from 'node:zlib'
import type { Answer } from '../browser/page'

const deflate = promisify<InputType, ZlibOptions, Uint8Array>(deflateRaw)

/** In characters. Parts of this length are packed side by side. */
const PART_LENGTH = 1 << 18

interface Letters {
  /** What the page fetches from this address; null: the address isn't one of a letter. */
  answer(url: string): Promise<Answer> | null
  put(key: string, text: string): void
  clear(): void
}

/** The letters' addresses are `address` and the key of each. */
export function createLetters(address: string): Letters {
  const packedTexts = new Map<string, Promise<Uint8Array>>()

  async function take(key: string): Promise<Answer> {
    const body = (await packedTexts.get(key)) ?? new Uint8Array()
    packedTexts.delete(key)
    // A page of the development server has another origin.
    return { status: 200, headers: { 'access-control-allow-origin': '*' }, body }
  }

  return {
    answer: url => (url.startsWith(address) ? take(url.slice(address.length)) : null),
    put: (key, text) => void packedTexts.set(key, pack(text)),
    clear: () => packedTexts.clear(),
  }
}

/** The result is a single packed text, although its parts are packed at the same time: all but the last leave the end open. */
async function pack(text: string): Promise<Uint8Array> {
  const encoder = new TextEncoder()
  const parts: Promise<Uint8Array>[] = []
  let start = 0
  while (start < text.length) {
    let end = start + PART_LENGTH
    if (isFirstHalf(text.charCodeAt(end - 1))) end++
    const bytes = encoder.encode(text.slice(start, end))
    const finishFlush = end < text.length ? constants.Z_SYNC_FLUSH : constants.Z_FINISH
    parts.push(deflate(bytes, { level: 1, chunkSize: PART_LENGTH, finishFlush }))
    start = end
  }
  return Buffer.concat(await Promise.all(parts))
}

/** The first half of a character that takes two places in a text: the second must not get into another part. */
const isFirstHalf = (code: number) => code >= 0xd800 && code < 0xdc00

/**
 * The text of a letter. Runs in the page, so it uses nothing from outside itself. A `Response` would do the same in twice
 * the time.
 */
export async function unpack(packed: ArrayBuffer): Promise<string> {
  const { writable, readable } = new DecompressionStream('deflate-raw')
  const writer = writable.getWriter()
  // What is wrong with the bytes shows at the other end.
  writer.write(packed).catch(() => {})
  writer.close().catch(() => {})

  const reader = readable.getReader()
  const decoder = new TextDecoder()
  let text = ''
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    text += decoder.decode(part.value, { stream: true })
  }
  return text
}
