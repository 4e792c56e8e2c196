// Estimates how long the lines of a drawing are. It counts for dashed ones: a line of a million dashes takes a browser as long as a
// million lines.

import type { SvgElement } from './tree'

const SIZE_ATTRIBUTES = ['width', 'height', 'r', 'rx', 'ry', 'x1', 'x2', 'y1', 'y2'] as const
/** A circle's outline is 6.3 times as long as its radius, and no other shape has a longer one for its size. */
const LENGTH_PER_SIZE = 7

export function lengthOf({ attributes }: SvgElement): number {
  const sizes = SIZE_ATTRIBUTES.map(name => Math.abs(Number.parseFloat(attributes[name] ?? '') || 0))
  const size = sizes.reduce((sum, length) => sum + length, 0)
  return size * LENGTH_PER_SIZE + pathLength(attributes.d ?? `M${attributes.points ?? ''}`)
}

/** Adds up how far the numbers of path data lead in either direction, control points included. */
function pathLength(d: string): number {
  let length = 0
  const position = [0, 0]
  for (const [, letter = '', numbers = ''] of d.matchAll(/([a-df-z])([^a-df-z]*)/gi)) {
    const isRelative = letter === letter.toLowerCase()
    numbersOf(numbers).forEach((number, index) => {
      const axis = axisOf(letter, index)
      length += Math.abs(isRelative ? number : number - position[axis]!)
      position[axis] = isRelative ? position[axis]! + number : number
    })
  }
  return length
}

/** 0 for x, 1 for y. Only horizontal and vertical lines have numbers for one axis alone. */
function axisOf(letter: string, index: number): number {
  if (/h/i.test(letter)) return 0
  if (/v/i.test(letter)) return 1
  return index % 2
}

export const numbersOf = (text: string): number[] =>
  (text.match(/[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi) ?? []).map(Number)
