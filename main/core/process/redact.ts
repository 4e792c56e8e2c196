// Keeps secrets out of everything that is logged, shown or sent: values are registered once and replaced
// wherever they turn up.

import { isUtf8 } from 'node:buffer'
import { setImmediate as letOthersRun } from 'node:timers/promises'
import { literally } from '../../../common/texts'

/** In characters. A shorter value is no secret: replacing it everywhere would hide ordinary words. */
export const MIN_SECRET_LENGTH = 8

/** The name of each registered secret, by its value. */
const namesByValue = new Map<string, string>()

/** Finds the registered secrets. Null: it has to be made anew. */
let matcher: Matcher | null = null

/** From now on, the value is replaced by its name wherever it turns up. */
export function remember(name: string, value: string): void {
  if (value.length < MIN_SECRET_LENGTH) return
  for (const form of writtenForms(value)) {
    if (form.length < MIN_SECRET_LENGTH || namesByValue.get(form) === name) continue
    namesByValue.set(form, name)
    matcher = null
  }
}

/** A key of several lines is also written with other line ends, in patches, and escaped in the JSON that agents print. */
function writtenForms(value: string): Set<string> {
  const bare = value.replace(/^[\r\n]+/, '').replace(/[\r\n]+$/, '')
  const unix = bare.replace(/\r\n?/g, '\n')
  const inPatches = ['+', '-', ' '].map(sign => unix.replaceAll('\n', `\n${sign}`))
  const forms = [bare, unix, unix.replaceAll('\n', '\r\n'), ...inPatches]
  return new Set([...forms, ...forms.map(form => JSON.stringify(form).slice(1, -1))])
}

/** The text with "[redacted name]" in the place of each registered secret. */
export const redact = (text: string): string => replaceValues(text, secretsIn(text), markOf)

/** For a text whose lines are counted: a secret of several lines leaves as many, each with the mark. */
export const redactLines = (text: string): string =>
  replaceValues(text, secretsIn(text), value => value.replace(/[^\r\n]+/g, markOf(value)))

function replaceValues(
  text: string,
  values: Iterable<[start: number, value: string]>,
  markFor: (value: string) => string,
): string {
  let clean = ''
  let position = 0
  for (const [start, value] of values) {
    clean += text.slice(position, start) + markFor(value)
    position = start + value.length
  }
  return position ? clean + text.slice(position) : text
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
  if (!namesByValue.size || !isUtf8(bytes)) return bytes
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString()
  const clean = redact(text)
  return clean === text ? bytes : Buffer.from(clean)
}

/** In characters or bytes: so much is redacted before everything else in this process has its turn. */
const PIECE_LENGTH = 1024 * 1024

/** Redacts many megabytes in pieces, so that everything else can go on meanwhile. Bytes that are no text stay as they are. */
export async function* redactedInTurns(content: Uint8Array | string): AsyncGenerator<Uint8Array> {
  const isText = typeof content === 'string' || (namesByValue.size > 0 && isUtf8(content))
  const redacted = redactPieces()
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  let start = 0
  while (start < content.length) {
    if (start) await letOthersRun()
    let end = start + PIECE_LENGTH
    // A character that takes two places must not be torn apart.
    if (typeof content === 'string' && /[\uD800-\uDBFF]/.test(content.charAt(end - 1))) end++

    // A copy: not everything takes bytes that threads share.
    const piece = content.slice(start, end)
    if (typeof piece === 'string') yield Buffer.from(redacted.take(piece))
    else if (isText) yield Buffer.from(redacted.take(decoder.decode(piece, { stream: true })))
    else yield piece
    start = end
  }
  yield Buffer.from(redacted.rest())
}

/**
 * Redacts a text that arrives in pieces. What may be the beginning of a secret is held back until the rest of it
 * has come or can't come any more.
 */
export function redactPieces() {
  /** The end of the text so far, as long as it may be the beginning of a secret. */
  let heldBack = ''
  return {
    take(piece: string): string {
      if (!namesByValue.size) return piece
      const text = heldBack + piece
      const openStart = text.length - openBeginning(text)
      let clean = ''
      let position = 0
      for (const [start, value] of secretsIn(text)) {
        if (start >= openStart) break
        clean += text.slice(position, start) + markOf(value)
        position = start + value.length
      }
      const end = Math.max(position, openStart)
      heldBack = text.slice(end)
      return clean + text.slice(position, end)
    },
    /** What was held back, once nothing more comes. */
    rest(): string {
      const text = redact(heldBack)
      heldBack = ''
      return text
    },
  }
}

const markOf = (value: string) => `[redacted ${namesByValue.get(value)}]`

function* secretsIn(text: string): Generator<[start: number, value: string]> {
  if (!namesByValue.size) return
  matcher ??= buildMatcher([...namesByValue.keys()], MIN_SECRET_LENGTH)
  yield* valuesIn(text, matcher)
}

/**
 * The function that it answers puts the mark in the place of each of these values. For secrets that aren't registered, since
 * other texts may have them.
 */
export function masker(values: readonly string[], mark: string): (text: string) => string {
  const secrets = values.filter(Boolean)
  if (!secrets.length) return text => text
  const shortest = Math.min(...secrets.map(secret => secret.length))
  const secretsMatcher = buildMatcher(secrets, Math.min(MIN_SECRET_LENGTH, shortest))
  return text => replaceValues(text, valuesIn(text, secretsMatcher), () => mark)
}

interface Matcher {
  /** Finds the first characters (the head) of any value. */
  heads: RegExp
  /** The values with the same head, the longest first. */
  valuesByHead: Map<string, string[]>
}

function* valuesIn(
  text: string,
  { heads, valuesByHead }: Matcher,
): Generator<[start: number, value: string]> {
  let position = 0
  while (true) {
    heads.lastIndex = position
    const head = heads.exec(text)
    if (!head) return
    const value = valuesByHead.get(head[0])?.find(candidate => text.startsWith(candidate, head.index))
    if (value) yield [head.index, value]
    position = head.index + (value?.length ?? 1)
  }
}

/** Only the first characters go into the expression: whole keys would soon make it too large to compile. */
function buildMatcher(values: readonly string[], headLength: number): Matcher {
  const valuesByHead = new Map<string, string[]>()
  for (const value of values.toSorted((a, b) => b.length - a.length)) {
    const head = value.slice(0, headLength)
    valuesByHead.set(head, [...(valuesByHead.get(head) ?? []), value])
  }
  const literals = [...valuesByHead.keys()].map(literally)
  return { heads: new RegExp(literals.join('|'), 'g'), valuesByHead }
}

/** How many characters at the end of the text could be the beginning of a registered value. */
function openBeginning(text: string): number {
  let longest = 0
  for (const value of namesByValue.keys()) {
    const first = value.charAt(0)
    let start = text.indexOf(first, Math.max(0, text.length - value.length + 1))
    while (start >= 0 && text.length - start > longest) {
      if (value.startsWith(text.slice(start))) longest = text.length - start
      else start = text.indexOf(first, start + 1)
    }
  }
  return longest
}
