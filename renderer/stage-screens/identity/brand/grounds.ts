/** The colors behind a logo: each of its versions needs one on which it can be seen. */
import { hexOf, LIGHT, luminance, NEAR_WHITE } from '../../../../main/core/bridge/brand'
import type { DesignTokens, LogoSet, ShownDirection } from '../../../../main/stages/design/identity/records'

export type VariantId = keyof LogoSet

export const VARIANTS: readonly { id: VariantId; label: string }[] = [
  { id: 'color', label: 'Full color' },
  { id: 'mono', label: 'Mono' },
  { id: 'inverse', label: 'Inverse' },
]

const WHITE = '#FFFFFF'

/** The palette’s own color for surfaces if that is a light one, else white. */
export function surfaceOf({ colors }: Pick<DesignTokens, 'colors'>): string {
  const surface = colors.find(({ role }) => /surface|background/i.test(role))?.hex
  return surface && luminance(surface) > LIGHT ? surface : WHITE
}

/** Whether all of a logo’s colors are so bright that nothing of it could be seen on a light ground. */
export const isAllWhite = (colors: readonly string[]) =>
  colors.length > 0 && colors.every(color => luminance(color) > NEAR_WHITE)

function colorsIn(svg: string): string[] {
  const colors = svg.match(/#[\da-f]{3,6}\b|\bwhite\b|\bblack\b/gi) ?? []
  return colors.flatMap(color => {
    const digits = color.replace(/^white$/i, 'fff').replace(/^black$/i, '000')
    return hexOf(digits) ?? []
  })
}

/** The color behind this version of a direction’s logo. A white logo of the user’s own needs the dark one in full color, too. */
export function stageOf(
  { svg, ink, tokens }: Pick<ShownDirection, 'svg' | 'ink' | 'tokens'>,
  variant: VariantId,
) {
  if (variant === 'inverse') return ink
  if (variant === 'mono') return WHITE
  return isAllWhite(colorsIn(svg.color)) ? ink : surfaceOf(tokens)
}
