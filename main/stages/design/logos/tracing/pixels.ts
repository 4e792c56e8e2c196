// What a picture is made of.

import type { Rgb } from '../../../../core/bridge/brand'

export interface Picture {
  width: number
  height: number
  /** Three bytes for each pixel. */
  pixels: Uint8Array
}

/** A ground is paper where none of its parts is darker. */
export const PAPER = 200

export const distance = (one: Readonly<Rgb>, other: Readonly<Rgb>) =>
  Math.hypot(one[0] - other[0], one[1] - other[1], one[2] - other[2])

/** How far it is on the way from one to the other: from 0 to 1 if it is between them. */
export function along(rgb: Rgb, one: Rgb, other: Rgb): number {
  let sum = 0
  let length = 0
  for (let part = 0; part < 3; part++) {
    const way = other[part]! - one[part]!
    sum += (rgb[part]! - one[part]!) * way
    length += way ** 2
  }
  return sum / (length || 1)
}

/** How far it is from that place on the way. */
export function besideLine(rgb: Rgb, one: Rgb, other: Rgb, share: number): number {
  let sum = 0
  for (let part = 0; part < 3; part++) {
    sum += (one[part]! + share * (other[part]! - one[part]!) - rgb[part]!) ** 2
  }
  return Math.sqrt(sum)
}

/** The place of the color that each pixel is closest to. Half-way to the first, the background, is still the color. */
export function nearestOf({ pixels, width, height }: Picture, colors: readonly (Rgb | null)[]): Uint8Array {
  const choices = colors.flatMap((rgb, label) => (rgb ? { label, rgb } : []))
  choices.push(...choices.splice(0, 1))
  const labels = new Uint8Array(width * height)
  for (let place = 0; place < labels.length; place++) {
    let least = Number.POSITIVE_INFINITY
    for (const { label, rgb } of choices) {
      const red = pixels[place * 3]! - rgb[0]
      const green = pixels[place * 3 + 1]! - rgb[1]
      const blue = pixels[place * 3 + 2]! - rgb[2]
      const off = red * red + green * green + blue * blue
      if (off >= least) continue
      least = off
      labels[place] = label
    }
  }
  return labels
}
