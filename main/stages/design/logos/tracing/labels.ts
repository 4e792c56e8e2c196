// Says of each pixel which color it is meant to have. Pictures are never exact: colors are a little off, and between two of them lie
// mixtures that may look like a third.

import { type Rgb, rgbOf } from '../../../../core/bridge/brand'
import { blocksOf } from './mixtures'
import { distance, nearestOf, type Picture } from './pixels'

/** A color that is closer to the background can't be told from it. */
const LIKE_BACKGROUND = 24
/** How many pixels away other colors count as close by. */
const NEAR = 2

export interface Labels {
  width: number
  height: number
  /** A number for each pixel: 0 is the background, 1 the first color. */
  labels: Uint8Array
}

export function labelPixels(picture: Picture, background: Rgb, colors: readonly string[]): Labels {
  const { width, height } = picture
  const rgbs = colors.map(rgbOf).map(rgb => (distance(rgb, background) < LIKE_BACKGROUND ? null : rgb))
  const nearest = nearestOf(picture, [background, ...rgbs])
  return { width, height, labels: withoutMixtures(nearest, width, height, colors.length + 1) }
}

/**
 * A pixel that is in no block of its own color, but close to blocks of two others, is a mixture of them, and gets the color of the larger one.
 * The thin letters of a small logo have no blocks either, but only the background is around them, so they stay.
 */
function withoutMixtures(labels: Uint8Array, width: number, height: number, labelCount: number): Uint8Array {
  const inBlock = blocksOf(labels, width, height)
  const corrected = labels.slice()
  /** For each label, how many pixels close by are in a block of it. */
  const closeBy = new Uint8Array(labelCount)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const place = y * width + x
      if (inBlock[place]) continue
      closeBy.fill(0)
      for (let row = Math.max(0, y - NEAR); row <= Math.min(height - 1, y + NEAR); row++) {
        for (let column = Math.max(0, x - NEAR); column <= Math.min(width - 1, x + NEAR); column++) {
          const neighbor = row * width + column
          if (inBlock[neighbor]) closeBy[labels[neighbor]!]!++
        }
      }
      closeBy[labels[place]!] = 0
      const [most = 0, secondMost = 0] = closeBy.toSorted().reverse()
      const isMixture = secondMost > 0
      if (isMixture) corrected[place] = closeBy.indexOf(most)
    }
  }
  return corrected
}
