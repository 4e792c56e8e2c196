// What a turn shows of an agent's tools and says at its end, alike for all agents.

import { existsSync, realpathSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { type Fields, numberOf, textOf } from '../../../common/json'
import { firstNonEmpty } from '../../core/process'
import type { TurnBlock, TurnUsage } from '../turn'

/**
 * A path as people know it: without the folder of the checkout. Agents may name that folder by its real path, when `cwd` is a link
 * to it.
 */
export function withinCheckout(path: string, cwd: string): string {
  const isIn = (folder: string) => path.startsWith(folder) && /^[\\/]./.test(path.slice(folder.length))
  if (isIn(cwd)) return path.slice(cwd.length + 1)
  const real = isAbsolute(path) && existsSync(cwd) ? realpathSync(cwd) : cwd
  return isIn(real) ? path.slice(real.length + 1) : path
}

export const joinTexts = (texts: readonly string[]): string => texts.join('\n\n')

export const firstLineOf = (text: unknown, fallback: string): string =>
  firstNonEmpty(textOf(text))?.trim() ?? fallback

/** What a call of a tool did, in a line: "Edit src/app.ts", "WebSearch “tides”", `withCommand` also "Bash npm test". */
export function toolBlock(name: string, input: Fields, cwd: string, { withCommand = true } = {}): TurnBlock {
  const path = textOf(input.file_path)
  const query = textOf(input.query)
  const subject =
    (path && withinCheckout(path, cwd)) ||
    (withCommand && firstLineOf(input.command, '')) ||
    (query && `“${query}”`) ||
    textOf(input.url) ||
    textOf(input.pattern)
  return { kind: 'tool', name, summary: subject ? `${name} ${subject}` : name, input }
}

/**
 * Reads the tokens as Claude Code reports them. Those of OpenCode are counted in the same form. Null when all counts are zero: then nothing
 * was reported.
 */
export function usageOf(usage: Fields): TurnUsage | null {
  const counts = {
    inputTokens: numberOf(usage.input_tokens) + numberOf(usage.cache_creation_input_tokens),
    outputTokens: numberOf(usage.output_tokens),
    cacheReadTokens: numberOf(usage.cache_read_input_tokens),
  }
  return Object.values(counts).some(count => count !== 0) ? counts : null
}
