// The proposal that an agent writes as identity.json, and the directions and logos that become of it.

import {
  BRAND_LIMITS,
  DARK,
  hasRole,
  hexOf,
  luminance,
  NEAR_WHITE,
  withRoles,
} from '../../../core/bridge/brand'
import { isObject, oneLine, parseJson } from '../../common/text'
import { escapeXml, logoVariants, type TracedMark } from '../logos'
import { familyOf, list, weightOf } from './brief'
import type {
  BrandColor,
  BrandKit,
  DesignTokens,
  DirectionId,
  IdentityBrief,
  LogoDirection,
  LogoSet,
  MarkLayer,
  Stage03View,
} from './records'

// ── Where it all lies in the repository ──────────────────────────────────────────────────────────────────────────────

export const IDENTITY_DIR = '.vask/identity'
export const IDENTITY_FILE = `${IDENTITY_DIR}/identity.json`
export const BRAND_DIR = `${IDENTITY_DIR}/brand`

export const DIRECTION_IDS = ['A', 'B', 'C'] as const satisfies DirectionId[]

/** The direction's own: its mark as it was drawn, and its logos. */
export const directionDir = (id: DirectionId): string => `${IDENTITY_DIR}/${id.toLowerCase()}`
export const markFile = (id: DirectionId): string => `${directionDir(id)}/mark.png`

// ── The proposal ─────────────────────────────────────────────────────────────────────────────────────────────────────

export interface ProposedDirection {
  id: DirectionId
  name: string
  summary: string
  rationale: string | null
  /** For an image model. Empty where there is no mark to draw. */
  markPrompt: string
  /** What the mark is drawn in; empty only when the whole palette is light. */
  markColors: string[]
  tokens: DesignTokens
}

export interface IdentityProposal {
  /** What the agent made of the brief: it fills in what the user has left open. */
  brief: Pick<IdentityBrief, 'category' | 'audience' | 'tone'>
  samples: Stage03View['samples']
  directions: ProposedDirection[]
}

const LONGEST = { name: 40, summary: 80, rationale: 600, markPrompt: 2000, heading: 60, body: 200 }
const MARK_COLORS = 3

/** Null when it can't be used: a direction that was asked for is missing. */
export function parseIdentity(
  raw: string,
  scope: DirectionId | null,
  { needMark = true } = {},
): IdentityProposal | null {
  const read = parseJson(raw)
  const document = Array.isArray(read) ? { directions: read } : read
  if (!isObject(document) || !Array.isArray(document.directions)) return null
  const found = document.directions.flatMap(
    (entry, at) => directionOf(entry, DIRECTION_IDS[at], needMark) ?? [],
  )
  const wanted = scope ? [scope] : DIRECTION_IDS
  const directions = wanted.flatMap(id => found.find(direction => direction.id === id) ?? [])
  if (directions.length < wanted.length) return null
  const brief = isObject(document.brief) ? document.brief : {}
  return {
    brief: {
      category: oneLine(brief.category, BRAND_LIMITS.line),
      audience: oneLine(brief.audience, BRAND_LIMITS.line),
      tone: list(brief.tone, BRAND_LIMITS.tone),
    },
    samples: samplesOf(document.samples),
    directions,
  }
}

function samplesOf(value: unknown): IdentityProposal['samples'] {
  const { heading, body } = isObject(value) ? value : {}
  const samples = { heading: oneLine(heading, LONGEST.heading), body: oneLine(body, LONGEST.body) }
  return samples.heading && samples.body ? samples : null
}

function directionOf(
  entry: unknown,
  place: DirectionId | undefined,
  needMark: boolean,
): ProposedDirection | null {
  if (!isObject(entry)) return null
  const letter = oneLine(entry.id, 1).toUpperCase() || place
  const id = DIRECTION_IDS.find(each => each === letter)
  const tokens = cleanTokens(entry)
  const markPrompt = oneLine(entry.markPrompt ?? entry.mark_prompt, LONGEST.markPrompt)
  if (!id || !tokens || (needMark && !markPrompt)) return null
  return {
    id,
    name: oneLine(entry.name, LONGEST.name) || `Direction ${id}`,
    summary: oneLine(entry.summary, LONGEST.summary),
    rationale: oneLine(entry.rationale, LONGEST.rationale) || null,
    markPrompt,
    markColors: markColorsOf(entry.markColors, tokens),
    tokens,
  }
}

function markColorsOf(value: unknown, { colors }: DesignTokens): string[] {
  const seen = (hexes: readonly (string | null)[]) =>
    hexes.filter(hex => hex !== null && luminance(hex) < NEAR_WHITE).slice(0, MARK_COLORS) as string[]
  const asked = seen(Array.isArray(value) ? value.map(hexOf) : [])
  return asked.length ? asked : seen(colors.map(({ hex }) => hex))
}

