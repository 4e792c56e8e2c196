// Says whether a traced picture still looks like the one that it was made of. Edges may lie a little beside their places, so
// small squares are compared, not pixels.

import type { Rgb } from '../../../../core/bridge/brand'
import type { LogoPicture } from './decode'
import { along, besideLine, type Picture } from './pixels'

/** Along the picture's longer side. */
const SQUARES = 64
const SMALLEST = 4
/** How far a square may be off, of 255. */
const LOST = 44
/** In pixels: so much of a small picture is looked at closely, as of its letters only scraps may be left. */
const CLOSE = 8
/**
 * By the longer side, in pixels: how much of such a place may be off. It shows the less, the larger the picture is. And how far
 * beyond it counts what is drawn: of a letter right beside it, only the soft edge is in there.
 */
const MOST_OFF = [
  [112, 0.37, 0],
  [288, 0.6, 0],
  [550, 0.75, 1],
] as const
const [[TINY]] = MOST_OFF
const EACH_COLOR: readonly Rgb[] = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
]
const BRIGHTNESS: Rgb = [0.3, 0.59, 0.11]
const HARDLY_DRAWN = 20
const MOVED = 20
const SHADE = 8
const EVEN = 48
/** Shares of the squares that show more than an even ground. */
const MOST_MOVED = 0.14
const MOST_SHADED = 0.005
const FEW = 12
/** How many of the pixels in the midst of a color may have been another shade. */
const MOST_FADED = 0.15
/** JPEG pictures are off to either side of an edge, gradients only within. */
const FADED_AROUND = 0.2

interface Square {
  /** The colors in the picture that was made. */
  least: Rgb
  most: Rgb
  /** How far the square's mean color is off. */
  off: number
}

/** Both have the same size. */
export function looksLike({ made, meant }: { made: Picture; meant: LogoPicture }): boolean {
  const side = Math.max(SMALLEST, Math.round(Math.max(made.width, made.height) / SQUARES))
  const columns = Math.floor(made.width / side)
  const rows = Math.floor(made.height / side)
  const squares = Array.from({ length: columns * rows }, (_, at) =>
    squareAt(made, meant, (at % columns) * side, Math.floor(at / columns) * side, side),
  )
  if (squares.some(({ off }) => off > LOST)) return false
  const around = (at: number) =>
    [-1, 0, 1]
      .flatMap(row => [-1, 0, 1].map(column => squares[at + row * columns + column]))
      .filter(square => square !== undefined)
  if (hasScraps(made, meant) || isFaded(made, meant)) return false

  const drawn = squares.filter(square => square.off > SHADE / 2 || !isEven([square]))
  if (drawn.filter(({ off }) => off > MOVED).length > drawn.length * MOST_MOVED) return false

  // A gradient or a shadow, away from all edges.
  const shaded = squares.filter(({ off }, at) => off > SHADE && isEven(around(at)))
  return shaded.length <= Math.max(FEW, squares.length * MOST_SHADED)
}

function hasScraps(made: Picture, meant: Picture): boolean {
  const longer = Math.max(meant.width, meant.height)
  const limits = MOST_OFF.find(([size]) => longer < size)
  if (!limits) return false
  const [, most, beyond] = limits
  // JPEG pictures keep colors only roughly. In the smallest, that makes edges ragged.
  const weights = longer < TINY ? EACH_COLOR : [BRIGHTNESS]
  for (let top = beyond; top + CLOSE + beyond <= meant.height; top += 2) {
    for (let left = beyond; left + CLOSE + beyond <= meant.width; left += 2) {
      if (offAt(made, meant, left, top, beyond, weights) > most) return true
    }
  }
  return false
}

/** How far its pixels are off, as a share of how far they are from being even. */
function offAt(
  made: Picture,
  meant: Picture,
  left: number,
  top: number,
  beyond: number,
  weights: readonly Rgb[],
): number {
  const side = CLOSE + 2 * beyond
  let off = 0
  let drawn = 0
  for (const [red, green, blue] of weights) {
    const value = ({ pixels, width }: Picture, x: number, y: number) => {
      const at = ((top + y) * width + left + x) * 3
      return red * pixels[at]! + green * pixels[at + 1]! + blue * pixels[at + 2]!
    }
    let mean = 0
    for (let y = -beyond; y < CLOSE + beyond; y++) {
      for (let x = -beyond; x < CLOSE + beyond; x++) mean += value(meant, x, y) / side ** 2
    }
    for (let y = -beyond; y < CLOSE + beyond; y++) {
      for (let x = -beyond; x < CLOSE + beyond; x++) {
        const meantHere = value(meant, x, y)
        drawn += Math.abs(meantHere - mean) * (CLOSE / side) ** 2
        if (Math.min(x, y) >= 0 && Math.max(x, y) < CLOSE) off += Math.abs(value(made, x, y) - meantHere)
      }
    }
  }
  return off / Math.max(drawn, HARDLY_DRAWN * CLOSE ** 2 * weights.length)
}

/** Bands in place of a gradient, in letters and rings as well. */
function isFaded({ pixels, width, height }: Picture, { pixels: meant, ground }: LogoPicture): boolean {
  const around = [-1, 0, 1].flatMap(row => [-1, 0, 1].map(column => (row * width + column) * 3))
  let inside = 0
  let faded = 0
  let fadedAround = 0
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      const at = (y * width + x) * 3
      const off: Rgb = [0, 0, 0]
      let isInside = true
      for (let part = 0; part < 3 && isInside; part++) {
        for (const step of around) {
          const value = pixels[at + part + step]!
          if (Math.abs(value - pixels[at + part]!) > 2) isInside = false
          off[part]! += (meant[at + part + step]! - value) / around.length
        }
      }
      if (!isInside) continue
      const isGround = ground.every((value, part) => Math.abs(pixels[at + part]! - value) < SHADE)
      if (!isGround) inside++
      if (Math.max(...off.map(Math.abs)) <= SHADE) continue
      if (isGround) fadedAround++
      else if (!isTowards(ground, [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!], off)) faded++
    }
  }
  return faded > Math.max(FEW, inside * MOST_FADED) && fadedAround < faded * FADED_AROUND
}

/** Thin lines have a little of the ground in each pixel. A gradient goes either way. */
function isTowards(ground: Rgb, color: Rgb, off: Rgb): boolean {
  const seen = color.map((value, part) => value + off[part]!) as Rgb
  const share = along(seen, color, ground)
  return share > 0 && besideLine(seen, color, ground, share) < SHADE / 2
}

function squareAt(made: Picture, meant: Picture, left: number, top: number, side: number): Square {
  const least: Rgb = [255, 255, 255]
  const most: Rgb = [0, 0, 0]
  const sum: Rgb = [0, 0, 0]
  for (let y = top; y < top + side; y++) {
    for (let x = left; x < left + side; x++) {
      for (let part = 0; part < 3; part++) {
        const at = (y * made.width + x) * 3 + part
        const value = made.pixels[at]!
        if (value < least[part]!) least[part] = value
        if (value > most[part]!) most[part] = value
        sum[part]! += meant.pixels[at]! - value
      }
    }
  }
  return { least, most, off: Math.max(...sum.map(Math.abs)) / side ** 2 }
}

const isEven = (squares: readonly Square[]) =>
  [0, 1, 2].every(
    part =>
      Math.max(...squares.map(({ most }) => most[part]!)) -
        Math.min(...squares.map(({ least }) => least[part]!)) <=
      EVEN,
  )
