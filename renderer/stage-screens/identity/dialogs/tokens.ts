/** Reads and checks a direction’s tokens while they are edited by hand. */
import { hexOf } from '../../../../main/core/bridge/brand'
import type { BrandColor, DesignTokens } from '../../../../main/stages/design/identity/records'

const HEX = /^#[\da-f]{6}$/i
export const isHex = (text: string) => HEX.test(text)

/** "abc" gives "#AABBCC". What is no color keeps its text, in capitals and with a "#" before it. */
export function normalizeHex(typed: string): string {
  const text = typed.trim()
  return hexOf(text) ?? (text.startsWith('#') ? text : `#${text}`).toUpperCase()
}

const isFilledIn = (text: string) => text.trim() !== ''

export const areValidTokens = ({ colors, headingFont, bodyFont }: DesignTokens) =>
  colors.every(({ name, hex }) => isFilledIn(name) && isHex(hex)) && [headingFont, bodyFont].every(isFilledIn)

export const areSameTokens = (one: DesignTokens, other: DesignTokens) =>
  JSON.stringify(one) === JSON.stringify(other)

/** The tokens as they are saved: without spaces around their texts, and with every color as "#AABBCC". */
export const trimmedTokens = (tokens: DesignTokens): DesignTokens => ({
  ...tokens,
  headingFont: tokens.headingFont.trim(),
  bodyFont: tokens.bodyFont.trim(),
  colors: tokens.colors.map(({ name, role, hex }) => ({
    name: name.trim(),
    role: role.trim(),
    hex: normalizeHex(hex),
  })),
})

/** Whole pixels from 0 to `most`. What is no number counts as 0. */
export function pixelsOf(typed: string, most: number): number {
  const pixels = Math.round(Number(typed) || 0)
  return Math.min(most, Math.max(0, pixels))
}

/** The change that gives a color another hex. One that was only called by its hex is then called by the new one. */
export const withNewHex = ({ name, hex }: BrandColor, newHex: string): Partial<BrandColor> =>
  name.toUpperCase() === hex.toUpperCase() ? { hex: newHex, name: newHex } : { hex: newHex }
