// The colors of a picture: what most of its border looks like, and what a logo on it is drawn in.

import type { Rgb } from '../../../../core/bridge/brand'
import { hexOfRgb } from '../colors'

export interface Picture {
  width: number
  height: number
  /** Three bytes for each pixel. */
  pixels: Uint8Array
}

const LARGE = 1024
const MAX_COLORS = 3
/** Mixtures among them. */
const MAX_FOUND = 8
const FROM_BACKGROUND = 64
const FROM_EACH_OTHER = 56
const LEAST_SHARE = 0.01
const OFF_THE_LINE = 32

interface Bucket {
  count: number
  sum: Rgb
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
    } else buckets.set(key, { count: 1, sum: [red, green, blue] })
  }
  return [...buckets.values()].sort((one, other) => other.count - one.count)
}

const rgbAt = (pixels: Uint8Array, place: number): Rgb => [
  pixels[place * 3] ?? 0,
  pixels[place * 3 + 1] ?? 0,
  pixels[place * 3 + 2] ?? 0,
]

const meanOf = ({ count, sum }: Bucket) => sum.map(part => part / count) as Rgb

export const distance = (one: Readonly<Rgb>, other: Readonly<Rgb>) =>
  Math.hypot(one[0] - other[0], one[1] - other[1], one[2] - other[2])

/** The place of the color that each pixel is closest to. Half-way to the first, the background, is still the color. */
export function nearestOf({ pixels, width, height }: Picture, colors: readonly (Rgb | null)[]): Uint8Array {
  const choices = colors.flatMap((rgb, label) => (rgb ? { label, rgb } : []))
  choices.push(...choices.splice(0, 1))
  const labels = new Uint8Array(width * height)
  for (let place = 0; place < labels.length; place++) {
    let least = Number.POSITIVE_INFINITY
    for (const { label, rgb } of choices) {
      const red = pixels[place * 3]! - rgb[0]
      const green = pixels[place * 3 + 1]! - rgb[1]
      const blue = pixels[place * 3 + 2]! - rgb[2]
      const off = red * red + green * green + blue * blue
      if (off >= least) continue
      least = off
      labels[place] = label
    }
  }
  return labels
}

export function backgroundOf(picture: Picture): Rgb {
  const { width, height } = picture
  const border: number[] = []
  for (let x = 0; x < width; x++) border.push(x, (height - 1) * width + x)
  for (let y = 1; y < height - 1; y++) border.push(y * width, (y + 1) * width - 1)
  const [most] = bucketsOf(picture, border)
  return most ? (meanOf(most).map(Math.round) as Rgb) : [255, 255, 255]
}

/** At most three, the most used first. */
export function colorsOf(picture: Picture): string[] {
  const { pixels, width, height } = picture
  const background = backgroundOf(picture)
  const drawn: number[] = []
  for (let place = 0; place < width * height; place++)
    if (distance(rgbAt(pixels, place), background) >= FROM_BACKGROUND) drawn.push(place)

  const found: { rgb: Rgb; count: number }[] = []
  for (const bucket of bucketsOf(picture, drawn)) {
    if (bucket.count < drawn.length * LEAST_SHARE) break
    const rgb = meanOf(bucket)
    const alike = found.find(color => distance(color.rgb, rgb) < FROM_EACH_OTHER)
    if (alike) alike.count += bucket.count
    else if (found.length < MAX_FOUND) found.push({ rgb, count: bucket.count })
  }
  const mixed = mixturesAmong(picture, [background, ...found.map(({ rgb }) => rgb)])
  return found
    .filter((_, index) => !mixed.has(index + 1))
    .slice(0, MAX_COLORS)
    .sort((one, other) => other.count - one.count)
    .map(({ rgb }) => hexOfRgb(rgb))
}

/**
 * Along the edges of shapes, and all over thin letters, pixels are mixtures. They aren't colors of the logo: most of them lie
 * between the two that they are mixed of. The first of `colors` is the background.
 */
function mixturesAmong(picture: Picture, colors: readonly Rgb[]): Set<number> {
  const { width, height } = picture
  const labels = nearestOf(picture, colors)
  const counts = colors.map(() => 0)
  /** Of each color, how many pixels have both of two others close by. */
  const between = colors.map(() => colors.map(() => colors.map(() => 0)))
  for (let place = 0; place < labels.length; place++) {
    const label = labels[place]!
    if (!label) continue
    counts[label]!++
    const near = new Set<number>()
    const [x, y] = [place % width, Math.floor(place / width)]
    for (let row = Math.max(0, y - 2); row <= Math.min(height - 1, y + 2); row++)
      for (let column = Math.max(0, x - 2); column <= Math.min(width - 1, x + 2); column++)
        near.add(labels[row * width + column]!)
    for (const one of near) for (const other of near) between[label]![one]![other]!++
  }
  const isMixture = (color: number) =>
    colors.some((one, first) =>
      colors.some(
        (other, second) =>
          first < second &&
          isBetween(colors[color]!, one, other) &&
          between[color]![first]![second]! > counts[color]! / 2,
      ),
    )
  return new Set([...colors.keys()].filter(color => color && isMixture(color)))
}

function isBetween(color: Rgb, one: Rgb, other: Rgb): boolean {
  const length = distance(one, other)
  const along =
    [0, 1, 2].reduce((sum, part) => sum + (color[part]! - one[part]!) * (other[part]! - one[part]!), 0) /
    length ** 2
  const nearest = one.map((part, at) => part + along * (other[at]! - part)) as Rgb
  return along > 0.05 && along < 0.95 && distance(color, nearest) < OFF_THE_LINE
}

/** As often as it fits into the size of large pictures, with even steps between the pixels. */
export function enlarged(picture: Picture): Picture {
  const times = Math.floor(LARGE / Math.max(picture.width, picture.height))
  if (times < 2) return picture
  const [width, height] = [picture.width * times, picture.height * times]
  const pixels = new Uint8Array(width * height * 3)
  const stepOf = (at: number, length: number) => {
    const exact = Math.min(length - 1, Math.max(0, (at + 0.5) / times - 0.5))
    const first = Math.floor(exact)
    return { first, second: Math.min(length - 1, first + 1), share: exact - first }
  }
  const columns = Array.from({ length: width }, (_, x) => stepOf(x, picture.width))
  for (let y = 0; y < height; y++) {
    const row = stepOf(y, picture.height)
    const mixed = (x: number, part: number) =>
      picture.pixels[(row.first * picture.width + x) * 3 + part]! * (1 - row.share) +
      picture.pixels[(row.second * picture.width + x) * 3 + part]! * row.share
    columns.forEach(({ first, second, share }, x) => {
      for (let part = 0; part < 3; part++)
        pixels[(y * width + x) * 3 + part] = mixed(first, part) * (1 - share) + mixed(second, part) * share
    })
  }
  return { width, height, pixels }
}
