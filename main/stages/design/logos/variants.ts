// Makes two versions of a logo: one in a single dark color, and one for dark backgrounds.

import { luminance, NEAR_WHITE } from '../../../core/bridge/brand'
import { paintsOf, recolorSvg } from './colors'
import { readSvg } from './svg/read'
import { elementsOf, type SvgElement, type SvgTree } from './svg/tree'
import { SHAPES } from './svg/vocabulary'

const WHITE = '#FFFFFF'

export const isLight = (hex: string) => luminance(hex) > NEAR_WHITE

/** `ink`: the dark color, as a hex. */
export function logoVariants(svg: string, ink: string): { mono: string; inverse: string } {
  const tree = readSvg(svg)
  if (tree && isAllLight(tree)) {
    return { mono: recolorSvg(svg, () => ink), inverse: recolorSvg(svg, () => WHITE) }
  }
  // The light parts of a drawing lie on dark ones, and have to stand out from them in both versions.
  return {
    mono: recolorSvg(svg, hex => (isLight(hex) ? WHITE : ink)),
    inverse: recolorSvg(svg, hex => (isLight(hex) ? ink : WHITE)),
  }
}

/** Whether the logo is made for dark backgrounds: then it has nothing dark in it from which its light parts would stand out. */
export function isAllLight(tree: SvgTree): boolean {
  const paints = paintsOf(tree)
  // `isPainted`, since a shape that nothing paints is black.
  return paints.length > 0 && paints.every(isLight) && isPainted(tree.root)
}

/** Whether everything that is drawn in the element has a paint. */
const isPainted = (element: SvgElement): boolean =>
  ['mask', 'clipPath'].includes(element.name) ||
  ['fill', 'style', 'class'].some(name => name in element.attributes) ||
  (!SHAPES.has(element.name) && elementsOf(element).every(isPainted))
