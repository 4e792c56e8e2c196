// Keeps one sender's large requests from slowing down everybody else: all requests are answered by one thread. What
// costs time is the number of values and not the bytes. A text of many megabytes is read in a moment, but a list of as
// many empty records takes half a minute.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Context, MiddlewareHandler } from 'hono'
import { arriving } from './arriving'
import type { RequestVariables } from './caller'
import { Refusal } from './refusal'

/** Requests up to this size needn't wait for their turn. Without an account, nobody may send larger ones. */
export const SMALL_BYTES = 16 * 1024
const LARGEST_BYTES = 16 * 1024 * 1024
/** So many values a request may have. Ten thousand lines of a log have fewer. */
const MOST_VALUES = 100_000
/** So many requests of one sender may wait. */
const MOST_WAITING = 50
/** What one sender's requests may take up in memory together. Each is held there until it is answered. */
const MOST_HELD_BYTES = 4 * LARGEST_BYTES
/** After each large request, the server has at most so much time for everybody else. */
const LONGEST_REST_MS = 250

const [QUOTE, BACKSLASH, COMMA, LIST, RECORD] = Buffer.from('"\\,[{')

/**
 * Whether a JSON text has more values than anybody sends who means well. It counts commas and opening
 * brackets, without reading the JSON.
 */
export function hasTooManyValues(json: Buffer, most = MOST_VALUES): boolean {
  let values = 0
  for (let index = 0; index < json.length; index++) {
    const sign = json[index]
    if (sign === QUOTE) {
      index = endOfText(json, index)
    } else if (sign === COMMA || sign === LIST || sign === RECORD) {
      values++
      if (values > most) return true
    }
  }
  return false
}

/** Where the text ends that begins with the quote at `begin`. */
function endOfText(json: Buffer, begin: number): number {
  for (let end = json.indexOf('"', begin + 1); end >= 0; end = json.indexOf('"', end + 1)) {
    let lastOther = end - 1
    while (json[lastOther] === BACKSLASH) lastOther--
    // Two backslashes stand for one, so only an odd number of them makes the quote a part of the text.
    const backslashes = end - lastOther - 1
    if (backslashes % 2 === 0) return end
  }
  return json.length
}

/** Some proxies pass requests on without their length. */
const hasLength = ({ req }: Context): boolean => !req.header('transfer-encoding')

/** Whether the request is large, or doesn't say so before it has been read. */
export const mayBeLarge = (c: Context): boolean =>
  !hasLength(c) || Number(c.req.header('content-length') ?? 0) > SMALL_BYTES

/**
 * Waits for the whole request, and answers whether it has at most so many bytes. `onBytes` hears how many bytes it will take
 * up in memory, and may throw.
 */
export async function readUpTo(
  most: number,
  c: Context,
  onBytes: (bytes: number) => void = () => {},
): Promise<boolean> {
  const { req } = c
  const { raw } = req
  const isAnnounced = hasLength(c)
  const announced = Number(req.header('content-length') ?? 0)
  if (isAnnounced && announced > most) return false
  if (isAnnounced) onBytes(announced)
  if ((isAnnounced && !announced) || !raw.body) return true

  const parts: Uint8Array[] = []
  let length = 0
  for await (const part of arriving(raw.body)) {
    length += part.length
    if (length > most) return false
    if (!isAnnounced) onBytes(part.length)
    parts.push(part)
  }
  // The body can be read only once, so the routes get a new request with what was read.
  const { url, method, headers, signal } = raw
  req.raw = new Request(url, { method, headers, signal, body: Buffer.concat(parts) })
  return true
}

/** The requests of one sender that wait, or are worked on. */
interface Queue {
  waiting: number
  /** Ends when the last of them is done, and the rest after it is over. */
  last: Promise<unknown>
}
const queues = new Map<string, Queue>()
/** How many bytes of each person's requests are in memory. */
const heldBytes = new Map<string, number>()

const tooMuchAtOnce = () =>
  new Refusal('rate_limited', 'That was too much at once. Try again in a moment.', { retryAfter: 5 })

/**
 * Does the costly work of each sender one after the other, and rests in between for as long as the work took. `prepare`
 * fetches what the work needs before its turn comes, so that a slow connection holds up nothing else.
 */
export async function runInTurn<T>(
  sender: string,
  work: () => Promise<T>,
  prepare: () => Promise<unknown> = async () => {},
): Promise<T> {
  const queue = queues.get(sender) ?? { waiting: 0, last: Promise.resolve() }
  if (queue.waiting >= MOST_WAITING) throw tooMuchAtOnce()
  queues.set(sender, queue)
  queue.waiting++
  try {
    await prepare()
    let startedAt = 0
    const result = queue.last.then(() => {
      startedAt = performance.now()
      return work()
    })
    const rest = () => sleep(Math.min(LONGEST_REST_MS, performance.now() - startedAt))
    queue.last = result.then(rest, rest)
    return await result
  } finally {
    queue.waiting--
    void queue.last.then(() => queue.waiting || queues.delete(sender))
  }
}

/** Makes each person's large requests wait for each other. Small ones pass. Use it where it is known who asks. */
export const largeInTurn: MiddlewareHandler<RequestVariables> = async (c, next) => {
  const { userId: id } = c.get('claim')
  let bytes = 0
  const noteBytes = (more: number) => {
    bytes += more
    const total = (heldBytes.get(id) ?? 0) + more
    heldBytes.set(id, total)
    if (total > MOST_HELD_BYTES) throw tooMuchAtOnce()
  }
  try {
    if (!(await readUpTo(LARGEST_BYTES, c, noteBytes))) {
      throw new Refusal('payload_too_large', 'This is too large to be stored.')
    }
    if (bytes <= SMALL_BYTES) return await next()
    return await runInTurn(id, next, async () => {
      if (hasTooManyValues(Buffer.from(await c.req.arrayBuffer()))) {
        throw new Refusal('payload_too_large', 'This has too many parts to be read at once.')
      }
    })
  } finally {
    const remaining = Number(heldBytes.get(id)) - bytes
    if (remaining) heldBytes.set(id, remaining)
    else heldBytes.delete(id)
  }
}
