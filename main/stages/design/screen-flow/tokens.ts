// Reads the colors, fonts and measures of an approved style guide. People may have edited it.

import { isObject, oneLine, parseJson } from '../../common/text'
import type { StyleguideTokens } from './records'

const LONGEST_FAMILY = 60
const USUAL_WEIGHT = 400

type Font = NonNullable<StyleguideTokens['heading']>

/** The style guide's table of colors has to do where its block of tokens can't be used. Null: it has neither. */
export function parseStyleguideTokens(markdown: string): StyleguideTokens | null {
  const found = fromBlock(markdown)
  if (found?.colors.length) return found
  const colors = fromTable(markdown)
  return colors.length ? { colors, heading: null, body: null, spacing: null, radius: null } : null
}

function fromBlock(markdown: string): StyleguideTokens | null {
  const head = /##\s+Tokens\s*\n```json\s*\n/i.exec(markdown)
  const start = head ? head.index + head[0].length : 0
  const tokens = head && parseJson(markdown.slice(start, markdown.indexOf('\n```', start)))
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

/** "| Ink | Primary | `#1D4ED8` |" */
const fromTable = (markdown: string): StyleguideTokens['colors'] =>
  markdown.split('\n').flatMap(line => {
    const [before, token, role, value, rest] = line
      .split(/(?<!\\)\|/)
      .map(cell => cell.trim().replace(/\\([\W_])/g, '$1'))
    const hex = hexIn(value?.replace(/^`(.*)`$/, '$1'))
    if (before || !token || !hex || rest === undefined) return []
    return [{ role: (role && role !== '—' ? role : token).toLowerCase(), hex }]
  })
