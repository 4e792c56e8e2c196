// Reads the data that an agent ends its answer with. Its words are a model's: only what has the right form counts, and none of
// it is longer than a screen can show.

import { isObject, visible } from './text'

export type Fields = Record<string, unknown>

/** Within JSON, a fence never stands at the start of a line. */
const FENCE = /^[ \t]*`{3,}.*$/m

/** Behind the last brace, some put it in the same line. */
const CLOSED_IN_LINE = /`{3,}\s*$/

/** The last block that is a JSON object; without any, what stands between the first brace and the last. */
export function jsonAnswer(text: string): Fields | null {
  const blocks = text
    .split(FENCE)
    .slice(1)
    .reverse()
    .map(block => block.replace(CLOSED_IN_LINE, ''))
  const bare = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  for (const candidate of [...blocks, bare]) {
    try {
      const answer: unknown = JSON.parse(candidate)
      if (isObject(answer)) return answer
    } catch {
      // It is something else that the agent has quoted.
    }
  }
  return null
}

/** Null: there is no text. */
export const textOf = (value: unknown, longest = 4000): string | null =>
  (typeof value === 'string' && visible(value).trim().slice(0, longest)) || null

const LONGEST_ITEM = 600

/** The first ones. */
export const textsOf = (value: unknown, most = 20, longest = LONGEST_ITEM): string[] =>
  (Array.isArray(value) ? value : []).flatMap(item => textOf(item, longest) ?? []).slice(0, most)

export const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65_535
