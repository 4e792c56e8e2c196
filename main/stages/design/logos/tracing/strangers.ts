// Finds the pixels that have none of the colors that are known already. Beside a large shape, the letters under it are next to nothing, and
// their color would be overlooked.

import type { Rgb } from '../../../../core/bridge/brand'
import { distance, distanceFromLine, nearestOf, type Picture, shareAlong } from './pixels'

/** Pixels closer to a color than this have that color. */
const SAME_COLOR = 16
/** Pixels closer to the way between two colors than this are a mixture of them. */
const MIXTURE = 48
/** How many pixels the edges of a JPEG picture are blurred. There may be any color in them. */
const EDGE_REACH = 5
const NO_LABEL = 255

/** The places of the pixels that have none of these colors, and lie at no edge between them. */
export function pixelsInOtherColors(picture: Picture, colors: readonly Rgb[]): number[] {
  const { pixels, width, height } = picture
  const rgbAt = (place: number): Rgb => [pixels[place * 3]!, pixels[place * 3 + 1]!, pixels[place * 3 + 2]!]
  const labels = nearestOf(picture, colors).map((label, place) =>
    distance(rgbAt(place), colors[label]!) < SAME_COLOR ? label : NO_LABEL,
  )
  const places: number[] = []
  for (let place = 0; place < labels.length; place++) {
    if (labels[place] !== NO_LABEL || isMixed(rgbAt(place), colors)) continue
    if (!isAtEdge(place, labels, width, height)) places.push(place)
  }
  return places
}

const isMixed = (rgb: Rgb, colors: readonly Rgb[]): boolean =>
  colors.some((one, index) =>
    colors.slice(index + 1).some(other => {
      const share = Math.min(1, Math.max(0, shareAlong(rgb, one, other)))
      return distanceFromLine(rgb, one, other, share) < MIXTURE
    }),
  )

/** Whether two of the colors are close by. */
function isAtEdge(place: number, labels: Uint8Array, width: number, height: number): boolean {
  const x = place % width
  const y = Math.floor(place / width)
  let firstLabel = NO_LABEL
  for (let row = Math.max(0, y - EDGE_REACH); row <= Math.min(height - 1, y + EDGE_REACH); row++) {
    for (let column = Math.max(0, x - EDGE_REACH); column <= Math.min(width - 1, x + EDGE_REACH); column++) {
      const label = labels[row * width + column]!
      if (label === NO_LABEL || label === firstLabel) continue
      if (firstLabel !== NO_LABEL) return true
      firstLabel = label
    }
  }
  return false
}
