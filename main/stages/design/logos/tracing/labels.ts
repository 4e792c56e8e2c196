// Says of each pixel which color it is meant to have. Pictures are never exact: colors are a little off, and between two of
// them lie mixtures that may look like a third.

import { type Rgb, rgbOf } from '../../../../core/bridge/brand'
import { blocksOf } from './mixtures'
import { distance, nearestOf, type Picture } from './pixels'

/** A color that is hardly another than the background marks nothing. */
const TOO_CLOSE = 24

export interface Labels {
  width: number
  height: number
  /** 0 is the background, 1 the first color. */
  labels: Uint8Array
}

export function labelPixels(picture: Picture, background: Rgb, colors: readonly string[]): Labels {
  const { width, height } = picture
  const rgbs = colors.map(rgbOf).map(rgb => (distance(rgb, background) < TOO_CLOSE ? null : rgb))
  const nearest = nearestOf(picture, [background, ...rgbs])
  return { width, height, labels: withoutFringes(nearest, width, height, colors.length + 1) }
}

/**
 * A pixel that is in no block of its own color, but close to blocks of two others, is a mixture of them. Not so the thin
 * letters of a small logo: they have no blocks either, but only the background around them.
 */
function withoutFringes(labels: Uint8Array, width: number, height: number, count: number): Uint8Array {
  const inBlock = blocksOf(labels, width, height)
  const mended = labels.slice()
  const near = new Uint8Array(count)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const place = y * width + x
      if (inBlock[place]) continue
      near.fill(0)
      for (let row = Math.max(0, y - 2); row <= Math.min(height - 1, y + 2); row++) {
        for (let column = Math.max(0, x - 2); column <= Math.min(width - 1, x + 2); column++) {
          const other = row * width + column
          if (inBlock[other]) near[labels[other]!]!++
        }
      }
      near[labels[place]!] = 0
      const [most = 0, second = 0] = near.toSorted().reverse()
      if (second) mended[place] = near.indexOf(most)
    }
  }
  return mended
}
