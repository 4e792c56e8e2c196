/** A direction’s tokens while they are edited. */
import { hexOf } from '../../../../main/core/bridge/brand'
import type { BrandColor, DesignTokens } from '../../../../main/stages/design/identity/records'

const HEX = /^#[\da-f]{6}$/i
export const isHex = (text: string) => HEX.test(text)

/** "abc" is "#AABBCC"; what is no color stays as it is, with a "#" before it. */
export function normalizeHex(typed: string): string {
  const text = typed.trim()
  return hexOf(text) ?? (text.startsWith('#') ? text : `#${text}`).toUpperCase()
}

const isNamed = (text: string) => text.trim() !== ''

export const areValid = ({ colors, headingFont, bodyFont }: DesignTokens) =>
  colors.every(({ name, hex }) => isNamed(name) && isHex(hex)) && [headingFont, bodyFont].every(isNamed)

export const sameTokens = (one: DesignTokens, other: DesignTokens) =>
  JSON.stringify(one) === JSON.stringify(other)

export const cleaned = (tokens: DesignTokens): DesignTokens => ({
  ...tokens,
  headingFont: tokens.headingFont.trim(),
  bodyFont: tokens.bodyFont.trim(),
  colors: tokens.colors.map(({ name, role, hex }) => ({
    name: name.trim(),
    role: role.trim(),
    hex: normalizeHex(hex),
  })),
})

/** Whole pixels; what is no number is none. */
export const pixelsOf = (typed: string, most: number) =>
  Math.min(most, Math.max(0, Math.round(Number(typed) || 0)))

/** A color without a name of its own is called by its hex, also by the next one. */
export const recolored = ({ name, hex }: BrandColor, next: string): Partial<BrandColor> =>
  name.toUpperCase() === hex.toUpperCase() ? { hex: next, name: next } : { hex: next }
