// Reads the colors, fonts and measures of an approved styleguide.md. People may have edited it by hand, so parts may be missing.

import { isObject, oneLine, parseJson } from '../../common/text'
import type { StyleguideTokens } from './records'

const LONGEST_FAMILY = 60
const USUAL_WEIGHT = 400

type Font = NonNullable<StyleguideTokens['heading']>

/** Where its block of tokens can't be used, the styleguide's table of colors has to do. Null: it has neither. */
export function parseStyleguideTokens(markdown: string): StyleguideTokens | null {
  const tokens = fromBlock(markdown)
  if (tokens?.colors.length) return tokens
  const colors = fromTable(markdown)
  return colors.length ? { colors, heading: null, body: null, spacing: null, radius: null } : null
}

/** Reads the JSON below the heading "Tokens". */
function fromBlock(markdown: string): StyleguideTokens | null {
  const heading = /##\s+Tokens\s*\n```json\s*\n/i.exec(markdown)
  if (!heading) return null
  const start = heading.index + heading[0].length
  const tokens = parseJson(markdown.slice(start, markdown.indexOf('\n```', start)))
  if (!isObject(tokens)) return null
  const { color, font, spacing, radius } = tokens
  const fonts = isObject(font) ? font : {}
  return {
    colors: Object.entries(isObject(color) ? color : {}).flatMap(([role, value]) => {
      const hex = hexIn(value)
      return hex ? [{ role, hex }] : []
    }),
    heading: fontOf(fonts.heading),
    body: fontOf(fonts.body),
    spacing: numberOf(spacing),
    radius: numberOf(radius),
  }
}

const hexIn = (value: unknown): string | null =>
  typeof value === 'string' && /^\s*#[\da-f]{6}\s*$/i.test(value) ? value.trim().toUpperCase() : null

const numberOf = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null

function fontOf(value: unknown): Font | null {
  const { family: name, weight } = isObject(value) ? value : {}
  const family = oneLine(name, LONGEST_FAMILY)
  return family ? { family, weight: Number(weight) || USUAL_WEIGHT } : null
}

/** Reads lines such as "| Ink | Primary | `#1D4ED8` |". */
const fromTable = (markdown: string): StyleguideTokens['colors'] =>
  markdown.split('\n').flatMap(line => {
    const [beforeTable, token, role, value, afterTable] = line
      .split(/(?<!\\)\|/)
      .map(cell => cell.trim().replace(/\\([\W_])/g, '$1'))
    const isRow = beforeTable === '' && afterTable !== undefined
    const hex = hexIn(value?.replace(/^`(.*)`$/, '$1'))
    if (!isRow || !token || !hex) return []
    return [{ role: (role && role !== '—' ? role : token).toLowerCase(), hex }]
  })
