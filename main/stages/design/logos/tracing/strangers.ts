// Finds what is drawn in none of the colors that are known: beside a large shape, the letters under it are next to nothing.

import type { Rgb } from '../../../../core/bridge/brand'
import { along, besideLine, distance, nearestOf, type Picture } from './pixels'

const PLAIN = 16
/** As a distance of colors: it is no mixture of them. */
const STRANGE = 48
/** In pixels, how far the edges of a JPEG picture are blurred. There, any color may be. */
const BESIDE = 5
const NONE = 255

/** The places of the pixels that have none of these colors. */
export function strangersAmong(picture: Picture, colors: readonly Rgb[]): number[] {
  const { pixels, width, height } = picture
  const rgbAt = (place: number): Rgb => [pixels[place * 3]!, pixels[place * 3 + 1]!, pixels[place * 3 + 2]!]
  const plain = nearestOf(picture, colors).map((label, place) =>
    distance(rgbAt(place), colors[label]!) < PLAIN ? label : NONE,
  )
  const strangers: number[] = []
  for (let place = 0; place < plain.length; place++) {
    if (plain[place] === NONE && !isMixed(rgbAt(place), colors) && !isAtEdge(place, plain, width, height)) {
      strangers.push(place)
    }
  }
  return strangers
}

const isMixed = (rgb: Rgb, colors: readonly Rgb[]): boolean =>
  colors.some((one, index) =>
    colors.slice(index + 1).some(other => {
      const share = Math.min(1, Math.max(0, along(rgb, one, other)))
      return besideLine(rgb, one, other, share) < STRANGE
    }),
  )

/** Whether two colors are close by. */
function isAtEdge(place: number, plain: Uint8Array, width: number, height: number): boolean {
  const x = place % width
  const y = Math.floor(place / width)
  let first = NONE
  for (let row = Math.max(0, y - BESIDE); row <= Math.min(height - 1, y + BESIDE); row++) {
    for (let column = Math.max(0, x - BESIDE); column <= Math.min(width - 1, x + BESIDE); column++) {
      const label = plain[row * width + column]!
      if (label === NONE || label === first) continue
      if (first !== NONE) return true
      first = label
    }
  }
  return false
}
