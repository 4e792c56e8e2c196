// Makes a drawing from outside safe to keep, to show, and to put into a product's pages: it is read, and only what is known
// to be harmless is written again.

import { readSvg } from './svg/read'
import { everyElement, type SvgElement, TooMuch } from './svg/tree'
import { writeOutNestedUses } from './svg/uses'
import { SHAPES } from './svg/vocabulary'
import { MAX_WEIGHT, weightOf } from './svg/weight'
import { writeSvg } from './svg/write'

/** Null when the text is no drawing, or one that would hold a browser up. */
export function sanitizeSvg(text: string): string | null {
  const tree = readSvg(text)
  if (!tree) return null
  const { root } = tree
  try {
    writeOutNestedUses(root)
    // Lengths beyond all numbers make none at all.
    const isLight = weightOf(tree) <= MAX_WEIGHT
    if (!isLight) return null
  } catch (error) {
    if (error instanceof TooMuch) return null
    throw error
  }
  if (!everyElement(root).some(({ name }) => SHAPES.has(name))) return null
  Object.assign(root.attributes, viewBoxOf(root))
  return writeSvg(root)
}

/** Without it, a drawing is cut off instead of scaled. */
function viewBoxOf({ attributes: { viewBox, width = '', height = '' } }: SvgElement): Record<string, string> {
  const [wide, high] = [width, height].map(length => Number(/^\s*([\d.]+)/.exec(length)?.[1]))
  return !viewBox && wide && high ? { viewBox: `0 0 ${wide} ${high}` } : {}
}
