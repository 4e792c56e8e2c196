// How much of each pixel a color has.

import type { Rgb } from '../../../../core/bridge/brand'
import { blocksOf, isBetween } from './mixtures'
import { along, besideLine, distance, nearestOf, type Picture } from './pixels'

/** In pixels: a color that is nowhere so close is hardly in the mixture. */
const AROUND = 3
const EXACT = 8
const OWN = 40
const ON_THE_LINE = 48
/** What speaks against a mixture, and against colors that aren't around, as a distance of colors. */
const MIXED = 6
const STRANGE = 30
const HARDLY = 0.04

interface Seen {
  nearest: Uint8Array
  inBlock: Uint8Array
  /** Which pixels have their color to themselves. */
  isOwn: Uint8Array
}

/** Each color's share of each pixel: all of it, or another color has the rest. */
export function sharesOf(picture: Picture, colors: readonly Rgb[]): Float32Array[] {
  const { width, height, pixels } = picture
  const nearest = nearestOf(picture, colors)
  const inBlock = blocksOf(nearest, width, height)
  const seen = { nearest, inBlock, isOwn: ownColors(picture, nearest, inBlock, colors) }
  const against = strangersIn(picture, seen, colors)
  const shares = colors.map(() => new Float32Array(nearest.length))
  for (let place = 0; place < nearest.length; place++) {
    const rgb = rgbAt(pixels, place)
    const label = nearest[place]!
    if (inBlock[place] && distance(rgb, colors[label]!) < EXACT) {
      shares[label]![place] = 1
      continue
    }
    const { one, other, share } = mixtureOf(rgb, colors, against(place))
    shares[one]![place]! += 1 - share
    shares[other]![place]! += share
  }
  return shares
}

const rgbAt = (pixels: Uint8Array, place: number): Rgb => [
  pixels[place * 3]!,
  pixels[place * 3 + 1]!,
  pixels[place * 3 + 2]!,
]

/** The color or the two colors that explain a pixel best. */
function mixtureOf(rgb: Rgb, colors: readonly Rgb[], against: Float32Array) {
  let least = Number.POSITIVE_INFINITY
  let best = { one: 0, other: 0, share: 0 }
  for (let one = 0; one < colors.length; one++) {
    const alone = distance(rgb, colors[one]!) + against[one]!
    if (alone < least) [least, best] = [alone, { one, other: one, share: 0 }]
    for (let other = one + 1; other < colors.length; other++) {
      const cost = MIXED + against[one]! + against[other]!
      if (cost >= least) continue
      const share = along(rgb, colors[one]!, colors[other]!)
      if (share <= HARDLY || share >= 1 - HARDLY) continue
      const off = cost + besideLine(rgb, colors[one]!, colors[other]!, share)
      if (off < least) [least, best] = [off, { one, other, share }]
    }
  }
  return best
}

/** Says of a place what speaks against each color there. */
function strangersIn({ width, height }: Picture, { nearest, inBlock, isOwn }: Seen, colors: readonly Rgb[]) {
  const pairs = colors.flatMap((_, one) =>
    colors.slice(one + 1).map((_, step) => [one, one + 1 + step] as const),
  )
  const mixtures = colors.map((color, label) =>
    pairs.filter(
      ([one, other]) =>
        one !== label && other !== label && isBetween(color, colors[one]!, colors[other]!, ON_THE_LINE),
    ),
  )
  const own = new Uint8Array(colors.length)
  const solid = new Uint8Array(colors.length)
  const against = new Float32Array(colors.length)
  return (place: number): Float32Array => {
    const x = place % width
    const y = Math.floor(place / width)
    own.fill(0)
    solid.fill(0)
    for (let row = Math.max(0, y - AROUND); row <= Math.min(height - 1, y + AROUND); row++) {
      for (let column = Math.max(0, x - AROUND); column <= Math.min(width - 1, x + AROUND); column++) {
        const at = row * width + column
        if (!isOwn[at]) continue
        own[nearest[at]!] = 1
        if (inBlock[at]) solid[nearest[at]!] = 1
      }
    }
    // Where both colors of a mixture are, thin letters may have nothing else.
    for (let label = 0; label < colors.length; label++) {
      const isMixture = !solid[label] && mixtures[label]!.some(([one, other]) => own[one] && own[other])
      against[label] = own[label] && !isMixture ? 0 : STRANGE
    }
    return against
  }
}

/** Not those that are on the way from one neighbor to the other. */
function ownColors(
  { width, height, pixels }: Picture,
  nearest: Uint8Array,
  inBlock: Uint8Array,
  colors: readonly Rgb[],
): Uint8Array {
  const isOnTheWay = (rgb: Rgb, place: number, step: number) => {
    const one = rgbAt(pixels, place - step)
    const other = rgbAt(pixels, place + step)
    if (distance(one, other) < OWN) return false
    const share = along(rgb, one, other)
    return share > 0.1 && share < 0.9 && besideLine(rgb, one, other, share) < OWN
  }
  return nearest.map((label, place) => {
    const rgb = rgbAt(pixels, place)
    const off = distance(rgb, colors[label]!)
    if (off > OWN) return 0
    if (off < EXACT && inBlock[place]) return 1
    const x = place % width
    const y = Math.floor(place / width)
    const isAtBorder = !x || !y || x === width - 1 || y === height - 1
    const steps = isAtBorder ? [] : [1, width, width + 1, width - 1]
    return Number(!steps.some(step => isOnTheWay(rgb, place, step)))
  })
}
