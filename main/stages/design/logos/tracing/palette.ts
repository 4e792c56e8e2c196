// Finds the colors of a picture: what it stands on, and what the logo on it is drawn in.

import type { Rgb } from '../../../../core/bridge/brand'
import { hexOfRgb } from '../colors'
import { isBetween, mixturesAmong } from './mixtures'
import { distance, type Picture } from './pixels'
import { pixelsInOtherColors } from './strangers'

const MAX_COLORS = 8
/** So many colors are looked at. Some of them turn out to be mixtures. */
const MOST_CANDIDATES = 16
/** Pixels that are closer to the background belong to it. */
const FROM_BACKGROUND = 40
/** Colors that are closer to each other are one. */
const FROM_EACH_OTHER = 36
/** A color with a smaller share of the logo's pixels is noise. */
const LEAST_SHARE = 0.001
/** The same for the pixels that none of the large colors explains. */
const LEAST_SHARE_OF_OTHERS = 0.04
/** Fewer pixels are no color of their own. */
const FEWEST_PIXELS = 12
/** How far a small color must be from the large ones: in a bad JPEG picture, these are off by as much near their edges. */
const FROM_LARGE = 64

/** Pixels that are nearly alike. */
interface Bucket {
  count: number
  sum: Rgb
}

interface Color {
  rgb: Rgb
  count: number
}

/** Sorts the pixels at these places by color, in steps of 16 for each channel. The fullest bucket comes first. */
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

/** The color that most of the picture's border has. */
export function backgroundOf(picture: Picture): Rgb {
  const { width, height } = picture
  const border: number[] = []
  for (let x = 0; x < width; x++) border.push(x, (height - 1) * width + x)
  for (let y = 1; y < height - 1; y++) border.push(y * width, (y + 1) * width - 1)
  const [largest] = bucketsOf(picture, border)
  return largest ? (meanOf(largest).map(Math.round) as Rgb) : [255, 255, 255]
}

/** The color of the corners. The logo may reach into one of them, so the one is taken that is most like the others. */
export function cornerColorOf({ width, height, pixels }: Picture): Rgb {
  const side = Math.max(1, Math.floor(Math.min(width, height) / 24))
  const corners = [0, height - side].flatMap(top =>
    [0, width - side].map(left => {
      const sum: Rgb = [0, 0, 0]
      for (let y = top; y < top + side; y++) {
        for (let x = left; x < left + side; x++) {
          rgbAt(pixels, y * width + x).forEach((value, part) => {
            sum[part]! += value
          })
        }
      }
      return meanOf({ count: side * side, sum })
    }),
  )
  const distancesToOthers = corners.map(one => corners.reduce((sum, other) => sum + distance(one, other), 0))
  return corners[distancesToOthers.indexOf(Math.min(...distancesToOthers))]!
}

/** The hexes of the colors that the logo is drawn in, the most used first. */
export function colorsOf(picture: Picture, background: Rgb): string[] {
  const { pixels, width, height } = picture
  const logoPixels: number[] = []
  for (let place = 0; place < width * height; place++) {
    if (distance(rgbAt(pixels, place), background) >= FROM_BACKGROUND) logoPixels.push(place)
  }
  const candidates = similarColors(picture, logoPixels, logoPixels.length * LEAST_SHARE)
  const largeColors = withoutMixtures(picture, background, candidates)
  if (!largeColors.length) return []

  const smallColors = smallColorsOf(picture, [background, ...largeColors.map(({ rgb }) => rgb)])
  return [...largeColors, ...smallColors]
    .slice(0, MAX_COLORS)
    .sort((one, other) => other.count - one.count)
    .map(({ rgb }) => hexOfRgb(rgb))
}

/** Colors that only letters or other small parts have. Beside a large shape, their pixels are next to nothing. */
function smallColorsOf(picture: Picture, largeColors: readonly Rgb[]): Color[] {
  const otherPixels = pixelsInOtherColors(picture, largeColors)
  if (otherPixels.length < FEWEST_PIXELS) return []
  const candidates = similarColors(picture, otherPixels, otherPixels.length * LEAST_SHARE_OF_OTHERS)
  const isOwnColor = (rgb: Rgb) =>
    largeColors.every(
      large =>
        distance(rgb, large) > FROM_LARGE &&
        candidates.every(other => !isBetween(rgb, large, other.rgb, FROM_EACH_OTHER)),
    )
  return candidates.filter(({ rgb }) => isOwnColor(rgb))
}

/** The colors of the pixels at these places, as far as at least `leastCount` pixels are nearly alike. */
function similarColors(picture: Picture, places: readonly number[], leastCount: number): Color[] {
  const colors: Color[] = []
  for (const bucket of bucketsOf(picture, places)) {
    if (bucket.count < leastCount) break
    const rgb = meanOf(bucket)
    const similar = colors.find(color => distance(color.rgb, rgb) < FROM_EACH_OTHER)
    if (similar) similar.count += bucket.count
    else if (colors.length < MOST_CANDIDATES) colors.push({ rgb, count: bucket.count })
  }
  return colors
}

function withoutMixtures(picture: Picture, background: Rgb, candidates: readonly Color[]): Color[] {
  const mixtures = mixturesAmong(picture, [background, ...candidates.map(({ rgb }) => rgb)])
  // The background comes first among the colors that were looked at, so each candidate's index is one higher there.
  const colors = candidates.filter((_, index) => !mixtures.has(index + 1))
  if (colors.length) return colors
  // The whole logo may be so thin that no pixel has its color to itself. The candidate that stands out most comes closest to it.
  return candidates
    .toSorted((one, other) => distance(other.rgb, background) - distance(one.rgb, background))
    .slice(0, 1)
}
