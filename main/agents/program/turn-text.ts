// What a turn shows of an agent's tools and says at its end, alike for all agents.

import { firstNonEmpty } from '../../core/process'
import type { TurnUsage } from '../turn'
import { type Fields, numberOf, textOf } from './json'

/** A path as people know it: without the folder of the checkout. */
export function withinCheckout(path: string, cwd: string): string {
  const inside = path.startsWith(cwd) && /^[\\/]./.test(path.slice(cwd.length))
  return inside ? path.slice(cwd.length + 1) : path
}

export const joinTexts = (texts: readonly string[]): string => texts.join('\n\n')

export const firstLineOf = (text: unknown, fallback: string): string =>
  firstNonEmpty(textOf(text))?.trim() ?? fallback

/** Of a usage as Claude Code reports it. Null when it says nothing. */
export function usageOf(usage: Fields): TurnUsage | null {
  const read = {
    inputTokens: numberOf(usage.input_tokens) + numberOf(usage.cache_creation_input_tokens),
    outputTokens: numberOf(usage.output_tokens),
    cacheReadTokens: numberOf(usage.cache_read_input_tokens),
  }
  return Object.values(read).some(count => count !== 0) ? read : null
}
