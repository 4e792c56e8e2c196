// Small things that stages do with texts, above all with what agents write.

import { createHash } from 'node:crypto'
import { plural } from '../../../common/amounts'
import type { Effort } from '../../../common/features'
import { jsonIn } from '../../../common/json'
import type { OwnCommit } from '../../../common/repositories'
import { dashed, isObject } from '../../../common/texts'

/** One line of at most so many characters. */
export const oneLine = (value: unknown, longest: number): string =>
  typeof value === 'string'
    ? value
        .replace(/[\s\p{Cc}]+/gu, ' ')
        .trim()
        .slice(0, longest)
        // Half a character, such as a cut may leave, can't be written.
        .replace(/\p{Cs}/gu, '')
    : ''

/** Without what isn't seen itself, and turns around or hides what stands beside it: others have written the text. */
export const visible = (text: string): string =>
  text.replace(/[\u200e\u200f\u202a-\u202e\u2066-\u2069]|[^\P{Cc}\t\n\r]/gu, '')

/** "Größe & Preis" is "grosse-preis". The fallback is for texts without a Latin letter or a digit. */
export const slug = (text: string, fallback: string, longest: number): string =>
  dashed(text.replaceAll('ß', 'ss')).slice(0, longest).replace(/^-|-$/g, '') || fallback

const LONGEST_ID = 48

/**
 * The id of what has this name. Without a Latin letter or a digit it takes its own from the name's hash: one that was only
 * counted would change when others come and go.
 */
export const idOf = (name: string, kind = 'feature'): string =>
  slug(name, '', LONGEST_ID) || `${kind}-${createHash('sha256').update(name).digest('hex').slice(0, 6)}`

export function uniqueId(base: string, taken: ReadonlySet<string>): string {
  let id = base
  for (let count = 2; taken.has(id); count++) id = `${base}-${count}`
  return id
}

/**
 * "14:03:59", for the lines of a terminal. Programs may print a hundred thousand of them, and the functions that word times for
 * people are too slow for that.
 */
export const clock = (time = new Date()): string => time.toTimeString().slice(0, 8)

/** Nothing, or a sentence for whoever is about to approve what these go along with. */
export function ownWorkIn([newest, ...others]: readonly OwnCommit[]): string[] {
  if (!newest) return []
  const more = others.length ? ` and ${plural(others.length, 'other commit')}` : ''
  const how = newest.isDraft ? 'merged' : 'committed'
  return [`Somebody has ${how} “${newest.subject}”${more} themselves: an approval merges that, too.`]
}

/**
 * Makes a reader of records out of one for each field, which answers undefined for what it can't read. The records are null then; a
 * partial one has only the fields that were sent.
 */
export function fieldsReader<Fields>(
  readers: {
    [Field in keyof Fields]: (value: unknown) => Fields[Field] | undefined
  },
) {
  function read(raw: unknown, partial: true): Partial<Fields> | null
  function read(raw: unknown): Fields | null
  function read(raw: unknown, partial = false): Partial<Fields> | null {
    if (!isObject(raw)) return null
    const fields = (Object.keys(readers) as (keyof Fields & string)[])
      .filter(field => !partial || Object.hasOwn(raw, field))
      .map(field => [field, readers[field](raw[field])] as const)
    return fields.some(([, value]) => value === undefined) ? null : (Object.fromEntries(fields) as Fields)
  }
  return read
}

/** Part of a prompt, between two tags that say what it is. */
export const fence = (tag: string, body: string, attributes = ''): string =>
  `<${tag}${attributes}>\n${body.trim().replace(new RegExp(`<(?=/\\s*${tag}\\s*>)`, 'gi'), '<\\')}\n</${tag}>`

/** The same in Markdown, whatever fences stand in the text. */
export function codeBlock(text: string, language = ''): string {
  const longest = Math.max(2, ...(text.match(/`{3,}/g) ?? []).map(({ length }) => length))
  const ticks = '`'.repeat(longest + 1)
  return `${ticks}${language}\n${text}\n${ticks}`
}

/** Agents like to put JSON into a code block. Null: it can't be read. */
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

/** "Extra large" is "XL". */
export function effortOf(value: unknown): Effort | null {
  const letters = typeof value === 'string' ? value.toUpperCase().replace(/[^A-Z]/g, '') : ''
  return Object.hasOwn(EFFORTS, letters) ? EFFORTS[letters]! : null
}
