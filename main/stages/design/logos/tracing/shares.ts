// Estimates how much of each pixel a color covers: all of it, or a part, and another color covers the rest.

import type { Rgb } from '../../../../core/bridge/brand'
import { blocksOf, isBetween } from './mixtures'
import { distance, distanceFromLine, nearestOf, type Picture, shareAlong } from './pixels'

/** A color that is more pixels away is hardly a part of the mixture. */
const REACH = 3
/** A pixel that is closer to a color than this, and among others like it, is covered by that color alone. */
const EXACT_COLOR = 8
/** A pixel that is further from a color than this doesn't have that color. */
const OWN_COLOR = 40
/** A color that is closer than this to the way between two others may be a mixture of them. */
const ON_THE_LINE = 48
/** What an explanation of a pixel costs, as a distance of colors: the cheapest one is taken. */
const MIXTURE_COST = 6
const STRANGE_COST = 30
/** A mixture with less of one color is none. */
const LEAST_SHARE = 0.04

/** Facts of each pixel. The last two are 1 or 0. */
interface PixelFacts {
  /** The color that the pixel is closest to. */
  nearest: Uint8Array
  /** It is in a block of that color. */
  inBlock: Uint8Array
  /** It has that color, and is no mixture. */
  hasOwnColor: Uint8Array
}

/** Gives a list for each color, with its share of each pixel from 0 to 1. */
export function sharesOf(picture: Picture, colors: readonly Rgb[]): Float32Array[] {
  const { width, height, pixels } = picture
  const nearest = nearestOf(picture, colors)
  const inBlock = blocksOf(nearest, width, height)
  const hasOwnColor = findOwnColors(picture, nearest, inBlock, colors)
  const costsAt = costsOfColors(picture, { nearest, inBlock, hasOwnColor }, colors)

  const shares = colors.map(() => new Float32Array(nearest.length))
  for (let place = 0; place < nearest.length; place++) {
    const rgb = rgbAt(pixels, place)
    const label = nearest[place]!
    if (inBlock[place] && distance(rgb, colors[label]!) < EXACT_COLOR) {
      shares[label]![place] = 1
      continue
    }
    const { first, second, share } = explainPixel(rgb, colors, costsAt(place))
    shares[first]![place]! += 1 - share
    shares[second]![place]! += share
  }
  return shares
}

const rgbAt = (pixels: Uint8Array, place: number): Rgb => [
  pixels[place * 3]!,
  pixels[place * 3 + 1]!,
  pixels[place * 3 + 2]!,
]

interface Explanation {
  first: number
  second: number
  /** How much of the pixel the second color covers. 0: the first one covers all of it. */
  share: number
}

/** The color or the two colors that explain a pixel best. `costs`: what speaks against each color there. */
function explainPixel(rgb: Rgb, colors: readonly Rgb[], costs: Float32Array): Explanation {
  let leastCost = Number.POSITIVE_INFINITY
  let best = { first: 0, second: 0, share: 0 }
  for (let first = 0; first < colors.length; first++) {
    const costAlone = distance(rgb, colors[first]!) + costs[first]!
    if (costAlone < leastCost) {
      leastCost = costAlone
      best = { first, second: first, share: 0 }
    }

    for (let second = first + 1; second < colors.length; second++) {
      const costOfColors = MIXTURE_COST + costs[first]! + costs[second]!
      if (costOfColors >= leastCost) continue
      const share = shareAlong(rgb, colors[first]!, colors[second]!)
      if (share <= LEAST_SHARE || share >= 1 - LEAST_SHARE) continue
      const cost = costOfColors + distanceFromLine(rgb, colors[first]!, colors[second]!, share)
      if (cost < leastCost) {
        leastCost = cost
        best = { first, second, share }
      }
    }
  }
  return best
}

/**
 * Gives a function that says of a pixel what speaks against each color there: nothing, if pixels close by have it to themselves. Its answer is only
 * good until the next call.
 */
function costsOfColors(
  { width, height }: Picture,
  { nearest, inBlock, hasOwnColor }: PixelFacts,
  colors: readonly Rgb[],
): (place: number) => Float32Array {
  const pairs = colors.flatMap((_, one) =>
    colors.slice(one + 1).map((_, step) => [one, one + 1 + step] as const),
  )
  /** For each color, the pairs of others that it may be a mixture of. */
  const mixtures = colors.map((color, label) =>
    pairs.filter(
      ([one, other]) =>
        one !== label && other !== label && isBetween(color, colors[one]!, colors[other]!, ON_THE_LINE),
    ),
  )

  const isCloseBy = new Uint8Array(colors.length)
  const hasBlockCloseBy = new Uint8Array(colors.length)
  const costs = new Float32Array(colors.length)
  return place => {
    const x = place % width
    const y = Math.floor(place / width)
    isCloseBy.fill(0)
    hasBlockCloseBy.fill(0)
    for (let row = Math.max(0, y - REACH); row <= Math.min(height - 1, y + REACH); row++) {
      for (let column = Math.max(0, x - REACH); column <= Math.min(width - 1, x + REACH); column++) {
        const neighbor = row * width + column
        if (!hasOwnColor[neighbor]) continue
        isCloseBy[nearest[neighbor]!] = 1
        if (inBlock[neighbor]) hasBlockCloseBy[nearest[neighbor]!] = 1
      }
    }

    for (let label = 0; label < colors.length; label++) {
      // Thin letters may have nothing but mixtures. So a color without blocks doesn't count where it can be mixed of two others.
      const isMixture =
        !hasBlockCloseBy[label] && mixtures[label]!.some(([one, other]) => isCloseBy[one] && isCloseBy[other])
      costs[label] = isCloseBy[label] && !isMixture ? 0 : STRANGE_COST
    }
    return costs
  }
}

/** Says of each pixel, with 1 or 0, whether it has its color to itself. On the way from one neighbor's color to another's, it is a mixture. */
function findOwnColors(
  { width, height, pixels }: Picture,
  nearest: Uint8Array,
  inBlock: Uint8Array,
  colors: readonly Rgb[],
): Uint8Array {
  const isOnTheWay = (rgb: Rgb, place: number, step: number) => {
    const before = rgbAt(pixels, place - step)
    const after = rgbAt(pixels, place + step)
    if (distance(before, after) < OWN_COLOR) return false
    const share = shareAlong(rgb, before, after)
    return share > 0.1 && share < 0.9 && distanceFromLine(rgb, before, after, share) < OWN_COLOR
  }
  return nearest.map((label, place) => {
    const rgb = rgbAt(pixels, place)
    const off = distance(rgb, colors[label]!)
    if (off > OWN_COLOR) return 0
    if (off < EXACT_COLOR && inBlock[place]) return 1
    const x = place % width
    const y = Math.floor(place / width)
    const isAtBorder = !x || !y || x === width - 1 || y === height - 1
    const steps = isAtBorder ? [] : [1, width, width + 1, width - 1]
    return steps.some(step => isOnTheWay(rgb, place, step)) ? 0 : 1
  })
}
