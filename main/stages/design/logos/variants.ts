// The same logo in one color, and for dark backgrounds.

import { luminance, NEAR_WHITE } from '../../../core/bridge/brand'
import { recolorSvg } from './colors'

const WHITE = '#FFFFFF'
const SHAPE = /<(?:[\w-]+:)?(?:path|rect|circle|ellipse|polygon|text)\b[^>]*>/gi
const PAINTED = /\s(?:fill|style|class)\s*=/i
const PAINTED_GROUP = /<(?:[\w-]+:)?(?:svg|g)\b[^>]*\s(?:fill|style|class)\s*=/i

const isLight = (hex: string) => luminance(hex) > NEAR_WHITE

export function logoVariants(svg: string, ink: string): { mono: string; inverse: string } {
  if (isAllLight(svg)) return { mono: recolorSvg(svg, () => ink), inverse: recolorSvg(svg, () => WHITE) }
  const paint = (light: string, dark: string) => (hex: string) => (isLight(hex) ? light : dark)
  return { mono: recolorSvg(svg, paint(WHITE, ink)), inverse: recolorSvg(svg, paint(ink, WHITE)) }
}

/** A logo that is made for dark backgrounds has no ground of its own from which its light parts stand out. */
function isAllLight(svg: string): boolean {
  const paints: string[] = []
  recolorSvg(svg.replace(/<svg\b/i, '<svg fill="none" color="none"'), hex => {
    paints.push(hex)
    return hex
  })
  // A shape that nothing paints is black.
  const isPainted = PAINTED_GROUP.test(svg) || (svg.match(SHAPE) ?? []).every(shape => PAINTED.test(shape))
  return paints.length > 0 && paints.every(isLight) && isPainted
}
