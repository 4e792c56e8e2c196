// Says whether a traced picture still looks like the one that it was made of. Edges may lie a little beside their places, so
// small squares are compared, not pixels.

import type { Rgb } from '../../../../core/bridge/brand'
import type { Picture } from './pixels'

/** Of the longer side. */
const SQUARES = 64
const SMALLEST = 4
/** How far a square may be off, of 255. */
const LOST = 60
/** A square and those around it, in small pictures: of their letters only scraps may be left. */
const LOST_AROUND = 22.5
const MOVED = 20
const SHADE = 8
const EVEN = 48
/** Of the squares that show more than an even ground. */
const MOST_MOVED = 0.14
const MOST_SHADED = 0.005
const FEW = 12

interface Square {
  /** Of the picture that was made. */
  least: Rgb
  most: Rgb
  /** Of its mean color. */
  off: number
}

/** Both have the same size. */
export function looksLike(made: Picture, meant: Picture): boolean {
  const side = Math.max(SMALLEST, Math.round(Math.max(made.width, made.height) / SQUARES))
  const [columns, rows] = [Math.floor(made.width / side), Math.floor(made.height / side)]
  const squares = Array.from({ length: columns * rows }, (_, at) =>
    squareAt(made, meant, (at % columns) * side, Math.floor(at / columns) * side, side),
  )
  if (squares.some(({ off }) => off > LOST)) return false
  const around = (at: number) =>
    [-1, 0, 1]
      .flatMap(row => [-1, 0, 1].map(column => squares[at + row * columns + column]))
      .filter(square => square !== undefined)
  const isScrap = (at: number) => around(at).reduce((sum, { off }) => sum + off, 0) > 9 * LOST_AROUND
  if (side === SMALLEST && squares.some((_, at) => isScrap(at))) return false

  const drawn = squares.filter(square => square.off > SHADE / 2 || !isEven([square]))
  if (drawn.filter(({ off }) => off > MOVED).length > drawn.length * MOST_MOVED) return false

  // A gradient or a shadow, away from all edges.
  const shaded = squares.filter(({ off }, at) => off > SHADE && isEven(around(at)))
  return shaded.length <= Math.max(FEW, squares.length * MOST_SHADED)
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
