// Keeps a check's list of findings short enough to read. Those that don't fit are summed up in one more finding.

import { MORE_RULE } from '../../../../common/finding-rules'
import type { Found } from '../../common/records'
import type { NewFinding } from '../records'
import { finding } from './finding'
import { rankOf } from './words'

export const MAX_FINDINGS = 40
/** How many rules the summary of the others names. */
const RULES_COUNTED = 8

/**
 * Answers the findings to list, the most severe first, and a last one that stands for the others. `what` is what they are called
 * together: "ESLint problems". `listed` are findings that are on the list already: they stay there, and take up places.
 */
export function cap(
  findings: readonly NewFinding[],
  what: string,
  listed: readonly NewFinding[] = [],
): NewFinding[] {
  const all = bySeverity([...listed, ...findings])
  // One place is kept for the finding that stands for the others.
  const places = all.length > MAX_FINDINGS ? MAX_FINDINGS - 1 : MAX_FINDINGS
  const fitting = new Set(all.slice(0, places))
  const sorted = bySeverity(findings)
  const others = sorted.filter(each => !fitting.has(each))
  // Instead of a finding that stands for a single other one, that one itself is listed.
  if (others.length < 2) return sorted

  const more = findingForOthers(others, what)
  return [...sorted.filter(each => fitting.has(each)), { ...more, snippet: more.snippet ?? null }]
}

const bySeverity = (findings: readonly NewFinding[]) =>
  findings.toSorted((one, other) => rankOf(one) - rankOf(other))

/** The finding that stands for all of `others`, which begin with the most severe: "12 more ESLint problems" */
export function findingForOthers(
  others: readonly Pick<NewFinding, 'severity' | 'rule' | 'title'>[],
  noun: string,
): Found {
  const counts = new Map<string, number>()
  for (const { rule, title } of others) {
    const name = rule ?? title
    counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  const mostCommon = [...counts].sort(([, one], [, other]) => other - one).slice(0, RULES_COUNTED)
  return finding({
    severity: others[0]!.severity,
    title: `${others.length} more ${noun}`,
    rule: MORE_RULE,
    snippet: mostCommon.map(([name, count]) => `${String(count).padStart(4)}  ${name}`).join('\n'),
    fixHint:
      'Listed in the check’s report (Output tab). Fix the ones above, then run the check again to see the rest.',
  })
}
