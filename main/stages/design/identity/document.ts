// The proposal that an agent writes as identity.json, and where it lies with everything else of the identity.

import { BRAND_LIMITS, hexOf, luminance, NEAR_WHITE } from '../../../core/bridge/brand'
import { isObject, oneLine, parseJson } from '../../common/text'
import { list } from './brief'
import type { DesignTokens, DirectionId, IdentityBrief, Stage03View } from './records'
import { cleanTokens } from './tokens'

// ── Where it all lies in the repository ──────────────────────────────────────────────────────────────────────────

export const IDENTITY_DIR = '.vask/identity'
export const IDENTITY_FILE = `${IDENTITY_DIR}/identity.json`
export const BRAND_DIR = `${IDENTITY_DIR}/brand`

export const DIRECTION_IDS = ['A', 'B', 'C'] as const satisfies DirectionId[]

/** The folder of one direction, with its mark as it was drawn and its logos. */
export const directionDir = (id: DirectionId): string => `${IDENTITY_DIR}/${id.toLowerCase()}`
export const markFile = (id: DirectionId): string => `${directionDir(id)}/mark.png`

// ── The proposal ─────────────────────────────────────────────────────────────────────────────────────────────────

export interface ProposedDirection {
  id: DirectionId
  name: string
  summary: string
  rationale: string | null
  /** For an image model. Empty where there is no mark to draw. */
  markPrompt: string
  /** The hexes that the mark is drawn in. Empty only when the whole palette is light. */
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

/**
 * Null: it can't be read, or lacks one of the directions that were asked for. `scope` names the only one, or is null for all three. With
 * `needMark`, each must also tell an image model what to draw. The user's own logo needs no such mark.
 */
export function parseIdentity(
  raw: string,
  scope: DirectionId | null,
  { needMark = true } = {},
): IdentityProposal | null {
  const json = parseJson(raw)
  // Some agents write the bare list of directions.
  const document = Array.isArray(json) ? { directions: json } : json
  if (!isObject(document) || !Array.isArray(document.directions)) return null

  const readable = document.directions.flatMap(
    (entry, index) => directionOf(entry, DIRECTION_IDS[index], needMark) ?? [],
  )
  const wantedIds = scope ? [scope] : DIRECTION_IDS
  const directions = wantedIds.flatMap(id => readable.find(direction => direction.id === id) ?? [])
  if (directions.length < wantedIds.length) return null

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

/** Writes identity.json in the form that `parseIdentity` reads. */
export function renderProposal({ directions, ...briefAndSamples }: IdentityProposal): string {
  const entries = directions.map(({ tokens, ...direction }) => ({ ...direction, ...tokens }))
  return `${JSON.stringify({ ...briefAndSamples, directions: entries }, null, 2)}\n`
}

function samplesOf(value: unknown): IdentityProposal['samples'] {
  const { heading, body } = isObject(value) ? value : {}
  const samples = { heading: oneLine(heading, LONGEST.heading), body: oneLine(body, LONGEST.body) }
  return samples.heading && samples.body ? samples : null
}

/** `idByPlace` is taken where the entry has none: the first one is A. */
function directionOf(
  entry: unknown,
  idByPlace: DirectionId | undefined,
  needMark: boolean,
): ProposedDirection | null {
  if (!isObject(entry)) return null
  const letter = oneLine(entry.id, 1).toUpperCase() || idByPlace
  const id = DIRECTION_IDS.find(known => known === letter)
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

/** The agent's choice, or else the palette's first colors. The mark is drawn on white, so that it can't be near white itself. */
function markColorsOf(value: unknown, { colors }: DesignTokens): string[] {
  const visibleOnLight = (hexes: readonly (string | null)[]) =>
    hexes.filter(hex => hex !== null && luminance(hex) < NEAR_WHITE).slice(0, MARK_COLORS) as string[]
  const agentsChoice = visibleOnLight(Array.isArray(value) ? value.map(hexOf) : [])
  return agentsChoice.length ? agentsChoice : visibleOnLight(colors.map(({ hex }) => hex))
}
