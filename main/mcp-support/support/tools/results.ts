// Brings the result of a tool into the form in which it can be sent: a few blocks of text, none of which is too long.

import { LIMITS } from '../protocol'
import { scrub } from '../scrub'
import type { TextBlock } from '../tool'

const { TEXT_BLOCK_CAP, MAX_TEXT_BLOCKS } = LIMITS
/** The blocks are a bit shorter than allowed, because "[redacted …]" may be longer than the secret that it replaces. */
const BLOCK_CHARS = TEXT_BLOCK_CAP - 1000
export const TOTAL_CHARS = BLOCK_CHARS * MAX_TEXT_BLOCKS

const ROOM_FOR_NOTE = 600
const HINT_CHARS = 300
const HINT = 'narrow the request'

export const fits = (text: string): boolean => text.length <= TOTAL_CHARS

/** The first characters of a text. One that takes two places isn't cut in half, since strict readers would refuse the whole answer. */
const beginning = (text: string, length: number): string =>
  text.length > length ? text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '') : text

/** Shortens a text. `mark` says what to write behind it then. Secrets are hidden first, because half a secret isn't recognised. */
export function cut(text: string, length: number, mark: (more: number) => string = () => ''): string {
  if (text.length <= length) return text
  const clean = scrub(text)
  const kept = beginning(clean, length)
  return kept === clean ? clean : kept + mark(clean.length - kept.length)
}

/** Divides a text into blocks. One that is too long is shortened, with a hint how to ask for less: "use a smaller limit". */
export function textBlocks(text: string, hint = HINT): TextBlock[] {
  const clean = scrub(text)
  const whole = fits(clean) ? clean : withHint(clean, hint)
  const atLines = split(whole, lineEnd)
  const pieces = atLines.length > MAX_TEXT_BLOCKS ? split(whole, hardEnd, MAX_TEXT_BLOCKS) : atLines
  return pieces.map(piece => ({ type: 'text', text: piece }))
}

function withHint(text: string, hint: string): string {
  const kept = beginning(text, TOTAL_CHARS - ROOM_FOR_NOTE)
  return `${kept}\n…truncated (${text.length - kept.length} more characters); ${beginning(hint, HINT_CHARS)}.`
}

const hardEnd = (text: string) => beginning(text, BLOCK_CHARS).length

/** A block ends where a line does, unless it would lose more than a tenth of its length. */
function lineEnd(text: string): number {
  const at = text.lastIndexOf('\n', BLOCK_CHARS)
  return at >= BLOCK_CHARS * 0.9 ? at : hardEnd(text)
}

function split(text: string, endOf: (text: string) => number, most = Number.POSITIVE_INFINITY): string[] {
  const pieces: string[] = []
  let remainingText = text
  while (remainingText.length > BLOCK_CHARS && pieces.length < most - 1) {
    const end = endOf(remainingText)
    pieces.push(remainingText.slice(0, end))
    remainingText = remainingText.slice(end)
  }
  return [...pieces, remainingText]
}

interface ShrinkLimits {
  maxString: number
  maxArray: number
}

/** How far the data is shortened. The levels are tried one after the other, until the answer fits. */
const LEVELS: ShrinkLimits[] = [
  { maxString: 8000, maxArray: 200 },
  { maxString: 3000, maxArray: 60 },
  { maxString: 1200, maxArray: 24 },
  { maxString: 400, maxArray: 10 },
  { maxString: 160, maxArray: 4 },
]
const MAX_DEPTH = 24

/** Writes data as JSON. When that is too long, texts and lists in it are shortened until it fits. */
export function jsonBlocks(data: unknown, hint = HINT): TextBlock[] {
  const whole = render(data)
  if (fits(whole)) return textBlocks(whole)
  let smallest: unknown
  for (const limits of LEVELS) {
    smallest = shrink(data, limits)
    const { maxString, maxArray } = limits
    const note = `Shortened to fit (strings over ${maxString} characters and lists over ${maxArray} items were cut); ${hint}.`
    const text = render({ note, data: smallest })
    if (fits(text)) return textBlocks(text)
  }
  return textBlocks(render(smallest, 0), hint)
}

const render = (value: unknown, indent = 2): string =>
  JSON.stringify(value, withCollections, indent) ?? 'null'

const withCollections = (_key: string, value: unknown): unknown => {
  if (value instanceof Map) return Object.fromEntries(value)
  return value instanceof Set ? [...value] : value
}

export function shrink(value: unknown, limits: ShrinkLimits, depth = 0): unknown {
  const { maxString, maxArray } = limits
  if (typeof value === 'string') return cut(value, maxString, more => `… [${more} more characters]`)
  if (typeof value !== 'object' || value === null) return value
  if (depth > MAX_DEPTH) return '[nested too deep]'
  const deeper = (each: unknown) => shrink(each, limits, depth + 1)
  const plain = withCollections('', value) as object
  if (!Array.isArray(plain)) {
    return Object.fromEntries(Object.entries(plain).map(([name, each]) => [name, deeper(each)]))
  }
  if (plain.length <= maxArray) return plain.map(deeper)
  const first = Math.ceil(maxArray / 2)
  return [
    ...plain.slice(0, first).map(deeper),
    `… ${plain.length - maxArray} more items …`,
    ...plain.slice(plain.length - (maxArray - first)).map(deeper),
  ]
}
