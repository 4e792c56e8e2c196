// Makes an SVG from outside safe to keep, to show, and to put into a product's pages: only what is known to be harmless in it is written
// again.

import { readSvg } from './svg/read'
import { everyElement, type SvgElement, TooMuch } from './svg/tree'
import { writeOutNestedUses } from './svg/uses'
import { SHAPES } from './svg/vocabulary'
import { MAX_WEIGHT, weightOf } from './svg/weight'
import { writeSvg } from './svg/write'

/** Null when the text is no drawing, or one that would keep a browser busy for too long. */
export function sanitizeSvg(text: string): string | null {
  const tree = readSvg(text)
  if (!tree) return null
  const { root } = tree
  try {
    writeOutNestedUses(root)
    // Also refuses a weight of NaN, as absurd lengths may give it.
    const isLight = weightOf(tree) <= MAX_WEIGHT
    if (!isLight) return null
  } catch (error) {
    if (error instanceof TooMuch) return null
    throw error
  }
  if (!everyElement(root).some(({ name }) => SHAPES.has(name))) return null
  addViewBox(root)
  return writeSvg(root)
}

/** A drawing that only has a width and a height is cut off where it should be scaled. */
function addViewBox({ attributes }: SvgElement): void {
  if (attributes.viewBox) return
  const width = leadingNumber(attributes.width)
  const height = leadingNumber(attributes.height)
  if (width && height) attributes.viewBox = `0 0 ${width} ${height}`
}

/** The 24 in "24px". */
const leadingNumber = (length = ''): number => Number(/^\s*([\d.]+)/.exec(length)?.[1])
