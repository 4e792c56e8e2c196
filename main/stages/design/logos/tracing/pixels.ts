// The pixels of a picture, and how far colors are from each other. A distance of colors is that of their three channels in space: black and
// white are 442 apart.

import type { Rgb } from '../../../../core/bridge/brand'

export interface Picture {
  width: number
  height: number
  /** Three bytes for each pixel, or four with its transparency, row by row. */
  pixels: Uint8Array
}

/** The ground of a picture counts as paper when none of its channels is darker. */
export const PAPER = 200

export const distance = (one: Readonly<Rgb>, other: Readonly<Rgb>) =>
  Math.hypot(one[0] - other[0], one[1] - other[1], one[2] - other[2])

/** How far a color is on the way from one color to another: 0 at the first, 1 at the second, and beyond that outside of them. */
export function shareAlong(rgb: Rgb, from: Rgb, to: Rgb): number {
  let sum = 0
  let squaredLength = 0
  for (let part = 0; part < 3; part++) {
    const way = to[part]! - from[part]!
    sum += (rgb[part]! - from[part]!) * way
    squaredLength += way ** 2
  }
  return sum / (squaredLength || 1)
}

/** How far a color is from the one that lies at `share` of the way between two others. */
export function distanceFromLine(rgb: Rgb, from: Rgb, to: Rgb, share: number): number {
  let sum = 0
  for (let part = 0; part < 3; part++) {
    sum += (from[part]! + share * (to[part]! - from[part]!) - rgb[part]!) ** 2
  }
  return Math.sqrt(sum)
}

/**
 * For each pixel, the place of the color that it is closest to. The first color is the background: a pixel that is half-way between that and
 * another one counts for the other. Null colors are passed over. The picture must have three bytes for each pixel.
 */
export function nearestOf({ pixels, width, height }: Picture, colors: readonly (Rgb | null)[]): Uint8Array {
  const choices = colors.flatMap((rgb, label) => (rgb ? { label, rgb } : []))
  // The first of two that are as close is taken, so the background comes last.
  choices.push(...choices.splice(0, 1))
  const labels = new Uint8Array(width * height)
  for (let place = 0; place < labels.length; place++) {
    let least = Number.POSITIVE_INFINITY
    for (const { label, rgb } of choices) {
      const red = pixels[place * 3]! - rgb[0]
      const green = pixels[place * 3 + 1]! - rgb[1]
      const blue = pixels[place * 3 + 2]! - rgb[2]
      const squaredDistance = red * red + green * green + blue * blue
      if (squaredDistance >= least) continue
      least = squaredDistance
      labels[place] = label
    }
  }
  return labels
}
