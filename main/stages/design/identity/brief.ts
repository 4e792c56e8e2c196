// The brief for the visual identity: read from the unchecked input of a screen, and written as lines for the agent.

import { BRAND_LIMITS } from '../../../core/bridge/brand'
import { literal } from '../../common/markdown'
import { isObject, oneLine } from '../../common/text'
import type { IdentityBrief } from './records'

export const defaultBrief = (brandName: string): IdentityBrief => ({
  brandName,
  category: '',
  audience: '',
  tone: [],
  constraints: [
    'Mark must read at 16 px and in a single color',
    'Light and dark backgrounds',
    'No gradients, no mascots',
    'Deliver SVG + styleguide.md with hex and font names',
  ],
})

export function cleanBrief(raw: unknown, fallbackName: string): IdentityBrief {
  const { brandName, category, audience, tone, constraints } = isObject(raw) ? raw : {}
  return {
    brandName: oneLine(brandName, BRAND_LIMITS.brandName) || fallbackName,
    category: oneLine(category, BRAND_LIMITS.line),
    audience: oneLine(audience, BRAND_LIMITS.line),
    tone: list(tone, BRAND_LIMITS.tone),
    constraints: list(constraints),
  }
}

/** "Warm; direct, warm" has two items: "Warm" and "direct". */
export function list(value: unknown, most: number = BRAND_LIMITS.constraints): string[] {
  const itemsByKey = new Map<string, string>()
  for (const item of itemsIn(value)) {
    const text = oneLine(item, BRAND_LIMITS.line)
    const key = text.toLowerCase()
    if (text && !itemsByKey.has(key)) itemsByKey.set(key, text)
  }
  return [...itemsByKey.values()].slice(0, most)
}

function itemsIn(value: unknown): unknown[] {
  if (Array.isArray(value)) return value
  return typeof value === 'string' ? value.split(/[,;\n]/) : []
}

/** `write` escapes each of the user's texts for the document that the lines go into. */
export function briefLines(
  { brandName, category, audience, tone, constraints }: IdentityBrief,
  write = (text: string) => text,
): string[] {
  return [
    `- Brand name: ${write(brandName)}`,
    `- Category: ${write(category) || '(infer it from the SPEC)'}`,
    `- Audience: ${write(audience) || '(infer it from the SPEC)'}`,
    `- Tone: ${tone.map(write).join(', ') || '(infer 3–4 words from the SPEC)'}`,
    constraints.length
      ? ['- Constraints:', ...constraints.map(each => `  - ${write(each)}`)].join('\n')
      : '- Constraints: none',
  ]
}

/** The text of brief.md. */
export const renderBrief = (brief: IdentityBrief): string =>
  `# Visual identity brief — ${literal(brief.brandName)}\n\n${briefLines(brief, literal).join('\n')}\n`
