// Reads the data that an agent ends its answer with. Its words are a model's: only what has the right form counts, and none of
// it is longer than a screen can show.

import { visible } from './text'

export type Fields = Record<string, unknown>

/** Within JSON, a fence never stands at the start of a line. */
const FENCE = /^[ \t]*`{3,}.*$/m

/** Behind the last brace, some put it in the same line. */
const CLOSED_IN_LINE = /`{3,}\s*$/

interface Expected {
  /** The agent may have quoted other JSON before its answer, or behind it. */
  isAnswer?: (answer: Fields) => boolean
}

/** The last object that is an answer, between fences or between words. */
export function readAnswer(
  text: string,
  { isAnswer = () => true }: Expected = {},
): { answer: Fields } | { answer: null; wrong: string } {
  const [words = '', ...blocks] = text.split(FENCE)
  const bare = [words, text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)]
  let wrong: string | null = null
  for (const candidate of [...blocks.reverse(), ...bare]) {
    const json = candidate.replace(CLOSED_IN_LINE, '').trim()
    if (!json.startsWith('{')) continue
    try {
      const answer: Fields = JSON.parse(json)
      if (isAnswer(answer)) return { answer }
      wrong ??= 'its JSON is something else'
    } catch (error) {
      wrong ??= `its JSON is broken: ${(error as Error).message}`
    }
  }
  return { answer: null, wrong: wrong ?? 'no JSON block' }
}

export const jsonAnswer = (text: string, expected?: Expected): Fields | null =>
  readAnswer(text, expected).answer

/** Null: there is no text. */
export const textOf = (value: unknown, longest = 4000): string | null =>
  (typeof value === 'string' && visible(value).trim().slice(0, longest)) || null

const LONGEST_ITEM = 600

/** The first ones. */
export const textsOf = (value: unknown, most = 20): string[] =>
  (Array.isArray(value) ? value : []).flatMap(item => textOf(item, LONGEST_ITEM) ?? []).slice(0, most)

export const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65_535
