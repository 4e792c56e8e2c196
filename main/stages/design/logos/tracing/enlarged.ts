// Makes a picture that was enlarged as small again as it was. It shows no more than before, but its edges are so soft, or so jagged, that
// they look like a part of the logo.

import type { Picture } from './pixels'

/** How much darker or lighter it gets across an edge at least, from 0 to 255. */
const EDGE_CHANGE = 64
/** This share of all edges is taken for straight ones. The others lie aslant, and are wider for that. */
const SHARPEST_SHARE = 0.25
/** Even among these, some lie a little aslant. */
const ASLANT_FACTOR = 1.1
/** Sharper edges need no enlargement to be as they are. */
const LEAST_SOFTNESS = 1.55
/** Nobody enlarges a logo further: softer edges are meant to be soft, and larger squares to be squares. */
const MOST_TIMES = 12
/** Widths of edges are counted in tenths of a pixel. */
const PARTS = 10
/** Any difference in brightness, from 0 to 255. */
const ANY_CHANGE = 0.1
/** In JPEG pictures, a few edges may lie beside the sides of squares. */
const NEARLY_ALL = 0.99
/** So few straight edges may lie on the sides of squares by chance, and a faint drawing between them would be lost. */
const FEW_PLACES = 12

/**
 * The side of the squares that each pixel has become, in pixels. Null: there are no such squares, as when the picture was smoothed. The noise of
 * a JPEG picture lies within the squares, too, so that only its edges count. Without noise, whatever lies within a square is a drawing,
 * however faint.
 */
export const enlargedPixelSize = (picture: Picture, isNoisy: boolean): number | null =>
  squareSizeOf(picture, ANY_CHANGE, 1) ?? (isNoisy ? squareSizeOf(picture, EDGE_CHANGE, NEARLY_ALL) : null)

/** Keeps the pixel in the middle of each square. A mean of all its pixels could be a color that the logo doesn't have. */
export function withoutSquares(picture: Picture, channels: 3 | 4, squareSize: number): Picture {
  const width = Math.ceil(picture.width / squareSize)
  const height = Math.ceil(picture.height / squareSize)
  const pixels = new Uint8Array(width * height * channels)
  const middleOf = (square: number, length: number) =>
    Math.min(square * squareSize + Math.floor(squareSize / 2), length - 1)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const pixel = middleOf(y, picture.height) * picture.width + middleOf(x, picture.width)
      const color = picture.pixels.subarray(pixel * channels, (pixel + 1) * channels)
      pixels.set(color, (y * width + x) * channels)
    }
  }
  return { width, height, pixels }
}

/** The largest squares on whose sides `share` of all changes in brightness lie that are at least as strong as `leastChange`. */
function squareSizeOf({ width, height, pixels }: Picture, leastChange: number, share: number): number | null {
  const brightness = Float32Array.from({ length: width * height }, (_, place) => {
    const byte = place * 3
    return 0.3 * pixels[byte]! + 0.59 * pixels[byte + 1]! + 0.11 * pixels[byte + 2]!
  })

  /** How many changes there are at each distance from the left side, and from the top. */
  const changes = new Uint32Array(Math.max(width, height))
  let count = 0
  const compare = (distance: number, place: number, placeBefore: number) => {
    if (!distance || Math.abs(brightness[place]! - brightness[placeBefore]!) < leastChange) return
    changes[distance]!++
    count++
  }
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const place = y * width + x
      compare(x, place, place - 1)
      compare(y, place, place - width)
    }
  }
  if (changes.filter(Boolean).length <= FEW_PLACES) return null

  for (let size = changes.length - 1; size > 1; size--) {
    let onSides = 0
    for (let distance = size; distance < changes.length; distance += size) onSides += changes[distance]!
    if (onSides >= count * share) return size <= MOST_TIMES ? size : null
  }
  return null
}

/** How many times the picture was enlarged with smoothing, by the width of its edges in pixels. 1: it wasn't. */
export function softnessOf({ width, height, pixels }: Picture): number {
  /** How many edges there are of each width, in tenths of a pixel. */
  const edges = new Uint32Array(MOST_TIMES * 2 * PARTS)
  let count = 0

  /** Looks for edges along a row or a column. `step`: how many bytes the next pixel is away. */
  const walk = (start: number, step: number, length: number) => {
    let totalChange = 0
    let steepest = 0
    for (let pixel = 1; pixel <= length; pixel++) {
      const byte = start + pixel * step
      const isInside = pixel < length
      const change = isInside ? pixels[byte]! - pixels[byte - step]! : 0
      const goesOn = change * totalChange > 0
      if (goesOn) {
        totalChange += change
        steepest = Math.max(steepest, Math.abs(change))
        continue
      }
      // It doesn't get any darker or lighter from here: that was one edge.
      if (Math.abs(totalChange) >= EDGE_CHANGE) {
        const edgeWidth = Math.round((Math.abs(totalChange) / steepest) * PARTS)
        edges[Math.min(edgeWidth, edges.length - 1)]!++
        count++
      }
      totalChange = change
      steepest = Math.abs(change)
    }
  }
  // Red, green and blue have edges of their own.
  for (let channel = 0; channel < 3; channel++) {
    for (let y = 0; y < height; y++) walk(y * width * 3 + channel, 3, width)
    for (let x = 0; x < width; x++) walk(x * 3 + channel, width * 3, height)
  }

  let sharperEdges = 0
  const typicalWidth = edges.findIndex(number => {
    sharperEdges += number
    return sharperEdges > count * SHARPEST_SHARE
  })
  const times = typicalWidth / PARTS / ASLANT_FACTOR
  return times >= LEAST_SOFTNESS && times <= MOST_TIMES ? times : 1
}
