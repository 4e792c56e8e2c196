// Counts, shortens and words findings and outputs in the same way for all checks.

import { plural } from '../../../../common/amounts'
import { SEVERITIES } from '../../../../common/runs'
import type { NewFinding } from '../records'

/** 0 is the most severe. */
export const rankOf = ({ severity }: Pick<NewFinding, 'severity'>): number => SEVERITIES.indexOf(severity)

/** "2 high, 1 low" */
export const countBySeverity = (findings: readonly Pick<NewFinding, 'severity'>[]): string =>
  SEVERITIES.map(severity => [findings.filter(each => each.severity === severity).length, severity] as const)
    .filter(([count]) => count > 0)
    .map(([count, severity]) => `${count} ${severity}`)
    .join(', ')

/** "1 minute", "60 minutes" */
export const minutesText = (ms: number): string => plural(Math.max(1, Math.round(ms / 60_000)), 'minute')

/** A line of a stack trace. What a failed program has to say stands above those. */
const STACK_LINE = /^\s+at \S/

/** In characters. The service takes no more. */
export const LONGEST_SNIPPET = 400

/**
 * The last lines of an output, without blank ones and stack traces, as far as a snippet has room for them: the reason of a failure mostly stands
 * at the end, which would be cut off. Null: nothing is left.
 */
export function tail(text: string, lines = 12): string | null {
  const last = text
    .split('\n')
    .map(line => line.trimEnd())
    .filter(line => line && !STACK_LINE.test(line))
    .slice(-lines)
  while (last.length > 1 && last.join('\n').length > LONGEST_SNIPPET) last.shift()
  return last.join('\n') || null
}

/** Leaves out items that are equal to another one in all of their fields. */
export const distinct = <Item>(items: readonly Item[]): Item[] => [
  ...new Map(items.map(item => [JSON.stringify(item), item])).values(),
]
