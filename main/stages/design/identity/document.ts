// The proposal that an agent writes as identity.json, and where it lies with everything else of the identity.

import { BRAND_LIMITS, hexOf, luminance, NEAR_WHITE } from '../../../core/bridge/brand'
import { isObject, oneLine, parseJson } from '../../common/text'
import { list } from './brief'
import type { DesignTokens, DirectionId, IdentityBrief, Stage03View } from './records'
import { cleanTokens } from './tokens'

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

/** As `parseIdentity` reads it. */
export const renderProposal = ({ directions, ...rest }: IdentityProposal): string =>
  `${JSON.stringify(
    { ...rest, directions: directions.map(({ tokens, ...direction }) => ({ ...direction, ...tokens })) },
    null,
    2,
  )}\n`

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
