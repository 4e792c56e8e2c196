// How long the lines of a drawing are, about: a line of a million dashes takes as long to draw as a million lines.

import type { SvgElement } from './tree'

const SIZES = ['width', 'height', 'r', 'rx', 'ry', 'x1', 'x2', 'y1', 'y2'] as const
/** An outline is at most so many times as long as its width and height, or its radius. */
const AROUND = 7

export function lengthOf({ attributes }: SvgElement): number {
  const sides = SIZES.reduce((sum, name) => sum + Math.abs(Number.parseFloat(attributes[name] ?? '') || 0), 0)
  return sides * AROUND + pathLength(attributes.d ?? `M${attributes.points ?? ''}`)
}

function pathLength(d: string): number {
  let length = 0
  const last = [0, 0]
  for (const [, letter = '', rest = ''] of d.matchAll(/([a-df-z])([^a-df-z]*)/gi)) {
    const isRelative = letter === letter.toLowerCase()
    numbersOf(rest).forEach((number, place) => {
      const axis = /v/i.test(letter) ? 1 : /h/i.test(letter) ? 0 : place % 2
      length += Math.abs(isRelative ? number : number - last[axis]!)
      last[axis] = isRelative ? last[axis]! + number : number
    })
  }
  return length
}

export const numbersOf = (text: string): number[] =>
  (text.match(/[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi) ?? []).map(Number)
