// Writes the logos of a direction as SVG: in the colors of the palette, in one dark color, and in white for dark backgrounds.

import { DARK, luminance } from '../../../core/bridge/brand'
import { escapeXml, logoVariants, separateLayers, type TracedMark } from '../logos'
import type { ProposedDirection } from './document'
import type { DesignTokens, LogoDirection, LogoSet, MarkLayer } from './records'

/**
 * The direction as the log keeps it, with its traced mark. The layers name their colors by their places in the palette, so that the mark
 * follows when the user edits that.
 */
export function recordOf(
  { id, name, summary, rationale, tokens }: ProposedDirection,
  { size, layers }: Pick<TracedMark, 'size' | 'layers'>,
  imageBy: LogoDirection['imageBy'],
  imageModel: string | null,
): LogoDirection {
  const placeOf = (hex: string) => {
    const place = tokens.colors.findIndex(color => color.hex === hex)
    return place < 0 ? hex : place
  }
  const mark = { size, layers: layers.map(({ hex, d }) => ({ color: placeOf(hex), d })) }
  return { id, name, summary, rationale, tokens, mark, imageBy, imageModel }
}

/** The dark color in which a logo is drawn when it has only one: the palette's darkest, unless that is too light. */
export function inkOf({ colors }: Pick<DesignTokens, 'colors'>): string {
  const [darkest] = colors.map(({ hex }) => hex).sort((one, other) => luminance(one) - luminance(other))
  return darkest && luminance(darkest) < DARK ? darkest : '#111111'
}

/** `tokens`: the user's, where they have edited the direction's own. */
export function renderLogos(
  { mark, svg, svgDark, svgOneColor }: Pick<LogoDirection, 'mark' | 'svg' | 'svgDark' | 'svgOneColor'>,
  tokens: DesignTokens,
  brandName: string,
): LogoSet & { ink: string } {
  const ink = inkOf(tokens)
  // The user's own logo stays as it is. One for dark backgrounds is only made where they have given none.
  if (svg !== undefined) {
    const { mono, inverse } = logoVariants(svgOneColor ?? svg, ink)
    return { color: svg, mono, inverse: svgDark ?? inverse, ink }
  }

  const inPalette = (color: MarkLayer['color']) =>
    typeof color === 'string' ? color : (tokens.colors[color]?.hex ?? ink)
  // In one color, layers that lie on each other would run together.
  const separatedPath = separateLayers(mark.layers, mark.size)
  const separatedMark = separatedPath ? { ...mark, layers: [{ color: 0, d: separatedPath }] } : mark
  return {
    color: svgOf(mark, brandName, inPalette),
    mono: svgOf(separatedMark, brandName, () => ink),
    inverse: svgOf(separatedMark, brandName, () => '#FFFFFF'),
    ink,
  }
}

/** `hexOf` says in which color a layer is drawn. */
function svgOf(
  { size, layers }: LogoDirection['mark'],
  title: string,
  hexOf: (color: MarkLayer['color']) => string,
): string {
  const name = escapeXml(title)
  // Where layers of one color touch, two paths would show a faint seam.
  const outlines = new Map<string, string>()
  for (const { color, d } of layers) {
    const hex = hexOf(color)
    outlines.set(hex, (outlines.get(hex) ?? '') + d)
  }
  const paths = [...outlines].map(
    ([hex, d]) =>
      // The thin line closes the gaps between layers that touch.
      `<path fill="${hex}" stroke="${hex}" stroke-width="0.25" stroke-linejoin="round" d="${d}"/>`,
  )
  const root = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}" role="img" aria-label="${name}">`
  return `${root}<title>${name}</title>${paths.join('')}</svg>\n`
}
