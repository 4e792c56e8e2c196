// The same logo in one color, and for dark backgrounds.

import { luminance, NEAR_WHITE } from '../../../core/bridge/brand'
import { recolorSvg } from './colors'

const WHITE = '#FFFFFF'

export function logoVariants(svg: string, ink: string): { mono: string; inverse: string } {
  const paint = (light: string, dark: string) => (hex: string) => (luminance(hex) > NEAR_WHITE ? light : dark)
  return { mono: recolorSvg(svg, paint(WHITE, ink)), inverse: recolorSvg(svg, paint(ink, WHITE)) }
}
