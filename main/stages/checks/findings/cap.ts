// Only so many findings of a check are listed. One more stands for the others.

import type { NewFinding } from '../records'
import { finding } from './finding'
import { MORE_RULE } from './rules'
import { rankOf } from './words'

export const MAX_FINDINGS = 40
const RULES_COUNTED = 8

/** `what` they are together: "ESLint problems". The most severe first. */
export function cap(findings: readonly NewFinding[], what: string, most = MAX_FINDINGS): NewFinding[] {
  const sorted = [...findings].sort((one, other) => rankOf(one) - rankOf(other))
  if (sorted.length <= most) return sorted
  const rest = sorted.slice(most - 1)
  const counts = new Map<string, number>()
  for (const { rule, title } of rest) counts.set(rule ?? title, (counts.get(rule ?? title) ?? 0) + 1)
  const common = [...counts].sort(([, one], [, other]) => other - one).slice(0, RULES_COUNTED)
  const more = finding({
    severity: rest[0]!.severity,
    title: `${rest.length} more ${what}`,
    rule: MORE_RULE,
    snippet: common.map(([rule, count]) => `${String(count).padStart(4)}  ${rule}`).join('\n'),
    fixHint:
      'Listed in the check’s report (Output tab). Fix the ones above, then run the check again to see the rest.',
  })
  return [...sorted.slice(0, most - 1), { ...more, snippet: more.snippet ?? null }]
}