// ── Tokens ───────────────────────────────────────────────────────────────────────────────────────────────────────────

const SPACING = 8
const MOST_PX = 32

/** Of a proposed direction, or of the user's edit. Null: there are no colors to speak of. */
export function cleanTokens(value: unknown): DesignTokens | null {
  if (!isObject(value)) return null
  const colors = colorsOf(value.colors)
  if (colors.length < 2) return null
  const typography = isObject(value.typography) ? value.typography : {}
  const heading = isObject(typography.heading) ? typography.heading : {}
  const body = isObject(typography.body) ? typography.body : {}
  return {
    colors,
    headingFont: fontOf(value.headingFont ?? heading.font),
    headingWeight: weightOf(value.headingWeight ?? heading.weight, 700),
    bodyFont: fontOf(value.bodyFont ?? body.font),
    bodyWeight: weightOf(value.bodyWeight ?? body.weight, 400),
    spacing: pixelsOf(value.spacing, SPACING) || SPACING,
    radius: pixelsOf(value.radius, 6),
  }
}

const colorsOf = (value: unknown): BrandColor[] =>
  (Array.isArray(value) ? value.filter(isObject) : [])
    .flatMap(({ name, role, hex: written }) => {
      const hex = hexOf(written)
      if (!hex) return []
      const [named, meant] = [name, role].map(text => oneLine(text, BRAND_LIMITS.colorName))
      return [{ name: named || hex, role: meant ?? '', hex }]
    })
    .slice(0, BRAND_LIMITS.colors)

const fontOf = (value: unknown): string =>
  familyOf(oneLine(value, BRAND_LIMITS.family).replace(/["';{}<>]/g, '')) ?? 'Inter'

function pixelsOf(value: unknown, otherwise: number): number {
  const pixels = Math.round(Number(typeof value === 'string' ? value.replace(/px\s*$/i, '') : value))
  return pixels >= 0 && pixels <= MOST_PX ? pixels : otherwise
}

/** What the user's brand has already stays as it is, whatever was proposed. */
export function lockTokens(tokens: DesignTokens, kit: BrandKit | null): DesignTokens {
  if (!kit) return tokens
  const given = withRoles(kit.colors).map(color => ({ ...color, name: color.name || color.hex }))
  const added = tokens.colors.filter(
    ({ hex, role }) => !given.some(color => color.hex === hex) && !(role && hasRole(given, role)),
  )
  return {
    ...tokens,
    colors: given.length ? [...given, ...added].slice(0, BRAND_LIMITS.colors) : tokens.colors,
    ...(kit.headingFont && { headingFont: kit.headingFont.family, headingWeight: kit.headingFont.weight }),
    ...(kit.bodyFont && { bodyFont: kit.bodyFont.family, bodyWeight: kit.bodyFont.weight }),
  }
}

// ── Directions and their logos ───────────────────────────────────────────────────────────────────────────────────────

/** The layers name their colors by place, so that a mark follows when its palette is edited. */
export function recordOf(
  { id, name, summary, rationale, tokens }: ProposedDirection,
  { size, layers }: TracedMark,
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
  { mark, svg, svgDark }: Pick<LogoDirection, 'mark' | 'svg' | 'svgDark'>,
  tokens: DesignTokens,
  brandName: string,
): LogoSet & { ink: string } {
  const ink = inkOf(tokens)
  if (svg !== undefined) {
    const { mono, inverse } = logoVariants(svg, ink)
    return { color: svg, mono, inverse: svgDark ?? inverse, ink }
  }
  const inColors = (color: MarkLayer['color']) =>
    typeof color === 'string' ? color : (tokens.colors[color]?.hex ?? ink)
  return {
    color: svgOf(mark, brandName, inColors),
    mono: svgOf(mark, brandName, () => ink),
    inverse: svgOf(mark, brandName, () => '#FFFFFF'),
    ink,
  }
}

function svgOf(
  { size, layers }: LogoDirection['mark'],
  title: string,
  paint: (color: MarkLayer['color']) => string,
): string {
  const name = escapeXml(title)
  const paths = layers.map(({ color, d }) => {
    const hex = paint(color)
    // The thin line closes the gaps between layers that touch.
    return `<path fill="${hex}" stroke="${hex}" stroke-width="0.25" stroke-linejoin="round" d="${d}"/>`
  })
  const root = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}" role="img" aria-label="${name}">`
  return `${root}<title>${name}</title>${paths.join('')}</svg>\n`
}
