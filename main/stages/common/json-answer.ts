// Reads the JSON that an agent ends its answer with. A model has written it, so anything may stand there: only what has the
// right form counts, and texts are cut to a length that a screen can show.

import { visibleText } from './text'

export type Fields = Record<string, unknown>

/** A line that opens or closes a code block. Within JSON, no line begins like this. */
const FENCE = /^[ \t]*`{3,}.*$/m

/** Some agents close the code block in the same line as the last brace. */
const CLOSED_IN_LINE = /`{3,}\s*$/

interface Expected {
  /** Tells the answer from other JSON that the agent has quoted. Without it, any object is an answer. */
  isAnswer?: (answer: Fields) => boolean
}

/** Finds the last object that is an answer: in a code block, or else between words. `wrong` says why there is none. */
export function readAnswer(
  text: string,
  { isAnswer = () => true }: Expected = {},
): { answer: Fields } | { answer: null; wrong: string } {
  const [textBefore = '', ...blocks] = text.split(FENCE)
  const fromBraceToBrace = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  let wrong: string | null = null
  for (const candidate of [...blocks.reverse(), textBefore, fromBraceToBrace]) {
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

/** A text of at most `longest` characters. Null: the value is none, or is empty. */
export const textOf = (value: unknown, longest = 4000): string | null =>
  (typeof value === 'string' && visibleText(value).trim().slice(0, longest)) || null

const LONGEST_ITEM = 600

/** The texts in a list, at most so many. */
export const textsOf = (value: unknown, most = 20): string[] =>
  (Array.isArray(value) ? value : []).flatMap(item => textOf(item, LONGEST_ITEM) ?? []).slice(0, most)

export const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65_535
