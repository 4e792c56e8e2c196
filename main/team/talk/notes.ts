// What came of a turn, as the application itself says it below the teammate's words.

import type { Edits } from './documents'

const LONGEST_REPLY = 4000

export const notesOn = ({ published, refused, dropped }: TalkAnswer): string[] =>
  [
    published.length ? `In the pipeline now: ${published.join(', ')}.` : '',
    refused.length ? `Not saved: ${refused.join(', ')}.` : '',
    dropped.length
      ? `Only the pipeline’s documents are kept from a talk. Not kept: ${dropped.join(', ')}.`
      : '',
  ].filter(Boolean)

const BEGINNINGS =
  /^[ \t>*_#-]*(?:In the pipeline now:|Not saved:|Only the pipeline[’']s documents are kept|Recorded your approval|Couldn[’']t approve yet:).*$/gim

/** An agent reads such lines in the conversation, and would write them itself: then they'd mean nothing. */
export const withoutNotes = (said: string): string => said.replace(BEGINNINGS, '').trim()

/** What came of it is always there, however much the agent has said. */
export function withNotes(text: string, notes: readonly string[]): string {
  const end = notes
    .map(note => `\n\n${note}`)
    .join('')
    .slice(0, LONGEST_REPLY / 2)
  return (text.slice(0, LONGEST_REPLY - end.length).replace(/[\uD800-\uDBFF]$/, '') + end).trim()
}

export interface TalkAnswer extends Edits {
  text: string
  /** Files that the agent has changed, and that went with the copy. */
  dropped: string[]
}
