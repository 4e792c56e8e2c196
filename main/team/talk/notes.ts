// Writes the lines that the application adds below a teammate's answer: what was saved, and what wasn't.

import type { Edits } from './documents'

/** In characters: a message of a conversation can't have more. */
const LONGEST_REPLY = 4000

export const notesOn = ({ published, refused, dropped }: TalkAnswer): string[] =>
  [
    published.length ? `In the pipeline now: ${published.join(', ')}.` : '',
    refused.length ? `Not saved: ${refused.join(', ')}.` : '',
    dropped.length
      ? `Only the pipeline’s documents are kept from a talk. Not kept: ${dropped.join(', ')}.`
      : '',
  ].filter(Boolean)

/** Lines that begin as the application's own do. */
const BEGINNINGS =
  /^[ \t>*_#-]*(?:In the pipeline now:|Not saved:|Only the pipeline[’']s documents are kept|Recorded your approval|Couldn[’']t approve yet:).*$/gim

/**
 * Removes such lines from an agent's answer. Agents read them in the conversation and imitate them, but only the application's own are
 * true.
 */
export const withoutNotes = (said: string): string => said.replace(BEGINNINGS, '').trim()

/** The answer with the application's lines below it. A long answer is shortened, so that there is always room for them. */
export function withNotes(text: string, notes: readonly string[]): string {
  const ending = notes
    .map(note => `\n\n${note}`)
    .join('')
    .slice(0, LONGEST_REPLY / 2)
  return (text.slice(0, LONGEST_REPLY - ending.length).replace(/[\uD800-\uDBFF]$/, '') + ending).trim()
}

export interface TalkAnswer extends Edits {
  text: string
  /** Files that the agent has changed and that aren't kept, since they are none of the pipeline's documents. */
  dropped: string[]
}
