// The colors, fonts and measures of a direction, as agents propose them and people edit them.

import { BRAND_LIMITS, hasRole, hexOf, withRoles } from '../../../core/bridge/brand'
import { isObject, oneLine } from '../../common/text'
import { familyOf, weightOf } from './brand-kit'
import type { BrandColor, BrandKit, DesignTokens } from './records'

const SPACING = 8
const MOST_PX = 32

/** The tokens of a proposed direction, or of the user's edit. Null: there are no colors to speak of. */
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
    spacing: pixelsOf(value.spacing, SPACING) || SPACING,
    radius: pixelsOf(value.radius, 6),
  }
}

const colorsOf = (value: unknown): BrandColor[] =>
  (Array.isArray(value) ? value.filter(isObject) : [])
    .flatMap(({ name, role, hex: written }) => {
      const hex = hexOf(written)
      if (!hex) return []
      const [named, meant] = [name, role].map(text => oneLine(text, BRAND_LIMITS.colorName))
      return [{ name: named || hex, role: meant ?? '', hex }]
    })
    .slice(0, BRAND_LIMITS.colors)

const fontOf = (value: unknown): string =>
  familyOf(oneLine(value, BRAND_LIMITS.family).replace(/["';{}<>]/g, '')) ?? 'Inter'

function pixelsOf(value: unknown, otherwise: number): number {
  const pixels = Math.round(Number(typeof value === 'string' ? value.replace(/px\s*$/i, '') : value))
  return pixels >= 0 && pixels <= MOST_PX ? pixels : otherwise
}

export const fontsOf = (kit: BrandKit | null): string[] =>
  [kit?.headingFont, kit?.bodyFont].flatMap(font => font?.family ?? [])

/** What the user's brand has already stays as it is, whatever was proposed. */
export function lockTokens(tokens: DesignTokens, kit: BrandKit | null): DesignTokens {
  if (!kit) return tokens
  const given = withRoles(kit.colors).map(color => ({ ...color, name: color.name || color.hex }))
  const added = tokens.colors.filter(
    ({ hex, role }) => !given.some(color => color.hex === hex) && !(role && hasRole(given, role)),
  )
  return {
    ...tokens,
    colors: given.length ? [...given, ...added].slice(0, BRAND_LIMITS.colors) : tokens.colors,
    ...(kit.headingFont && { headingFont: kit.headingFont.family, headingWeight: kit.headingFont.weight }),
    ...(kit.bodyFont && { bodyFont: kit.bodyFont.family, bodyWeight: kit.bodyFont.weight }),
  }
}
