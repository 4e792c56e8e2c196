// Tells the colors of a logo from those that only its edges have.

import type { Rgb } from '../../../../core/bridge/brand'
import { along, besideLine, distance, nearestOf, type Picture } from './pixels'

/** JPEG pictures keep colors only roughly where they change. */
const OFF_THE_LINE = 70
const ON_THE_LINE = 32
/** The share of its pixels that have both others close by. */
const BESIDE = 0.45
const BESIDE_THIN = 0.25
const FRINGE = 64
/** With a smaller share in blocks, a color is only seen in edges and thin lines. */
const THIN = 0.15

/**
 * Along the edges of shapes, and all over thin letters, pixels are mixtures. They aren't colors of the logo: many of them lie
 * between the two that they are mixed of, or right beside one. The first of `colors` is the background.
 */
export function mixturesAmong(picture: Picture, colors: readonly Rgb[]): Set<number> {
  const { width, height } = picture
  const labels = nearestOf(picture, colors)
  const inBlock = blocksOf(labels, width, height)
  const counts = colors.map(() => 0)
  const solid = colors.map(() => 0)
  /** For each color, how many pixels have both of two others close by. */
  const between = colors.map(() => colors.map(() => colors.map(() => 0)))
  for (let place = 0; place < labels.length; place++) {
    const label = labels[place]!
    if (!label) continue
    counts[label]!++
    if (inBlock[place]) {
      solid[label]!++
      continue
    }
    const near = new Set<number>()
    const x = place % width
    const y = Math.floor(place / width)
    for (let row = Math.max(0, y - 2); row <= Math.min(height - 1, y + 2); row++) {
      for (let column = Math.max(0, x - 2); column <= Math.min(width - 1, x + 2); column++) {
        near.add(labels[row * width + column]!)
      }
    }
    for (const one of near) {
      for (const other of near) between[label]![one]![other]!++
    }
  }
  const isThin = colors.map((_, color) => color > 0 && solid[color]! < counts[color]! * THIN)
  const isAllThin = isThin.every((thin, color) => thin || !color)
  const isMixture = (color: number): boolean => {
    if (!isThin[color]) return false
    const rgb = colors[color]!
    return colors.some((one, first) => {
      if (first && !isThin[first] && distance(rgb, one) < FRINGE) return true
      return colors.some((other, second) => {
        if (first >= second) return false
        // Long stretches of thin lines may have nothing but mixtures.
        if (isAllThin && isBetween(rgb, one, other, ON_THE_LINE)) return true
        const share = isThin[first] || isThin[second] ? BESIDE_THIN : BESIDE
        return (
          isBetween(rgb, one, other, OFF_THE_LINE) &&
          between[color]![first]![second]! > counts[color]! * share
        )
      })
    })
  }
  return new Set([...colors.keys()].filter(color => color && isMixture(color)))
}

export function isBetween(color: Rgb, one: Rgb, other: Rgb, most: number): boolean {
  const share = along(color, one, other)
  return share > 0.05 && share < 0.95 && besideLine(color, one, other, share) < most
}

/** Which pixels are in a square of nine that are all alike. */
export function blocksOf(labels: Uint8Array, width: number, height: number): Uint8Array {
  const around = [-1, 0, 1].flatMap(row => [-1, 0, 1].map(column => row * width + column))
  const inBlock = new Uint8Array(labels.length)
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      const middle = y * width + x
      if (around.every(step => labels[middle + step] === labels[middle])) {
        for (const step of around) inBlock[middle + step] = 1
      }
    }
  }
  return inBlock
}
