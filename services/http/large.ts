// What one sender can cost the others. Everybody is answered by one thread, and reading costs by the value: a text of many
// megabytes takes a moment, a list of as many empty things half a minute.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Context, MiddlewareHandler } from 'hono'
import type { Vars } from './caller'
import { Refusal } from './refusal'

/** For everything that needs no account, and whatever else is small. */
export const SMALL_BYTES = 16 * 1024
const LARGEST_BYTES = 16 * 1024 * 1024
/** Ten thousand lines of a log have fewer. */
const MOST_VALUES = 100_000
/** So many requests of one sender may wait. */
const MOST_WAITING = 50
/** All that one sender has sent is in memory until it is done. */
const MOST_HELD_BYTES = 4 * LARGEST_BYTES
/** Everybody else's turn, after each. */
const LONGEST_REST_MS = 250

const [QUOTE, BACKSLASH, COMMA, LIST, RECORD] = Buffer.from('"\\,[{')

/** Whether a JSON text has more values than anybody sends who means well. Texts in it are skipped at once. */
export function hasTooManyValues(json: Buffer, most = MOST_VALUES): boolean {
  let values = 0
  for (let at = 0; at < json.length; at++) {
    const sign = json[at]
    if (sign === QUOTE) at = endOfText(json, at)
    else if ((sign === COMMA || sign === LIST || sign === RECORD) && ++values > most) return true
  }
  return false
}

function endOfText(json: Buffer, begin: number): number {
  for (let end = json.indexOf('"', begin + 1); end >= 0; end = json.indexOf('"', end + 1)) {
    let before = end - 1
    while (json[before] === BACKSLASH) before--
    if ((end - before) % 2) return end
  }
  return json.length
}

/**
 * False for more. What doesn't say its length, as some proxies pass it on, is read for that. `hold` hears of what will be in
 * memory.
 */
export async function readUpTo(
  most: number,
  { req }: Context,
  hold: (bytes: number) => void = () => {},
): Promise<boolean> {
  const { raw } = req
  if (!req.header('transfer-encoding') || !raw.body) {
    const length = Number(req.header('content-length') ?? 0)
    if (length > most) return false
    hold(length)
    return true
  }
  const parts: Uint8Array[] = []
  let length = 0
  for await (const part of raw.body) {
    length += part.length
    if (length > most) return false
    hold(part.length)
    parts.push(part)
  }
  // The listener's own form of a request can't be given another body.
  const { url, method, headers, signal } = raw
  req.raw = new Request(url, { method, headers, signal, body: Buffer.concat(parts) })
  return true
}

interface Line {
  waiting: number
  last: Promise<unknown>
}
const lines = new Map<string, Line>()
const held = new Map<string, number>()

const tooMuchAtOnce = () =>
  new Refusal('rate_limited', 'That was too much at once. Try again in a moment.', { retryAfter: 5 })

/**
 * Does what is costly one after the other for each sender, and rests in between for as long as it took. What it needs is
 * fetched before its turn comes, so a slow connection holds up nothing else.
 */
export async function runInTurn<T>(
  sender: string,
  work: () => Promise<T>,
  fetch: () => Promise<unknown> = async () => {},
): Promise<T> {
  const line = lines.get(sender) ?? { waiting: 0, last: Promise.resolve() }
  if (line.waiting >= MOST_WAITING) throw tooMuchAtOnce()
  lines.set(sender, line)
  line.waiting++
  try {
    await fetch()
    let begun = 0
    const done = line.last.then(() => {
      begun = performance.now()
      return work()
    })
    const rested = () => sleep(Math.min(LONGEST_REST_MS, performance.now() - begun))
    line.last = done.then(rested, rested)
    return await done
  } finally {
    line.waiting--
    void line.last.then(() => line.waiting || lines.delete(sender))
  }
}

/** Stands behind what says who asks. Small requests pass. */
export const largeInTurn: MiddlewareHandler<Vars> = async (c, next) => {
  const { id } = c.get('person')
  let bytes = 0
  const hold = (more: number) => {
    bytes += more
    held.set(id, (held.get(id) ?? 0) + more)
    if (Number(held.get(id)) > MOST_HELD_BYTES) throw tooMuchAtOnce()
  }
  try {
    if (!(await readUpTo(LARGEST_BYTES, c, hold))) {
      throw new Refusal('payload_too_large', 'This is too large to be stored.')
    }
    if (bytes <= SMALL_BYTES) return await next()
    return await runInTurn(id, next, async () => {
      if (hasTooManyValues(Buffer.from(await c.req.arrayBuffer()))) {
        throw new Refusal('payload_too_large', 'This has too many parts to be read at once.')
      }
    })
  } finally {
    const others = Number(held.get(id)) - bytes
    if (others) held.set(id, others)
    else held.delete(id)
  }
}
