// The brief for the visual identity: cleaned as the screen sends it, and written as the agent reads it.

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

/** "Warm; direct, warm" are two. */
export function list(value: unknown, most: number = BRAND_LIMITS.constraints): string[] {
  const items = Array.isArray(value) ? value : typeof value === 'string' ? value.split(/[,;\n]/) : []
  const found = new Map<string, string>()
  for (const item of items) {
    const text = oneLine(item, BRAND_LIMITS.line)
    const key = text.toLowerCase()
    if (text && !found.has(key)) found.set(key, text)
  }
  return [...found.values()].slice(0, most)
}

/** `write` makes each text fit for what the lines go into. */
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

/** "brief.md" */
export const renderBrief = (brief: IdentityBrief): string =>
  `# Visual identity brief — ${literal(brief.brandName)}\n\n${briefLines(brief, literal).join('\n')}\n`
