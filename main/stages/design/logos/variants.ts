// The same logo in one color, and for dark backgrounds.

import { luminance, NEAR_WHITE } from '../../../core/bridge/brand'
import { paintsOf, recolorSvg } from './colors'
import { readSvg } from './svg/read'
import { elementsOf, type SvgElement, type SvgTree } from './svg/tree'
import { SHAPES } from './svg/vocabulary'

const WHITE = '#FFFFFF'

export const isLight = (hex: string) => luminance(hex) > NEAR_WHITE

export function logoVariants(svg: string, ink: string): { mono: string; inverse: string } {
  const tree = readSvg(svg)
  if (tree && isAllLight(tree)) {
    return { mono: recolorSvg(svg, () => ink), inverse: recolorSvg(svg, () => WHITE) }
  }
  const paint = (light: string, dark: string) => (hex: string) => (isLight(hex) ? light : dark)
  return { mono: recolorSvg(svg, paint(WHITE, ink)), inverse: recolorSvg(svg, paint(ink, WHITE)) }
}

/** A logo that is made for dark backgrounds has no ground of its own from which its light parts stand out. */
export function isAllLight(tree: SvgTree): boolean {
  const paints = paintsOf(tree)
  // A shape that nothing paints is black.
  return paints.length > 0 && paints.every(isLight) && isPainted(tree.root)
}

const isPainted = (element: SvgElement): boolean =>
  ['mask', 'clipPath'].includes(element.name) ||
  ['fill', 'style', 'class'].some(name => name in element.attributes) ||
  (!SHAPES.has(element.name) && elementsOf(element).every(isPainted))
