// Small things that stages do with texts, above all with what agents write.

import { createHash } from 'node:crypto'
import { plural } from '../../../common/amounts'
import type { Effort } from '../../../common/features'
import { jsonIn } from '../../../common/json'
import type { OwnCommit } from '../../../common/own-work'
import { dashed, isObject, someOf } from '../../../common/texts'

/** One line of at most so many characters. */
export function oneLine(value: unknown, longest: number): string {
  if (typeof value !== 'string') return ''
  const line = value.replace(/[\s\p{Cc}]+/gu, ' ').trim()
  // The cut may leave half a character, which can't be written to a file.
  return line.slice(0, longest).replace(/\p{Cs}/gu, '')
}

/**
 * For a text that others have written: takes out control characters, and those that aren't seen themselves but turn
 * around or hide what stands beside them.
 */
export const visibleText = (text: string): string =>
  text.replace(/[\u200e\u200f\u202a-\u202e\u2066-\u2069]|[^\P{Cc}\t\n\r]/gu, '')

/** "Größe & Preis" is "grosse-preis". The fallback is for texts without a Latin letter or a digit. */
export const slug = (text: string, fallback: string, longest: number): string =>
  dashed(text.replaceAll('ß', 'ss')).slice(0, longest).replace(/^-|-$/g, '') || fallback

const LONGEST_ID = 48

/**
 * Makes an id of a name: "Log in" is "log-in". A name without a Latin letter or a digit gets an id from its hash, as
 * "feature-1a2b3c". A number would change when others come and go.
 */
export const idOf = (name: string, kind = 'feature'): string =>
  slug(name, '', LONGEST_ID) || `${kind}-${createHash('sha256').update(name).digest('hex').slice(0, 6)}`

/** The id itself, or with a number behind it when it is taken: "log-in-2" */
export function uniqueId(base: string, taken: ReadonlySet<string>): string {
  let id = base
  for (let count = 2; taken.has(id); count++) id = `${base}-${count}`
  return id
}

/**
 * "14:03:59", for the lines of a terminal. Programs may print a hundred thousand of them, and the functions that word
 * times for people are too slow for that.
 */
export const clock = (time = new Date()): string => time.toTimeString().slice(0, 8)

/**
 * A sentence about these commits for whoever is about to approve: the approval merges them as well. Without commits, an
 * empty list.
 */
export function ownWorkIn(commits: readonly OwnCommit[]): string[] {
  const files = commits.flatMap(commit => commit.files ?? [])
  const unnamed = files.length
    ? [
        `${someOf(files)} changed while the agent worked, perhaps by somebody else: an approval merges that, too.`,
      ]
    : []
  return [...madeByHand(commits.filter(commit => !commit.files)), ...unnamed]
}

function madeByHand([newest, ...others]: readonly OwnCommit[]): string[] {
  if (!newest) return []
  const more = others.length ? ` and ${plural(others.length, 'other commit')}` : ''
  const how = newest.isDraft ? 'merged' : 'committed'
  return [`Somebody has ${how} “${newest.subject}”${more} themselves: an approval merges that, too.`]
}

/**
 * Makes a function that reads a record, out of one reader for each field. When a reader answers undefined, the field
 * can't be read, and the whole record is null. With `partial`, only the fields that are there are read.
 */
export function fieldsReader<Fields>(
  readers: {
    [Field in keyof Fields]: (value: unknown) => Fields[Field] | undefined
  },
) {
  function read(raw: unknown, options: { partial: true }): Partial<Fields> | null
  function read(raw: unknown): Fields | null
  function read(raw: unknown, { partial = false } = {}): Partial<Fields> | null {
    if (!isObject(raw)) return null
    const fields = (Object.keys(readers) as (keyof Fields & string)[])
      .filter(field => !partial || Object.hasOwn(raw, field))
      .map(field => [field, readers[field](raw[field])] as const)
    return fields.some(([, value]) => value === undefined) ? null : (Object.fromEntries(fields) as Fields)
  }
  return read
}

/** Part of a prompt, between two tags that say what it is. A closing tag within the text is made harmless. */
export function fence(tag: string, body: string, attributes = ''): string {
  const closingTag = new RegExp(`<(?=/\\s*${tag}\\s*>)`, 'gi')
  return `<${tag}${attributes}>\n${body.trim().replace(closingTag, '<\\')}\n</${tag}>`
}

/** A code block in Markdown. It begins and ends with more backticks than stand together anywhere in the text. */
export function codeBlock(text: string, language = ''): string {
  const longest = Math.max(2, ...(text.match(/`{3,}/g) ?? []).map(({ length }) => length))
  const ticks = '`'.repeat(longest + 1)
  return `${ticks}${language}\n${text}\n${ticks}`
}

/** Reads JSON, also within a code block, where agents like to put it. Null: it can't be read. */
export function parseJson(text: string): unknown {
  const json = text
    .trim()
    .replace(/^```\w*\n?/, '')
    .replace(/\n?```$/, '')
  return jsonIn(json) ?? null
}

export { isObject }

const EFFORTS: Record<string, Effort> = {
  XS: 'S',
  S: 'S',
  SMALL: 'S',
  M: 'M',
  MEDIUM: 'M',
  L: 'L',
  LARGE: 'L',
  XL: 'XL',
  XXL: 'XL',
  EXTRALARGE: 'XL',
}

/** Reads an effort as agents write it: "Extra large" is "XL". Null: it is none. */
export function effortOf(value: unknown): Effort | null {
  const letters = typeof value === 'string' ? value.toUpperCase().replace(/[^A-Z]/g, '') : ''
  return Object.hasOwn(EFFORTS, letters) ? EFFORTS[letters]! : null
}

/**
 * Refuses an approval from anywhere but the stage's own screen: without this file of the user, the product may lack
 * what an agent has written, or what has made the checks pass.
 */
export const undecidedText = (path: string): string =>
  `${path} has changes of the user that aren’t committed, and the product may need them. They have to say on the stage’s own screen whether it does.`
