/**
 * Numbers the lines of a log of which only the newest are kept. A line keeps its number when older ones go, so that it needn't be
 * drawn again.
 */
import { useState } from 'react'

type Lines<Line extends object> = readonly Line[]

const isAlike = <Line extends object>(one: Line, other: Line | undefined) =>
  other !== undefined && (Object.keys(one) as (keyof Line)[]).every(name => one[name] === other[name])

/** How many of the earlier lines are gone from the start of the log. */
export function countGone<Line extends object>(earlier: Lines<Line>, current: Lines<Line>): number {
  // The last line may have grown since, so it tells nothing.
  const finished = earlier.slice(0, -1)
  const startsCurrent = (start: number) =>
    finished.slice(start).every((line, index) => isAlike(line, current[index]))
  const goneCount = finished.findIndex((_, start) => startsCurrent(start))
  return goneCount === -1 ? finished.length : goneCount
}

/** The number of the first line that is still there. */
export function useFirstNumber<Line extends object>(lines: Lines<Line>): number {
  const [counted, setCounted] = useState({ lines, first: 0 })
  if (counted.lines === lines) return counted.first
  const first = counted.first + countGone(counted.lines, lines)
  setCounted({ lines, first })
  return first
}
