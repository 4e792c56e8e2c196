// Makes a drawing from outside safe to keep, to show, and to put into a product's pages: it is read, and only what is known
// to be harmless is written again.

import { readSvg, SVG, XLINK } from './svg/read'
import { everyElement, type SvgElement, TooMuch } from './svg/tree'
import { writeOutNestedUses } from './svg/uses'
import { SHAPES } from './svg/vocabulary'
import { MAX_WEIGHT, weightOf } from './svg/weight'

export const escapeXml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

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
  const all = everyElement(root)
  if (!all.some(({ name }) => SHAPES.has(name))) return null
  const usesXlink = all.some(({ attributes }) => 'xlink:href' in attributes)
  root.attributes = {
    xmlns: SVG,
    ...(usesXlink && { 'xmlns:xlink': XLINK }),
    ...root.attributes,
    ...viewBoxOf(root),
  }
  return `${written(root)}\n`
}

/** Without it, a drawing is cut off instead of scaled. */
function viewBoxOf({ attributes: { viewBox, width = '', height = '' } }: SvgElement): Record<string, string> {
  const [wide, high] = [width, height].map(length => Number(/^\s*([\d.]+)/.exec(length)?.[1]))
  return !viewBox && wide && high ? { viewBox: `0 0 ${wide} ${high}` } : {}
}

/** Apostrophes too: whoever looks for paints in the text finds none in what people wrote. */
const escaped = (text: string) => escapeXml(text).replaceAll("'", '&#39;')

function written({ name, attributes, children }: SvgElement): string {
  const inner = children.map(child => (typeof child === 'string' ? escaped(child) : written(child))).join('')
  const tag = [name, ...Object.entries(attributes).map(([key, value]) => `${key}="${escaped(value)}"`)].join(
    ' ',
  )
  return inner ? `<${tag}>${inner}</${name}>` : `<${tag}/>`
}
