/** Which lines of a terminal that keeps only the newest are still those from before, so that only new ones are drawn. */
import { useState } from 'react'

type Lines<Line extends object> = readonly Line[]

const alike = <Line extends object>(one: Line, other: Line | undefined) =>
  other !== undefined && (Object.keys(one) as (keyof Line)[]).every(name => one[name] === other[name])

/** How many of the lines from before have gone at the start. The newest of them may have grown since. */
export function goneFrom<Line extends object>(before: Lines<Line>, now: Lines<Line>): number {
  const known = before.slice(0, -1)
  const gone = known.findIndex((_, start) => known.slice(start).every((line, at) => alike(line, now[at])))
  return gone === -1 ? known.length : gone
}

/** The number of the first line. A line has the same number for as long as it is there. */
export function useFirstNumber<Line extends object>(lines: Lines<Line>): number {
  const [shown, setShown] = useState({ lines, first: 0 })
  if (shown.lines === lines) return shown.first
  const first = shown.first + goneFrom(shown.lines, lines)
  setShown({ lines, first })
  return first
}
