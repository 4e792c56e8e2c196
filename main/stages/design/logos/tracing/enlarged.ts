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

/** 1: it wasn't. */
export const timesEnlarged = (picture: Picture): number => {
  const side = squareOf(picture)
  return side > 1 && side <= MOST ? side : softnessOf(picture)
}

/** How large the squares are that each pixel has become, where nothing was smoothed. */
function squareOf({ width, height, pixels }: Picture): number {
  let side = 0
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 3
      const changes = (before: number) =>
        pixels[at] !== pixels[before] ||
        pixels[at + 1] !== pixels[before + 1] ||
        pixels[at + 2] !== pixels[before + 2]
      if (x % (side || width) && changes(at - 3)) side = commonDivisor(side, x)
      if (y % (side || height) && changes(at - width * 3)) side = commonDivisor(side, y)
      if (side === 1) return 1
    }
  return side
}

const commonDivisor = (one: number, other: number): number =>
  other ? commonDivisor(other, one % other) : one

/** How wide its edges are, in pixels. */
function softnessOf({ width, height, pixels }: Picture): number {
  /** By their width in tenths of a pixel. */
  const edges = new Uint32Array(MOST * 2 * PARTS)
  let count = 0
  const walk = (from: number, step: number, length: number) => {
    let [sum, steepest] = [0, 0]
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
