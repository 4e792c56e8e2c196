// Tells the colors of a small picture apart in steps finer than its pixels. Along an edge, each pixel says how much of it
// either color has; the outlines are laid so that they give it as much.

import { type Rgb, rgbOf } from '../../../../core/bridge/brand'
import type { Labels } from './labels'
import type { Picture } from './pixels'
import { sharesOf } from './shares'

/** How often the outlines are drawn, compared and moved. */
const ROUNDS = 6
/** In steps, at the edges of its colors. A photograph has nothing but edges, and would take half a minute. */
const MOST_STEPS = 1_300_000
const NEAR = [-1, 0, 1]

interface Finer {
  width: number
  times: number
  /** How much of a pixel each color pulls to itself. */
  pull: readonly Float32Array[]
  /** For each step within a pixel, what the pixel before it, it and the next one count. */
  weights: readonly (readonly number[])[]
}

type Draw = (row: number, column: number, best: number, second: number, lead: number) => void

/** The labels of the picture when it is `times` as wide and as high. Null when that takes too long. */
export function finerLabels(
  picture: Picture,
  ground: Rgb,
  colors: readonly string[],
  times: number,
): Labels | null {
  const { width, height } = picture
  const meant = sharesOf(picture, [ground, ...colors.map(rgbOf)])
  const coarse = mostOf(meant)
  const edges = edgesOf(meant, coarse, width, height)
  if (edges.length * times ** 2 > MOST_STEPS) return null
  const weights = Array.from({ length: times }, (_, step) => {
    const off = (step + 0.5) / times - 0.5
    return [(0.5 - off) ** 2 / 2, 0.75 - off ** 2, (0.5 + off) ** 2 / 2]
  })
  const finer: Finer = { width, times, weights, pull: meant.map(shares => shares.slice()) }
  for (let round = 0; round < ROUNDS; round++) adjust(finer, meant, edges)

  const wide = width * times
  const labels = new Uint8Array(wide * height * times)
  for (let y = 0; y < height * times; y++) {
    for (let x = 0; x < width; x++) {
      labels.fill(
        coarse[Math.floor(y / times) * width + x]!,
        y * wide + x * times,
        y * wide + (x + 1) * times,
      )
    }
  }
  for (const place of edges) {
    const from = Math.floor(place / width) * times * wide + (place % width) * times
    drawPixel(finer, place, (row, column, best) => {
      labels[from + row * wide + column] = best
    })
  }
  return { labels, width: wide, height: height * times }
}

function adjust(finer: Finer, meant: readonly Float32Array[], edges: readonly number[]): void {
  const { pull, times } = finer
  const drawn = meant.map(() => new Float32Array(edges.length))
  const part = 1 / times ** 2
  edges.forEach((place, index) => {
    drawPixel(finer, place, (_row, _column, best, second, lead) => {
      const share = Math.min(1, 0.5 + (lead * times) / 4)
      drawn[best]![index]! += share * part
      drawn[second]![index]! += (1 - share) * part
    })
  })
  drawn.forEach((shares, label) => {
    edges.forEach((place, index) => {
      pull[label]![place]! += meant[label]![place]! - shares[index]!
    })
  })
}

/** Hands over which color pulls most at each step within the pixel, and by how much more than the second. */
function drawPixel({ width, times, pull, weights }: Finer, place: number, draw: Draw): void {
  const here = pull.flatMap((shares, label) => (isAround(shares, place, width) ? [{ shares, label }] : []))
  for (let row = 0; row < times; row++) {
    const [above, level, below] = weights[row] as [number, number, number]
    for (let column = 0; column < times; column++) {
      const [before, at, after] = weights[column] as [number, number, number]
      const across = (shares: Float32Array, middle: number) =>
        before * shares[middle - 1]! + at * shares[middle]! + after * shares[middle + 1]!
      let best = 0
      let second = 0
      let most = Number.NEGATIVE_INFINITY
      let next = Number.NEGATIVE_INFINITY
      for (const { shares, label } of here) {
        const sum =
          above * across(shares, place - width) +
          level * across(shares, place) +
          below * across(shares, place + width)
        if (sum > most) [best, second, most, next] = [label, best, sum, most]
        else if (sum > next) [second, next] = [label, sum]
      }
      draw(row, column, best, second, most - next)
    }
  }
}

const isAround = (shares: Float32Array, place: number, width: number) =>
  NEAR.some(row => NEAR.some(column => shares[place + row * width + column]! !== 0))

function mostOf(shares: readonly Float32Array[]): Uint8Array {
  return new Uint8Array(shares[0]!.length).map((_, place) => {
    let most = 0
    for (let label = 1; label < shares.length; label++) {
      if (shares[label]![place]! > shares[most]![place]!) most = label
    }
    return most
  })
}

/** The pixels that aren't all of one color, and those beside them. */
function edgesOf(
  shares: readonly Float32Array[],
  labels: Uint8Array,
  width: number,
  height: number,
): number[] {
  const around = NEAR.flatMap(row => NEAR.map(column => row * width + column))
  const edges: number[] = []
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      const place = y * width + x
      const own = shares[labels[place]!]!
      if (around.some(step => own[place + step] !== 1)) edges.push(place)
    }
  }
  return edges
}
