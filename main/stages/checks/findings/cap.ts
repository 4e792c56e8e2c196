// Only so many findings of a check are listed. One more stands for the others.

import { MORE_RULE } from '../../../../common/finding-rules'
import type { Found } from '../../common/records'
import type { NewFinding } from '../records'
import { finding } from './finding'
import { rankOf } from './words'

export const MAX_FINDINGS = 40
const RULES_COUNTED = 8

/** `what` they are together: "ESLint problems". The most severe first. What is listed already takes its places, and stays. */
export function cap(
  findings: readonly NewFinding[],
  what: string,
  listed: readonly NewFinding[] = [],
): NewFinding[] {
  const bySeverity = (all: readonly NewFinding[]) => all.toSorted((one, other) => rankOf(one) - rankOf(other))
  const all = bySeverity([...listed, ...findings])
  const places = new Set(all.slice(0, all.length > MAX_FINDINGS ? MAX_FINDINGS - 1 : MAX_FINDINGS))
  const sorted = bySeverity(findings)
  const rest = sorted.filter(each => !places.has(each))
  // A finding that stands for a single other one would only take its place.
  if (rest.length < 2) return sorted
  const more = theRest(rest, what)
  return [...sorted.filter(each => places.has(each)), { ...more, snippet: more.snippet ?? null }]
}

/** The one that stands for them, the most severe first. */
export function theRest(
  rest: readonly Pick<NewFinding, 'severity' | 'rule' | 'title'>[],
  what: string,
): Found {
  const counts = new Map<string, number>()
  for (const { rule, title } of rest) counts.set(rule ?? title, (counts.get(rule ?? title) ?? 0) + 1)
  const common = [...counts].sort(([, one], [, other]) => other - one).slice(0, RULES_COUNTED)
  return finding({
    severity: rest[0]!.severity,
    title: `${rest.length} more ${what}`,
    rule: MORE_RULE,
    snippet: common.map(([rule, count]) => `${String(count).padStart(4)}  ${rule}`).join('\n'),
    fixHint:
      'Listed in the check’s report (Output tab). Fix the ones above, then run the check again to see the rest.',
  })
}
