// A small picture that was enlarged shows no more than before, but its edges are so soft that they look like colors of the logo.
// So it is made as small again as it was.

import type { Picture } from './pixels'

/** How much darker or lighter it gets across an edge, of 255. */
const EDGE = 64
/** How many of all edges are as sharp. The others lie aslant. */
const SHARPEST = 0.25
/** Aslant as they are, these are a little wider than those that aren't. */
const ASLANT = 1.1
const LEAST = 1.55
/** Softer edges are meant to be soft. */
const MOST = 12
const PARTS = 10
/** How much brighter or darker the next pixel is, of 255. */
const ANY = 0.1
/** The noise of a JPEG picture lies within the squares, too, but is fainter than its edges. */
const NEARLY_ALL = 0.99
/** A few straight edges lie between squares by chance, and a faint drawing between them would be lost. */
const FEW_PLACES = 12

/**
 * How large the squares are that each pixel has become. Null where there are none, as after smoothing. Without noise, what
 * lies within them is a drawing, however faint.
 */
export const squaresOf = (picture: Picture, isNoisy: boolean): number | null =>
  squareOf(picture, ANY, 1) ?? (isNoisy ? squareOf(picture, EDGE, NEARLY_ALL) : null)

/** One pixel of each square, which has its color: a mixture with others would be a new one. */
export function withoutSquares(picture: Picture, channels: 3 | 4, side: number): Picture {
  const width = Math.ceil(picture.width / side)
  const height = Math.ceil(picture.height / side)
  const pixels = new Uint8Array(width * height * channels)
  const middle = (place: number, length: number) => Math.min(place * side + (side >> 1), length - 1)
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += channels) {
      const from = (middle(y, picture.height) * picture.width + middle(x, picture.width)) * channels
      pixels.set(picture.pixels.subarray(from, from + channels), at)
    }
  }
  return { width, height, pixels }
}

/** The largest squares between which `share` of all changes in brightness lie that are as strong as `least`. */
function squareOf({ width, height, pixels }: Picture, least: number, share: number): number | null {
  const brightness = Float32Array.from({ length: width * height }, (_, place) => {
    const at = place * 3
    return 0.3 * pixels[at]! + 0.59 * pixels[at + 1]! + 0.11 * pixels[at + 2]!
  })
  /** By their place along either side. */
  const changes = new Uint32Array(Math.max(width, height))
  let count = 0
  const compare = (along: number, place: number, before: number) => {
    if (!along || Math.abs(brightness[place]! - brightness[before]!) < least) return
    changes[along]!++
    count++
  }
  for (let y = 0, place = 0; y < height; y++) {
    for (let x = 0; x < width; x++, place++) {
      compare(x, place, place - 1)
      compare(y, place, place - width)
    }
  }
  if (changes.filter(Boolean).length <= FEW_PLACES) return null
  for (let side = changes.length - 1; side > 1; side--) {
    let between = 0
    for (let along = side; along < changes.length; along += side) between += changes[along]!
    if (between >= count * share) return side <= MOST ? side : null
  }
  return null
}

/** How wide its edges are, in pixels. 1: it wasn't enlarged. */
export function softnessOf({ width, height, pixels }: Picture): number {
  /** By their width in tenths of a pixel. */
  const edges = new Uint32Array(MOST * 2 * PARTS)
  let count = 0
  const walk = (from: number, step: number, length: number) => {
    let sum = 0
    let steepest = 0
    for (let at = from + step, left = length - 1; left >= 0; at += step, left--) {
      const change = left ? pixels[at]! - pixels[at - step]! : 0
      if (change * sum > 0) {
        sum += change
        steepest = Math.max(steepest, Math.abs(change))
        continue
      }
      if (Math.abs(sum) >= EDGE) {
        const wide = Math.round((Math.abs(sum) / steepest) * PARTS)
        edges[Math.min(wide, edges.length - 1)]!++
        count++
      }
      sum = change
      steepest = Math.abs(change)
    }
  }
  for (let part = 0; part < 3; part++) {
    for (let y = 0; y < height; y++) walk(y * width * 3 + part, 3, width)
    for (let x = 0; x < width; x++) walk(x * 3 + part, width * 3, height)
  }
  let sharper = 0
  const wide = edges.findIndex(number => {
    sharper += number
    return sharper > count * SHARPEST
  })
  const times = wide / PARTS / ASLANT
  return times >= LEAST && times <= MOST ? times : 1
}
