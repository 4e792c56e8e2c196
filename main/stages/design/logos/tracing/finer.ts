// Tells the colors of a small picture apart in steps that are finer than its pixels. A pixel on an edge is a mixture, which says how much of
// the pixel either color covers. So the outlines are laid in such a way that they cover as much of it.

import { type Rgb, rgbOf } from '../../../../core/bridge/brand'
import type { Labels } from './labels'
import type { Picture } from './pixels'
import { sharesOf } from './shares'

/** How often the outlines are drawn, compared with the picture, and moved. */
const ROUNDS = 6
/** So many steps are looked at along all edges. A photograph has nothing but edges, and would take half a minute. */
const MOST_STEPS = 1_300_000
const NEAR = [-1, 0, 1]

interface Finer {
  /** Of the picture, in pixels. */
  width: number
  /** How many steps each pixel has in either direction. */
  times: number
  /** For each color, how strongly each pixel pulls it. The color with the strongest pull covers a step. */
  pulls: readonly Float32Array[]
  /** For each step within a pixel, how much the pulls of the pixel before it, of itself and of the next one count. */
  weights: readonly (readonly number[])[]
}

/** `lead`: by how much more the best color pulls than the second. */
type OnStep = (row: number, column: number, best: number, second: number, lead: number) => void

/** The labels of the picture when it is `times` as wide and as high. Null: that would take too long. */
export function finerLabels(
  picture: Picture,
  ground: Rgb,
  colors: readonly string[],
  times: number,
): Labels | null {
  const { width, height } = picture
  const shares = sharesOf(picture, [ground, ...colors.map(rgbOf)])
  const pixelLabels = strongestLabels(shares)
  const edges = edgesOf(shares, pixelLabels, width, height)
  if (edges.length * times ** 2 > MOST_STEPS) return null

  // Together they are 1. In the middle of a pixel its own pull counts most, and at its edge that of both pixels alike: so the pull
  // changes smoothly from one to the next.
  const weights = Array.from({ length: times }, (_, step) => {
    const fromMiddle = (step + 0.5) / times - 0.5
    return [(0.5 - fromMiddle) ** 2 / 2, 0.75 - fromMiddle ** 2, (0.5 + fromMiddle) ** 2 / 2]
  })
  const finer: Finer = { width, times, weights, pulls: shares.map(values => values.slice()) }
  for (let round = 0; round < ROUNDS; round++) adjustPulls(finer, shares, edges)

  // Away from the edges, all steps of a pixel have its color.
  const finerWidth = width * times
  const labels = new Uint8Array(finerWidth * height * times)
  for (let y = 0; y < height * times; y++) {
    for (let x = 0; x < width; x++) {
      const label = pixelLabels[Math.floor(y / times) * width + x]!
      const start = y * finerWidth + x * times
      labels.fill(label, start, start + times)
    }
  }
  for (const place of edges) {
    const start = Math.floor(place / width) * times * finerWidth + (place % width) * times
    forEachStep(finer, place, (row, column, best) => {
      labels[start + row * finerWidth + column] = best
    })
  }
  return { labels, width: finerWidth, height: height * times }
}

/** Draws the outlines as they are now, and has each color pull more where it covers too little, and less where it covers too much. */
function adjustPulls(finer: Finer, shares: readonly Float32Array[], edges: readonly number[]): void {
  const { pulls, times } = finer
  /** For each color, how much of each pixel in `edges` it covers now. */
  const covered = shares.map(() => new Float32Array(edges.length))
  const stepArea = 1 / times ** 2
  edges.forEach((place, index) => {
    forEachStep(finer, place, (_row, _column, best, second, lead) => {
      // The outline goes through the step where both colors pull alike, and leaves each of them a half.
      const share = Math.min(1, 0.5 + (lead * times) / 4)
      covered[best]![index]! += share * stepArea
      covered[second]![index]! += (1 - share) * stepArea
    })
  })

  covered.forEach((coveredShares, label) => {
    edges.forEach((place, index) => {
      pulls[label]![place]! += shares[label]![place]! - coveredShares[index]!
    })
  })
}

/** Finds out for each step within the pixel which color pulls it most, and which comes second. */
function forEachStep({ width, times, pulls, weights }: Finer, place: number, onStep: OnStep): void {
  const colorsAround = pulls.flatMap((values, label) =>
    isAround(values, place, width) ? [{ values, label }] : [],
  )
  for (let row = 0; row < times; row++) {
    const [above, level, below] = weights[row] as [number, number, number]
    for (let column = 0; column < times; column++) {
      const [left, middle, right] = weights[column] as [number, number, number]
      const inRow = (values: Float32Array, center: number) =>
        left * values[center - 1]! + middle * values[center]! + right * values[center + 1]!

      let best = 0
      let second = 0
      let bestPull = Number.NEGATIVE_INFINITY
      let secondPull = Number.NEGATIVE_INFINITY
      for (const { values, label } of colorsAround) {
        const pull =
          above * inRow(values, place - width) +
          level * inRow(values, place) +
          below * inRow(values, place + width)
        if (pull > bestPull) {
          second = best
          secondPull = bestPull
          best = label
          bestPull = pull
        } else if (pull > secondPull) {
          second = label
          secondPull = pull
        }
      }
      onStep(row, column, best, second, bestPull - secondPull)
    }
  }
}

/** Whether the color pulls the pixel or one beside it. */
const isAround = (values: Float32Array, place: number, width: number): boolean =>
  NEAR.some(row => NEAR.some(column => values[place + row * width + column]! !== 0))

/** For each pixel, the color that has the largest share of it. */
function strongestLabels(shares: readonly Float32Array[]): Uint8Array {
  return new Uint8Array(shares[0]!.length).map((_, place) => {
    let strongest = 0
    for (let label = 1; label < shares.length; label++) {
      if (shares[label]![place]! > shares[strongest]![place]!) strongest = label
    }
    return strongest
  })
}

/** The places of the pixels that aren't all of one color, and of those beside them. */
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
      const sharesOfColor = shares[labels[place]!]!
      if (around.some(step => sharesOfColor[place + step] !== 1)) edges.push(place)
    }
  }
  return edges
}
