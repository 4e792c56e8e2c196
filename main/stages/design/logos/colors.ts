// Which colors an SVG is painted in, and the same drawing in others.

import { hexOf, luminance, type Rgb } from '../../../core/bridge/brand'
import { readSvg } from './svg/read'
import { declarationsIn } from './svg/styles'
import { everyElement, paintedElements, type SvgTree } from './svg/tree'
import { writeSvg } from './svg/write'

const PAINTS = new Set(['fill', 'stroke', 'stop-color', 'color'])
const COLOR =
  /#(?:[\da-f]{6}|[\da-f]{3})(?!\w)|\brgba?\(\s*\d[\d.]*%?[\s,]+\d[\d.]*%?[\s,]+\d[^()]*\)|\b(?:black|white)\b/gi
/** These values say where a paint comes from, or that there is none. */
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
  const parts = /^rgba?\(\s*(\d[\d.]*%?)[\s,]+(\d[\d.]*%?)[\s,]+(\d[\d.]*%?)[^)]*\)$/.exec(color)
  if (!parts) return null
  const [r = 0, g = 0, b = 0] = parts
    .slice(1)
    .map(part => Number.parseFloat(part) * (part.endsWith('%') ? 2.55 : 1))
  return hexOfRgb([r, g, b])
}

/** Up to eight, the most used first, but those that are nearly white last. */
export function svgColors(svg: string): string[] {
  const tree = readSvg(svg)
  const uses = new Map<string, number>()
  if (tree) {
    changePaints(tree, value => {
      for (const [color] of value.matchAll(COLOR)) {
        const hex = hexOfColor(color)
        if (hex) uses.set(hex, (uses.get(hex) ?? 0) + 1)
      }
      return value
    })
  }
  const isPale = (hex: string) => Number(luminance(hex) > NEARLY_WHITE)
  return [...uses]
    .sort(([one, often], [other, oftener]) => isPale(one) - isPale(other) || oftener - often)
    .map(([hex]) => hex)
    .slice(0, MAX_COLORS)
}

/** A paint that can't be read, such as "navy", counts as black, and so does what has no paint at all. */
export function recolorSvg(svg: string, to: (hex: string) => string): string {
  const tree = readSvg(svg)
  if (!tree) return svg
  const { attributes } = tree.root
  let usesColor = false
  changePaints(tree, value => {
    usesColor ||= /currentcolor/i.test(value)
    return recolored(value, to)
  })
  attributes.fill ??= to('#000000')
  for (const element of everyElement(tree.root)) {
    if (element.name === 'stop') element.attributes['stop-color'] ??= to('#000000')
  }
  if (usesColor) attributes.color ??= to('#000000')
  return writeSvg(tree.root)
}

/** As `recolorSvg` hands them over. */
export function paintsOf(tree: SvgTree): string[] {
  const paints: string[] = []
  changePaints(tree, value => {
    recolored(value, hex => {
      paints.push(hex)
      return hex
    })
    return value
  })
  return paints
}

function recolored(value: string, to: (hex: string) => string): string {
  const paint = value.split('!', 1).join().trim()
  const important = value.slice(value.indexOf(paint) + paint.length)
  if (NO_COLOR.test(paint)) return value
  const read = paint.replace(COLOR, color => to(hexOfColor(color) ?? '#000000'))
  return (read === paint && !paint.match(COLOR) ? to('#000000') : read) + important
}

/** Hands over each paint but references: first those in attributes, then those in styles. */
function changePaints({ root }: SvgTree, change: (value: string) => string): void {
  const paint = (name: string, value: string) =>
    PAINTS.has(name) && !/url\(/i.test(value) ? change(value) : value
  const declarations = (css: string) =>
    declarationsIn(css)
      .map(([name, value]) => `${name}:${paint(name, value)}`)
      .join(';')
  const all = paintedElements(root)
  for (const { attributes } of all) {
    for (const [name, value] of Object.entries(attributes)) attributes[name] = paint(name, value)
  }
  for (const { attributes, rules = [] } of all) {
    if (attributes.style) attributes.style = declarations(attributes.style)
    for (const rule of rules) rule.declarations = declarations(rule.declarations)
  }
}
