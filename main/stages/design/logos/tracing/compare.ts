// Says whether a traced logo still looks like the picture that it was traced from. Edges may lie a little beside their places, so small
// squares are compared, not pixels.
//
// Differences of colors are counted from 0 to 255, in the channel that differs most.

import type { Rgb } from '../../../../core/bridge/brand'
import type { LogoPicture } from './decode'
import { distanceFromLine, type Picture, shareAlong } from './pixels'

/** How many squares the picture's longer side has. */
const SQUARES_ALONG_SIDE = 64
/** In pixels. */
const SMALLEST_SQUARE = 4
/** A square whose mean color is further off shows something else. */
const MOST_SQUARE_OFF = 44
/** The squares that show more than an even ground, and are further off than this, have moved edges. */
const MOVED_EDGE = 20
const MOST_MOVED_SHARE = 0.14
/** What is further off is another shade of the color. */
const OTHER_SHADE = 8
const MOST_SHADED_SHARE = 0.005
/** How much the colors within an even ground may differ. */
const EVEN_GROUND = 48
/** So few squares or pixels are passed over in any picture. */
const FEW = 12

/** Small pictures are also looked at in windows of so many pixels: of their letters, only scraps may be left. */
const WINDOW = 8
/**
 * How much of a window may be off, by the picture's longer side in pixels: the larger the picture, the less it shows. `margin`: so many pixels
 * around the window count for what is drawn there. Of a letter right beside it, the window has only the soft edge.
 */
const WINDOW_LIMITS = [
  { below: 112, mostOff: 0.37, margin: 0 },
  { below: 288, mostOff: 0.6, margin: 0 },
  { below: 550, mostOff: 0.75, margin: 1 },
] as const
const TINY_PICTURE = WINDOW_LIMITS[0].below
const EACH_COLOR: readonly Rgb[] = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
]
const BRIGHTNESS: Rgb = [0.3, 0.59, 0.11]
/** A window with less in it counts as if it had so much, for each of its pixels. */
const HARDLY_DRAWN = 20

/** How many of the pixels in the midst of a color may have been another shade. */
const MOST_FADED_SHARE = 0.15
/** With more faded pixels on the ground than this, for each one in the logo, it is a JPEG picture: a gradient fades only within. */
const FADED_GROUND_SHARE = 0.2

interface Square {
  /** The least and the most of each channel in the traced picture. */
  least: Rgb
  most: Rgb
  /** How far the square's mean color is off. */
  off: number
}

/** Both pictures must have the same size. */
export function looksLike({ traced, original }: { traced: Picture; original: LogoPicture }): boolean {
  const longer = Math.max(traced.width, traced.height)
  const side = Math.max(SMALLEST_SQUARE, Math.round(longer / SQUARES_ALONG_SIDE))
  const columns = Math.floor(traced.width / side)
  const rows = Math.floor(traced.height / side)
  const squares = Array.from({ length: columns * rows }, (_, index) => {
    const left = (index % columns) * side
    const top = Math.floor(index / columns) * side
    return compareSquare(traced, original, { left, top, side })
  })
  if (squares.some(({ off }) => off > MOST_SQUARE_OFF)) return false
  if (hasScraps(traced, original) || isFaded(traced, original)) return false

  const drawn = squares.filter(square => square.off > OTHER_SHADE / 2 || !isEven([square]))
  const moved = drawn.filter(({ off }) => off > MOVED_EDGE)
  if (moved.length > drawn.length * MOST_MOVED_SHARE) return false

  // Away from all edges, another shade is a gradient or a shadow that was lost.
  const around = (index: number) =>
    [-1, 0, 1]
      .flatMap(row => [-1, 0, 1].map(column => squares[index + row * columns + column]))
      .filter(square => square !== undefined)
  const shaded = squares.filter(({ off }, index) => off > OTHER_SHADE && isEven(around(index)))
  return shaded.length <= Math.max(FEW, squares.length * MOST_SHADED_SHARE)
}

/** Whether some window of a small picture has lost too much of what was drawn there. */
function hasScraps(traced: Picture, original: Picture): boolean {
  const longer = Math.max(original.width, original.height)
  const limits = WINDOW_LIMITS.find(({ below }) => longer < below)
  if (!limits) return false

  const { mostOff, margin } = limits
  // JPEG pictures keep colors only roughly. In the smallest, that makes edges ragged.
  const weights = longer < TINY_PICTURE ? EACH_COLOR : [BRIGHTNESS]
  for (let top = margin; top + WINDOW + margin <= original.height; top += 2) {
    for (let left = margin; left + WINDOW + margin <= original.width; left += 2) {
      if (shareOff(traced, original, { left, top, margin }, weights) > mostOff) return true
    }
  }
  return false
}

