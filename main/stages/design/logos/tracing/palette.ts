// The colors of a picture: what most of its border looks like, and what a logo on it is drawn in.

import type { Rgb } from '../../../../core/bridge/brand'
import { hexOfRgb } from '../colors'
import { isBetween, mixturesAmong } from './mixtures'
import { distance, type Picture } from './pixels'
import { strangersAmong } from './strangers'

const MAX_COLORS = 8
/** Mixtures among them. */
const MAX_FOUND = 16
const FROM_BACKGROUND = 40
const FROM_EACH_OTHER = 36
const LEAST_SHARE = 0.001
/** A share of the pixels that are left without a color. */
const LEAST_OF_REST = 0.04
const FEWEST = 12
/** In a bad JPEG picture, a color is off by as much near its edges. */
const FROM_LARGE = 64

interface Bucket {
  count: number
  sum: Rgb
}

interface Color {
  rgb: Rgb
  count: number
}

/** Pixels that are alike, the most first. */
function bucketsOf({ pixels }: Picture, places: Iterable<number>): Bucket[] {
  const buckets = new Map<number, Bucket>()
  for (const place of places) {
    const [red, green, blue] = rgbAt(pixels, place)
    const key = ((red >> 4) << 8) | ((green >> 4) << 4) | (blue >> 4)
    const bucket = buckets.get(key)
    if (bucket) {
      bucket.count++
      bucket.sum[0] += red
      bucket.sum[1] += green
      bucket.sum[2] += blue
    } else {
      buckets.set(key, { count: 1, sum: [red, green, blue] })
    }
  }
  return [...buckets.values()].sort((one, other) => other.count - one.count)
}

const rgbAt = (pixels: Uint8Array, place: number): Rgb => [
  pixels[place * 3] ?? 0,
  pixels[place * 3 + 1] ?? 0,
  pixels[place * 3 + 2] ?? 0,
]

const meanOf = ({ count, sum }: Bucket) => sum.map(part => part / count) as Rgb

export function backgroundOf(picture: Picture): Rgb {
  const { width, height } = picture
  const border: number[] = []
  for (let x = 0; x < width; x++) border.push(x, (height - 1) * width + x)
  for (let y = 1; y < height - 1; y++) border.push(y * width, (y + 1) * width - 1)
  const [most] = bucketsOf(picture, border)
  return most ? (meanOf(most).map(Math.round) as Rgb) : [255, 255, 255]
}

/** What a logo stands on. It may reach into a corner itself. */
export function cornersOf({ width, height, pixels }: Picture): Rgb {
  const side = Math.max(1, Math.floor(Math.min(width, height) / 24))
  const corners = [0, height - side].flatMap(top =>
    [0, width - side].map(left => {
      const sum: Rgb = [0, 0, 0]
      for (let y = top; y < top + side; y++) {
        for (let x = left; x < left + side; x++) {
          rgbAt(pixels, y * width + x).forEach((part, at) => {
            sum[at]! += part
          })
        }
      }
      return meanOf({ count: side * side, sum })
    }),
  )
  const apart = corners.map(one => corners.reduce((sum, other) => sum + distance(one, other), 0))
  return corners[apart.indexOf(Math.min(...apart))]!
}

/** The most used first. */
export function colorsOf(picture: Picture, background: Rgb): string[] {
  const { pixels, width, height } = picture
  const drawn: number[] = []
  for (let place = 0; place < width * height; place++) {
    if (distance(rgbAt(pixels, place), background) >= FROM_BACKGROUND) drawn.push(place)
  }

  const most = alikeAmong(picture, drawn, drawn.length * LEAST_SHARE)
  const large = ownColors(picture, background, most)
  if (!large.length) return []
  // Beside a large shape, the letters under it are next to nothing.
  const plain = [background, ...large.map(({ rgb }) => rgb)]
  const rest = strangersAmong(picture, plain)
  const found = rest.length < FEWEST ? [] : alikeAmong(picture, rest, rest.length * LEAST_OF_REST)
  const small = found.filter(({ rgb }) =>
    plain.every(
      ground =>
        distance(rgb, ground) > FROM_LARGE &&
        found.every(other => !isBetween(rgb, ground, other.rgb, FROM_EACH_OTHER)),
    ),
  )
  return [...large, ...small]
    .slice(0, MAX_COLORS)
    .sort((one, other) => other.count - one.count)
    .map(({ rgb }) => hexOfRgb(rgb))
}

function alikeAmong(picture: Picture, places: readonly number[], least: number): Color[] {
  const found: Color[] = []
  for (const bucket of bucketsOf(picture, places)) {
    if (bucket.count < least) break
    const rgb = meanOf(bucket)
    const alike = found.find(color => distance(color.rgb, rgb) < FROM_EACH_OTHER)
    if (alike) alike.count += bucket.count
    else if (found.length < MAX_FOUND) found.push({ rgb, count: bucket.count })
  }
  return found
}

function ownColors(picture: Picture, background: Rgb, found: readonly Color[]): Color[] {
  const mixed = mixturesAmong(picture, [background, ...found.map(({ rgb }) => rgb)])
  const own = found.filter((_, index) => !mixed.has(index + 1))
  if (own.length) return own
  // All of it may be so thin that no pixel has its color to itself.
  return found
    .toSorted((one, other) => distance(other.rgb, background) - distance(one.rgb, background))
    .slice(0, 1)
}
