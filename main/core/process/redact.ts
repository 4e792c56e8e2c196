// Keeps secrets out of everything that is logged, shown or sent: values are registered once and replaced
// wherever they turn up.

import { isUtf8 } from 'node:buffer'
import { setImmediate as others } from 'node:timers/promises'
import { literally } from '../../../common/texts'

export const MIN_SECRET_LENGTH = 8

const names = new Map<string, string>()

let matcher: Matcher | null = null

/** From now on the value is replaced by its name. Too short a value is none: it would hide ordinary words. */
export function remember(name: string, value: string): void {
  if (value.length < MIN_SECRET_LENGTH) return
  for (const form of writtenForms(value)) {
    if (form.length < MIN_SECRET_LENGTH || names.get(form) === name) continue
    names.set(form, name)
    matcher = null
  }
}

/** A key of several lines also turns up with other line ends, in patches, and escaped in the JSON that agents print. */
function writtenForms(value: string): Set<string> {
  const bare = value.replace(/^[\r\n]+/, '').replace(/[\r\n]+$/, '')
  const unix = bare.replace(/\r\n?/g, '\n')
  const inPatches = ['+', '-', ' '].map(sign => unix.replaceAll('\n', `\n${sign}`))
  const forms = [bare, unix, unix.replaceAll('\n', '\r\n'), ...inPatches]
  return new Set([...forms, ...forms.map(form => JSON.stringify(form).slice(1, -1))])
}

export const redact = (text: string): string => replaced(text, secretsIn(text), markOf)

/** For a text whose lines are counted: each line of a value gets the mark. */
export const redactLines = (text: string): string =>
  replaced(text, secretsIn(text), value => value.replace(/[^\r\n]+/g, markOf(value)))

function replaced(
  text: string,
  found: Iterable<[start: number, value: string]>,
  markFor: (value: string) => string,
): string {
  let clean = ''
  let at = 0
  for (const [start, value] of found) {
    clean += text.slice(at, start) + markFor(value)
    at = start + value.length
  }
  return at ? clean + text.slice(at) : text
}

/**
 * Marks a name that code reads on: a branch, an address, a container. A secret may be called the same, and
 * the name must still lead to what it names. Never for a text that somebody has typed or a program has printed.
 */
export const exact = (name: string): string => new String(name) as string

/** For `JSON.stringify`: redacts all texts but those that are marked as exact. */
export const withoutSecrets = (_key: string, value: unknown): unknown =>
  typeof value === 'string' ? redact(value) : value

/** Bytes that are no text come back as they are. */
export function redactBytes(bytes: Uint8Array): Uint8Array {
  if (!names.size || !isUtf8(bytes)) return bytes
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString()
  const clean = redact(text)
  return clean === text ? bytes : Buffer.from(clean)
}

/** So much is done before others have their turn. */
const PIECE = 1024 * 1024

/** The same for many megabytes, while everything else goes on. Gives them in pieces. */
export async function* redactedInTurns(content: Uint8Array | string): AsyncGenerator<Uint8Array> {
  const isText = typeof content === 'string' || (names.size > 0 && isUtf8(content))
  const redacted = redactPieces()
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  for (let at = 0, end = 0; at < content.length; at = end) {
    if (at) await others()
    end = at + PIECE
    // No sign may be torn in two.
    if (typeof content === 'string' && /[\uD800-\uDBFF]/.test(content.charAt(end - 1))) end++
    // A copy: not everything takes bytes that threads share.
    const piece = content.slice(at, end)
    const text = typeof piece === 'string' ? piece : isText && decoder.decode(piece, { stream: true })
    yield text === false ? (piece as Uint8Array) : Buffer.from(redacted.take(text))
  }
  yield Buffer.from(redacted.rest())
}

/**
 * Redacts a text that arrives in pieces. What may be the beginning of a secret is held back until the rest of it
 * has come or can't come any more.
 */
export function redactPieces() {
  let held = ''
  return {
    take(piece: string): string {
      if (!names.size) return piece
      const text = held + piece
      const open = text.length - openBeginning(text)
      let clean = ''
      let at = 0
      for (const [start, value] of secretsIn(text)) {
        if (start >= open) break
        clean += text.slice(at, start) + markOf(value)
        at = start + value.length
      }
      const end = Math.max(at, open)
      held = text.slice(end)
      return clean + text.slice(at, end)
    },
    rest(): string {
      const text = redact(held)
      held = ''
      return text
    },
  }
}

const markOf = (value: string) => `[redacted ${names.get(value)}]`

function* secretsIn(text: string): Generator<[start: number, value: string]> {
  if (!names.size) return
  matcher ??= buildMatcher([...names.keys()], MIN_SECRET_LENGTH)
  yield* valuesIn(text, matcher)
}

/** Puts the mark in the place of each value. For secrets that only some texts may not have. */
export function masker(values: readonly string[], mark: string): (text: string) => string {
  const all = values.filter(Boolean)
  if (!all.length) return text => text
  const own = buildMatcher(all, Math.min(MIN_SECRET_LENGTH, ...all.map(({ length }) => length)))
  return text => replaced(text, valuesIn(text, own), () => mark)
}

/** The values by their first characters, longest first, and what finds those characters in a text. */
interface Matcher {
  heads: RegExp
  values: Map<string, string[]>
}

function* valuesIn(text: string, { heads, values }: Matcher): Generator<[start: number, value: string]> {
  for (let from = 0; ; ) {
    heads.lastIndex = from
    const head = heads.exec(text)
    if (!head) return
    const value = values.get(head[0])?.find(candidate => text.startsWith(candidate, head.index))
    if (value) yield [head.index, value]
    from = head.index + (value?.length ?? 1)
  }
}

/** Only the first characters go into the expression: whole keys would soon make it too large to compile. */
function buildMatcher(all: readonly string[], headLength: number): Matcher {
  const values = new Map<string, string[]>()
  for (const value of all.toSorted((a, b) => b.length - a.length)) {
    const head = value.slice(0, headLength)
    values.set(head, [...(values.get(head) ?? []), value])
  }
  const literals = [...values.keys()].map(literally)
  return { heads: new RegExp(literals.join('|'), 'g'), values }
}

/** How many characters at the end of the text could be the beginning of a registered value. */
function openBeginning(text: string): number {
  let longest = 0
  for (const value of names.keys()) {
    const first = value.charAt(0)
    let at = text.indexOf(first, Math.max(0, text.length - value.length + 1))
    while (at >= 0 && text.length - at > longest) {
      if (value.startsWith(text.slice(at))) longest = text.length - at
      else at = text.indexOf(first, at + 1)
    }
  }
  return longest
}
