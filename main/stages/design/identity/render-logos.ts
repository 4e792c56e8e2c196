// The logos of a direction: its mark in the colors of the palette, in one, and for dark backgrounds.

import { DARK, luminance } from '../../../core/bridge/brand'
import { escapeXml, logoVariants, separateLayers, type TracedMark } from '../logos'
import type { ProposedDirection } from './document'
import type { DesignTokens, LogoDirection, LogoSet, MarkLayer } from './records'

/** The layers name their colors by place, so that a mark follows when its palette is edited. */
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

/** The color of everything that is printed in one. */
export function inkOf({ colors }: Pick<DesignTokens, 'colors'>): string {
  const [darkest] = colors.map(({ hex }) => hex).sort((one, other) => luminance(one) - luminance(other))
  return darkest && luminance(darkest) < DARK ? darkest : '#111111'
}

/** `tokens` are those in force: the user may have edited the direction's own. */
export function renderLogos(
  { mark, svg, svgDark, svgOneColor }: Pick<LogoDirection, 'mark' | 'svg' | 'svgDark' | 'svgOneColor'>,
  tokens: DesignTokens,
  brandName: string,
): LogoSet & { ink: string } {
  const ink = inkOf(tokens)
  if (svg !== undefined) {
    const { mono, inverse } = logoVariants(svgOneColor ?? svg, ink)
    return { color: svg, mono, inverse: svgDark ?? inverse, ink }
  }
  const inColors = (color: MarkLayer['color']) =>
    typeof color === 'string' ? color : (tokens.colors[color]?.hex ?? ink)
  const d = separateLayers(mark.layers, mark.size)
  const inOne = d ? { ...mark, layers: [{ color: 0, d }] } : mark
  return {
    color: svgOf(mark, brandName, inColors),
    mono: svgOf(inOne, brandName, () => ink),
    inverse: svgOf(inOne, brandName, () => '#FFFFFF'),
    ink,
  }
}

function svgOf(
  { size, layers }: LogoDirection['mark'],
  title: string,
  paint: (color: MarkLayer['color']) => string,
): string {
  const name = escapeXml(title)
  // Where layers of one color touch, two paths would show a faint seam.
  const outlines = new Map<string, string>()
  for (const { color, d } of layers) {
    const hex = paint(color)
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