/** How far the window's pixels are off, as a share of how far the original ones are from being even. */
function shareOff(
  traced: Picture,
  original: Picture,
  { left, top, margin }: { left: number; top: number; margin: number },
  weights: readonly Rgb[],
): number {
  const side = WINDOW + 2 * margin
  let off = 0
  let drawn = 0
  for (const [red, green, blue] of weights) {
    const valueAt = ({ pixels, width }: Picture, x: number, y: number) => {
      const byte = ((top + y) * width + left + x) * 3
      return red * pixels[byte]! + green * pixels[byte + 1]! + blue * pixels[byte + 2]!
    }

    let mean = 0
    for (let y = -margin; y < WINDOW + margin; y++) {
      for (let x = -margin; x < WINDOW + margin; x++) mean += valueAt(original, x, y) / side ** 2
    }

    for (let y = -margin; y < WINDOW + margin; y++) {
      for (let x = -margin; x < WINDOW + margin; x++) {
        const originalValue = valueAt(original, x, y)
        drawn += Math.abs(originalValue - mean) * (WINDOW / side) ** 2
        const isInWindow = Math.min(x, y) >= 0 && Math.max(x, y) < WINDOW
        if (isInWindow) off += Math.abs(valueAt(traced, x, y) - originalValue)
      }
    }
  }
  return off / Math.max(drawn, HARDLY_DRAWN * WINDOW ** 2 * weights.length)
}

/**
 * Whether the traced logo has bands of plain colors in place of a gradient. This looks at single pixels, so it also finds them in letters and
 * rings, which are too thin for the squares.
 */
function isFaded(traced: Picture, original: LogoPicture): boolean {
  const { pixels, width, height } = traced
  const { ground } = original
  const around = [-1, 0, 1].flatMap(row => [-1, 0, 1].map(column => (row * width + column) * 3))
  let inside = 0
  let faded = 0
  let fadedGround = 0
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      const byte = (y * width + x) * 3
      const off = meanOffWithin(traced, original, byte, around)
      if (!off) continue
      const isGround = ground.every((value, part) => Math.abs(pixels[byte + part]! - value) < OTHER_SHADE)
      if (!isGround) inside++
      const isOtherShade = Math.max(...off.map(Math.abs)) > OTHER_SHADE
      if (!isOtherShade) continue
      if (isGround) {
        fadedGround++
      } else {
        const color: Rgb = [pixels[byte]!, pixels[byte + 1]!, pixels[byte + 2]!]
        if (!isMixedWithGround(ground, color, off)) faded++
      }
    }
  }
  return faded > Math.max(FEW, inside * MOST_FADED_SHARE) && fadedGround < faded * FADED_GROUND_SHARE
}

/** How far the original is off around a pixel in the midst of a color. Null: the pixel is at the color's edge. */
function meanOffWithin(
  { pixels }: Picture,
  { pixels: originalPixels }: Picture,
  byte: number,
  around: readonly number[],
): Rgb | null {
  const off: Rgb = [0, 0, 0]
  for (let part = 0; part < 3; part++) {
    for (const step of around) {
      const value = pixels[byte + part + step]!
      if (Math.abs(value - pixels[byte + part]!) > 2) return null
      off[part]! += (originalPixels[byte + part + step]! - value) / around.length
    }
  }
  return off
}

/** Whether the original color lies on the way to that of the ground, as in thin lines. A gradient goes any way. */
function isMixedWithGround(ground: Rgb, color: Rgb, off: Rgb): boolean {
  const originalColor = color.map((value, part) => value + off[part]!) as Rgb
  const share = shareAlong(originalColor, color, ground)
  return share > 0 && distanceFromLine(originalColor, color, ground, share) < OTHER_SHADE / 2
}

function compareSquare(
  traced: Picture,
  original: Picture,
  { left, top, side }: { left: number; top: number; side: number },
): Square {
  const least: Rgb = [255, 255, 255]
  const most: Rgb = [0, 0, 0]
  const sumOff: Rgb = [0, 0, 0]
  for (let y = top; y < top + side; y++) {
    for (let x = left; x < left + side; x++) {
      for (let part = 0; part < 3; part++) {
        const byte = (y * traced.width + x) * 3 + part
        const value = traced.pixels[byte]!
        if (value < least[part]!) least[part] = value
        if (value > most[part]!) most[part] = value
        sumOff[part]! += original.pixels[byte]! - value
      }
    }
  }
  return { least, most, off: Math.max(...sumOff.map(Math.abs)) / side ** 2 }
}

/** Whether the squares together show nothing but an even ground. */
const isEven = (squares: readonly Square[]): boolean =>
  [0, 1, 2].every(part => {
    const most = Math.max(...squares.map(square => square.most[part]!))
    const least = Math.min(...squares.map(square => square.least[part]!))
    return most - least <= EVEN_GROUND
  })
