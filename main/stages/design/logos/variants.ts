// The same logo in one color, and for dark backgrounds.

import { luminance, NEAR_WHITE } from '../../../core/bridge/brand'
import { recolorSvg } from './colors'
import { cutOut } from './cut-out'

const WHITE = '#FFFFFF'
const SHAPE = /<(?:[\w-]+:)?(?:path|rect|circle|ellipse|polygon|text)\b[^>]*>/gi
const PAINTED = /\s(?:fill|style|class)\s*=/i
const PAINTED_GROUP = /<(?:[\w-]+:)?(?:svg|g)\b[^>]*\s(?:fill|style|class)\s*=/i

const isLight = (hex: string) => luminance(hex) > NEAR_WHITE

export function logoVariants(logo: string, ink: string): { mono: string; inverse: string } {
  const svg = withoutCovers(logo)
  if (isAllLight(svg)) return { mono: recolorSvg(svg, () => ink), inverse: recolorSvg(svg, () => WHITE) }
  const paint = (light: string, dark: string) => (hex: string) => (isLight(hex) ? light : dark)
  return { mono: recolorSvg(svg, paint(WHITE, ink)), inverse: recolorSvg(svg, paint(ink, WHITE)) }
}

/** As the tracing writes them. */
const TRACED =
  /<path fill="(#[\dA-F]{6})" stroke="\1" stroke-width="0.25" stroke-linejoin="round" d="([^"]*)"\/>/g

/** A traced logo has holes where one color lies on another, and in one color they would be filled. */
function withoutCovers(svg: string): string {
  const paths = Array.from(svg.matchAll(TRACED), ([path, , d = '']) => ({ path, d, whole: d }))
  if (paths.length < 2) return svg
  const kept = new Map(cutOut(paths).map(({ path, d }) => [path, d]))
  return paths.reduce((text, { path, whole }) => {
    const d = kept.get(path)
    return text.replace(path, () => (d ? path.replace(whole, () => d) : ''))
  }, svg)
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
