// Checks the design tokens of a direction (its colors, fonts and measures), whether an agent has proposed them or the user has edited
// them.

import { BRAND_LIMITS, hasRole, hexOf, withRoles } from '../../../core/bridge/brand'
import { isObject, oneLine } from '../../common/text'
import { familyOf, weightOf } from './brand-kit'
import type { BrandColor, BrandKit, DesignTokens } from './records'

const USUAL_SPACING = 8
const USUAL_RADIUS = 6
const MOST_PIXELS = 32

/** Agents write `typography.heading.font` where people's edits have `headingFont`. Null: it has fewer than two colors. */
export function cleanTokens(value: unknown): DesignTokens | null {
  if (!isObject(value)) return null
  const colors = colorsOf(value.colors)
  if (colors.length < 2) return null
  const typography = isObject(value.typography) ? value.typography : {}
  const heading = isObject(typography.heading) ? typography.heading : {}
  const body = isObject(typography.body) ? typography.body : {}
  return {
    colors,
    headingFont: fontOf(value.headingFont ?? heading.font),
    headingWeight: weightOf(value.headingWeight ?? heading.weight, 700),
    bodyFont: fontOf(value.bodyFont ?? body.font),
    bodyWeight: weightOf(value.bodyWeight ?? body.weight, 400),
    spacing: pixelsOf(value.spacing, USUAL_SPACING) || USUAL_SPACING,
    radius: pixelsOf(value.radius, USUAL_RADIUS),
  }
}

const colorsOf = (value: unknown): BrandColor[] =>
  (Array.isArray(value) ? value.filter(isObject) : [])
    .flatMap(color => {
      const hex = hexOf(color.hex)
      if (!hex) return []
      const name = oneLine(color.name, BRAND_LIMITS.colorName) || hex
      return [{ name, role: oneLine(color.role, BRAND_LIMITS.colorName), hex }]
    })
    .slice(0, BRAND_LIMITS.colors)

const fontOf = (value: unknown): string =>
  familyOf(oneLine(value, BRAND_LIMITS.family).replace(/["';{}<>]/g, '')) ?? 'Inter'

function pixelsOf(value: unknown, otherwise: number): number {
  const number = typeof value === 'string' ? value.replace(/px\s*$/i, '') : value
  const pixels = Math.round(Number(number))
  return pixels >= 0 && pixels <= MOST_PIXELS ? pixels : otherwise
}

export const fontsOf = (kit: BrandKit | null): string[] =>
  [kit?.headingFont, kit?.bodyFont].flatMap(font => font?.family ?? [])

/** Puts the colors and fonts of the user's own brand in place of those that the agent has proposed. */
export function lockTokens(tokens: DesignTokens, kit: BrandKit | null): DesignTokens {
  if (!kit) return tokens
  const brandColors = withRoles(kit.colors).map(color => ({ ...color, name: color.name || color.hex }))
  const addedColors = tokens.colors.filter(
    ({ hex, role }) => !brandColors.some(color => color.hex === hex) && !(role && hasRole(brandColors, role)),
  )
  return {
    ...tokens,
    colors: brandColors.length
      ? [...brandColors, ...addedColors].slice(0, BRAND_LIMITS.colors)
      : tokens.colors,
    ...(kit.headingFont && { headingFont: kit.headingFont.family, headingWeight: kit.headingFont.weight }),
    ...(kit.bodyFont && { bodyFont: kit.bodyFont.family, bodyWeight: kit.bodyFont.weight }),
  }
}
