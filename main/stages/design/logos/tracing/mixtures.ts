// Tells the colors of a logo from those that only its edges have: there, pixels are mixtures of the colors on either side.

import type { Rgb } from '../../../../core/bridge/brand'
import { distance, distanceFromLine, nearestOf, type Picture, shareAlong } from './pixels'

/** How far a mixture may be from the way between its two colors. JPEG pictures keep colors only roughly where they change. */
const OFF_THE_LINE = 70
/** How far from that way a mixture may be where nothing else tells it from a color. */
const ON_THE_LINE = 32
/** A mixture has both of its colors close by at more than this share of its pixels. */
const BESIDE_SHARE = 0.45
/** The share that is enough when one of those two colors is only seen in thin lines. */
const BESIDE_SHARE_THIN = 0.25
/** A thin color that is closer to a large one is only its edge. */
const FRINGE_DISTANCE = 64
/** With a smaller share of its pixels in blocks, a color is only seen in edges and thin lines. */
const THIN_SHARE = 0.15
/** How many pixels away other colors count as close by. */
const NEAR = 2

/**
 * The places of those `colors` that are mixtures, and no colors of the logo. The first one is the background. Mixtures are found along the edges
 * of shapes, and all over thin letters. They lie between the two colors that they are mixed of, or right beside one of them.
 */
export function mixturesAmong(picture: Picture, colors: readonly Rgb[]): Set<number> {
  const { counts, inBlocks, between } = countPixels(picture, colors)
  const isThin = colors.map((_, color) => color > 0 && inBlocks[color]! < counts[color]! * THIN_SHARE)
  const isAllThin = isThin.every((isColorThin, color) => isColorThin || color === 0)

  const isMixtureOf = (color: number, first: number, second: number): boolean => {
    const rgb = colors[color]!
    const one = colors[first]!
    const other = colors[second]!
    // Long stretches of thin lines may have nothing but mixtures, and neither of the colors close by.
    if (isAllThin && isBetween(rgb, one, other, ON_THE_LINE)) return true
    const leastShare = isThin[first] || isThin[second] ? BESIDE_SHARE_THIN : BESIDE_SHARE
    return (
      isBetween(rgb, one, other, OFF_THE_LINE) &&
      between[color]![first]![second]! > counts[color]! * leastShare
    )
  }
  const isMixture = (color: number): boolean => {
    if (!isThin[color]) return false
    return colors.some((one, first) => {
      const isLargeColor = first > 0 && !isThin[first]
      if (isLargeColor && distance(colors[color]!, one) < FRINGE_DISTANCE) return true
      return colors.some((_, second) => second > first && isMixtureOf(color, first, second))
    })
  }
  return new Set([...colors.keys()].filter(color => color > 0 && isMixture(color)))
}

interface PixelCounts {
  /** How many pixels each color has. */
  counts: number[]
  /** How many of them are in a block of that color. */
  inBlocks: number[]
  /** For each color and each two others, how many of its other pixels have both of those close by. */
  between: number[][][]
}

function countPixels(picture: Picture, colors: readonly Rgb[]): PixelCounts {
  const { width, height } = picture
  const labels = nearestOf(picture, colors)
  const isInBlock = blocksOf(labels, width, height)
  const counts = colors.map(() => 0)
  const inBlocks = colors.map(() => 0)
  const between = colors.map(() => colors.map(() => colors.map(() => 0)))
  for (let place = 0; place < labels.length; place++) {
    const label = labels[place]!
    const isBackground = label === 0
    if (isBackground) continue
    counts[label]!++
    if (isInBlock[place]) {
      inBlocks[label]!++
      continue
    }

    const closeBy = new Set<number>()
    const x = place % width
    const y = Math.floor(place / width)
    for (let row = Math.max(0, y - NEAR); row <= Math.min(height - 1, y + NEAR); row++) {
      for (let column = Math.max(0, x - NEAR); column <= Math.min(width - 1, x + NEAR); column++) {
        closeBy.add(labels[row * width + column]!)
      }
    }
    for (const one of closeBy) {
      for (const other of closeBy) between[label]![one]![other]!++
    }
  }
  return { counts, inBlocks, between }
}

/** Whether a color is a mixture of two others, and at most `mostOff` from the way between them. */
export function isBetween(color: Rgb, one: Rgb, other: Rgb, mostOff: number): boolean {
  const share = shareAlong(color, one, other)
  return share > 0.05 && share < 0.95 && distanceFromLine(color, one, other, share) < mostOff
}

/** Says of each pixel, with 1 or 0, whether it is in a square of nine pixels that are all alike. */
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
