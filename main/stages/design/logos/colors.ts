// Which colors an SVG is painted in, and the same drawing in others.

import { hexOf, luminance, type Rgb } from '../../../core/bridge/brand'

const PROPERTY = '(?:fill|stroke|stop-color|color)'
const PAINT_ATTRIBUTE = new RegExp(`(\\s${PROPERTY}\\s*=\\s*)("[^"\\n]*"|'[^'\\n]*')`, 'gi')
const PAINT_DECLARATION = new RegExp(`((?:^|[;{\\s"'])${PROPERTY}\\s*:\\s*)([^;}"']*)`, 'gi')
const STYLES = /(\sstyle\s*=\s*)("[^"]*"|'[^']*')|(<style\b[^>]*>)([^<]*)/gi
const COLOR =
  /#(?:[\da-f]{6}|[\da-f]{3})(?!\w)|\brgba?\(\s*\d+[\s,]+\d+[\s,]+\d+(?![\d.%])[^()]*\)|\b(?:black|white)\b/gi
/** They say where a paint comes from, or that there is none. */
const NO_COLOR =
  /^(?:none|transparent|inherit|initial|unset|revert|revert-layer|currentcolor|context-fill|context-stroke|)$/i
const MAX_COLORS = 8
const NEARLY_WHITE = 0.9

export const hexOfRgb = (rgb: Readonly<Rgb>): string =>
  `#${rgb
    .map(part =>
      Math.min(255, Math.max(0, Math.round(part)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')
    .toUpperCase()}`

export function hexOfColor(value: string): string | null {
  const color = value.trim().toLowerCase()
  if (color === 'black') return '#000000'
  if (color === 'white') return '#FFFFFF'
  if (color.startsWith('#')) return hexOf(color)
  const parts = /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)(?![\d.%])[^)]*\)$/.exec(color)
  return parts && hexOfRgb([Number(parts[1]), Number(parts[2]), Number(parts[3])])
}

/** Up to eight, the most used first, but those that are nearly white last. */
export function svgColors(svg: string): string[] {
  const uses = new Map<string, number>()
  changePaints(svg, value => {
    for (const [color] of value.matchAll(COLOR)) {
      const hex = hexOfColor(color)
      if (hex) uses.set(hex, (uses.get(hex) ?? 0) + 1)
    }
    return value
  })
  const isPale = (hex: string) => Number(luminance(hex) > NEARLY_WHITE)
  return [...uses]
    .sort(([one, often], [other, oftener]) => isPale(one) - isPale(other) || oftener - often)
    .map(([hex]) => hex)
    .slice(0, MAX_COLORS)
}

/** A paint that can't be read, such as "navy", counts as black, and so does what has no paint at all. */
export function recolorSvg(svg: string, to: (hex: string) => string): string {
  const changed = changePaints(svg, value => {
    const paint = value.split('!', 1).join().trim()
    const important = value.slice(value.indexOf(paint) + paint.length)
    if (NO_COLOR.test(paint)) return value
    const read = paint.replace(COLOR, color => to(hexOfColor(color) ?? '#000000'))
    return (read === paint && !paint.match(COLOR) ? to('#000000') : read) + important
  })
  return changed.replace(/<svg\b[^>]*?(?=\/?>)/i, root => {
    const black = (name: string) =>
      new RegExp(`\\s${name}\\s*=`, 'i').test(root) ? '' : ` ${name}="${to('#000000')}"`
    return root + black('fill') + (/currentcolor/i.test(svg) ? black('color') : '')
  })
}

/** Hands over each paint but references: first those in attributes, then those in styles. */
function changePaints(svg: string, change: (value: string) => string): string {
  const paint = (value: string) => (/url\(/i.test(value) ? value : change(value))
  const quoted = (text: string, inner: (text: string) => string) =>
    `${text.charAt(0)}${inner(text.slice(1, -1))}${text.charAt(0)}`
  const declarations = (css: string) =>
    css.replace(PAINT_DECLARATION, (_, name: string, value: string) => name + paint(value))
  return svg
    .replace(PAINT_ATTRIBUTE, (_, name: string, value: string) => name + quoted(value, paint))
    .replace(STYLES, (_, name?: string, value?: string, tag?: string, css?: string) =>
      name ? name + quoted(value ?? '', declarations) : `${tag}${declarations(css ?? '')}`,
    )
}
