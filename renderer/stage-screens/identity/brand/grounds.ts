/** What a logo is shown on, so that it can be seen. */
import { hexOf, LIGHT, luminance, NEAR_WHITE } from '../../../../main/core/bridge/brand'
import type { DesignTokens, LogoSet, ShownDirection } from '../../../../main/stages/design/identity/records'

export type VariantId = keyof LogoSet

export const VARIANTS: readonly { id: VariantId; label: string }[] = [
  { id: 'color', label: 'Full color' },
  { id: 'mono', label: 'Mono' },
  { id: 'inverse', label: 'Inverse' },
]

const WHITE = '#FFFFFF'

/** The palette's own light ground, or white. */
export function surfaceOf({ colors }: Pick<DesignTokens, 'colors'>): string {
  const surface = colors.find(({ role }) => /surface|background/i.test(role))?.hex
  return surface && luminance(surface) > LIGHT ? surface : WHITE
}

/** Nothing of it could be seen on a light ground. */
export const isWhite = (colors: readonly string[]) =>
  colors.length > 0 && colors.every(color => luminance(color) > NEAR_WHITE)

const colorsIn = (svg: string) =>
  (svg.match(/#[\da-f]{3,6}\b|\bwhite\b|\bblack\b/gi) ?? []).flatMap(
    color => hexOf(color.replace(/^white$/i, 'fff').replace(/^black$/i, '000')) ?? [],
  )

/** A white logo of the user's own stands on the dark ground in full color, too. */
export function stageOf(
  { svg, ink, tokens }: Pick<ShownDirection, 'svg' | 'ink' | 'tokens'>,
  variant: VariantId,
) {
  if (variant === 'inverse') return ink
  if (variant === 'mono') return WHITE
  return isWhite(colorsIn(svg.color)) ? ink : surfaceOf(tokens)
}
