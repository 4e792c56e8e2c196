// Lists the colors that an SVG is painted in, and replaces them by others.

import { hexOf, luminance, type Rgb } from '../../../core/bridge/brand'
import { readSvg } from './svg/read'
import { declarationsIn } from './svg/styles'
import { everyElement, paintedElements, type SvgTree } from './svg/tree'
import { writeSvg } from './svg/write'

const PAINT_PROPERTIES = new Set(['fill', 'stroke', 'stop-color', 'color'])
/** Finds the colors within a value: "#1D4ED8", "#fff", "rgb(29, 78, 216)", "black" or "white". */
const COLOR =
  /#(?:[\da-f]{6}|[\da-f]{3})(?!\w)|\brgba?\(\s*\d[\d.]*%?[\s,]+\d[\d.]*%?[\s,]+\d[^()]*\)|\b(?:black|white)\b/gi
/** Values that take their color from elsewhere, or say that there is none. */
const NO_OWN_COLOR =
  /^(?:none|transparent|inherit|initial|unset|revert|revert-layer|currentcolor|context-fill|context-stroke|)$/i
const MAX_COLORS = 8
/** As a luminance from 0 to 1. */
const NEARLY_WHITE = 0.9

export function hexOfRgb(rgb: Readonly<Rgb>): string {
  const bytes = rgb.map(part => Math.min(255, Math.max(0, Math.round(part))))
  const digits = bytes.map(byte => byte.toString(16).padStart(2, '0')).join('')
  return `#${digits.toUpperCase()}`
}

/** Null: this is no color, or one that isn't read here, such as "navy" or "hsl(…)". Of all names, only black and white are. */
export function hexOfColor(value: string): string | null {
  const color = value.trim().toLowerCase()
  if (color === 'black') return '#000000'
  if (color === 'white') return '#FFFFFF'
  if (color.startsWith('#')) return hexOf(color)
  const parts = /^rgba?\(\s*(\d[\d.]*%?)[\s,]+(\d[\d.]*%?)[\s,]+(\d[\d.]*%?)[^)]*\)$/.exec(color)
  if (!parts) return null
  const [red = 0, green = 0, blue = 0] = parts
    .slice(1)
    .map(part => Number.parseFloat(part) * (part.endsWith('%') ? 2.55 : 1))
  return hexOfRgb([red, green, blue])
}

/** The hexes of up to eight colors: the most used first, but those that are nearly white last. */
export function svgColors(svg: string): string[] {
  const tree = readSvg(svg)
  const usesByHex = new Map<string, number>()
  if (tree) {
    replacePaints(tree, value => {
      for (const [color] of value.matchAll(COLOR)) {
        const hex = hexOfColor(color)
        if (hex) usesByHex.set(hex, (usesByHex.get(hex) ?? 0) + 1)
      }
      return value
    })
  }
  const paleRank = (hex: string) => (luminance(hex) > NEARLY_WHITE ? 1 : 0)
  return [...usesByHex]
    .sort(
      ([one, usesOfOne], [other, usesOfOther]) => paleRank(one) - paleRank(other) || usesOfOther - usesOfOne,
    )
    .map(([hex]) => hex)
    .slice(0, MAX_COLORS)
}

/**
 * Gives the drawing other colors: `newHexOf` gets each of them as a hex. A color that can't be read, such as "navy", counts as black, and so
 * does whatever has no paint at all.
 */
export function recolorSvg(svg: string, newHexOf: (hex: string) => string): string {
  const tree = readSvg(svg)
  if (!tree) return svg
  const { attributes } = tree.root
  let usesCurrentColor = false
  replacePaints(tree, value => {
    if (/currentcolor/i.test(value)) usesCurrentColor = true
    return recolored(value, newHexOf)
  })
  attributes.fill ??= newHexOf('#000000')
  for (const element of everyElement(tree.root)) {
    if (element.name === 'stop') element.attributes['stop-color'] ??= newHexOf('#000000')
  }
  if (usesCurrentColor) attributes.color ??= newHexOf('#000000')
  return writeSvg(tree.root)
}

/** All hexes that `recolorSvg` would replace, in the same order. */
export function paintsOf(tree: SvgTree): string[] {
  const paints: string[] = []
  replacePaints(tree, value => {
    recolored(value, hex => {
      paints.push(hex)
      return hex
    })
    return value
  })
  return paints
}

/** `value`: that of a property, such as "#1D4ED8 !important". */
function recolored(value: string, newHexOf: (hex: string) => string): string {
  const [beforeImportant = ''] = value.split('!', 1)
  const paint = beforeImportant.trim()
  if (NO_OWN_COLOR.test(paint)) return value
  const important = value.slice(value.indexOf(paint) + paint.length)
  const hasReadableColor = paint.match(COLOR) !== null
  const newPaint = hasReadableColor
    ? paint.replace(COLOR, color => newHexOf(hexOfColor(color) ?? '#000000'))
    : newHexOf('#000000')
  return newPaint + important
}

/** Hands over the value of each paint: first those in attributes, then those in styles. References, as "url(#a)", aren't changed. */
function replacePaints({ root }: SvgTree, change: (value: string) => string): void {
  const paint = (name: string, value: string) =>
    PAINT_PROPERTIES.has(name) && !/url\(/i.test(value) ? change(value) : value
  const declarations = (css: string) =>
    declarationsIn(css)
      .map(([name, value]) => `${name}:${paint(name, value)}`)
      .join(';')
  const elements = paintedElements(root)
  for (const { attributes } of elements) {
    for (const [name, value] of Object.entries(attributes)) attributes[name] = paint(name, value)
  }
  for (const { attributes, rules = [] } of elements) {
    if (attributes.style) attributes.style = declarations(attributes.style)
    for (const rule of rules) rule.declarations = declarations(rule.declarations)
  }
}
