/** The lines of a terminal that keeps only the newest: their colours, and which of them are still those from before. */
import { useState } from 'react'
import type { TrackerLine } from '../../../../main/stages/build/phases/records'
import type { TermTone } from '../../../ui/kit'

const KIND_TONE: Record<TrackerLine['kind'], TermTone> = {
  tool: 'text',
  add: 'success',
  ok: 'success',
  err: 'error',
  text: 'text',
  info: 'text',
}

export function toneOf({ kind, text }: TrackerLine): TermTone {
  const mark = kind === 'info' || kind === 'text' ? text.trimStart()[0] : undefined
  return mark === '✓' ? 'success' : mark === '✗' ? 'error' : KIND_TONE[kind]
}

type Lines = readonly TrackerLine[]

/** How many of the lines from before have gone at the start. The newest of them may have grown since. */
export function goneFrom(before: Lines, now: Lines): number {
  const known = before.slice(0, -1)
  const gone = known.findIndex((_, start) =>
    known.slice(start).every(({ kind, text }, at) => now[at]?.text === text && now[at].kind === kind),
  )
  return gone === -1 ? known.length : gone
}

/** The number of the first line. A line has the same number for as long as it is there. */
export function useFirstNumber(lines: Lines): number {
  const [shown, setShown] = useState({ lines, first: 0 })
  if (shown.lines === lines) return shown.first
  const first = shown.first + goneFrom(shown.lines, lines)
  setShown({ lines, first })
  return first
}
