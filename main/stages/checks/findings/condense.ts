// Where a tool has more to say than people can read, the same problem in many places is one finding: it is mended at once, and
// decided about at once.

import { someOf } from '../../../../common/texts'
import type { NewFinding } from '../records'
import { MAX_FINDINGS } from './cap'
import { fingerprint } from './fingerprint'
import { rankOf } from './words'

/** These speak of one place each, whatever they have in common. */
const OWN_RULE = /^(?:plovin|test|playwright|script|llm|docker)\b/

type Gather = (finding: NewFinding) => NewFinding | null

const gathered = (finding: NewFinding, title: string, file: string | null): NewFinding | null =>
  finding.rule && !OWN_RULE.test(finding.rule) ? { ...finding, title, file, line: null, snippet: null } : null

/** By file first. It is known by its title, so that says nothing that changes with each edit. */
const LEVELS: readonly Gather[] = [
  finding => gathered(finding, `${finding.rule} in several places`, finding.file),
  finding => gathered(finding, `${finding.rule} in several files`, null),
]

/** `decided`: what has been dismissed, by fingerprint. That goes on to count, also when fewer are left by now. */
export function condensed(found: readonly NewFinding[], decided: ReadonlySet<string>): readonly NewFinding[] {
  const isDecided = (finding: NewFinding | null) => finding !== null && decided.has(fingerprint(finding))
  const settled: NewFinding[] = []
  const open: NewFinding[] = []
  for (const finding of found) {
    const dismissed = [finding, ...LEVELS.map(gather => gather(finding))].find(isDecided)
    if (dismissed) settled.push(dismissed)
    else open.push(finding)
  }
  let listed: readonly NewFinding[] = open
  for (const gather of LEVELS) {
    if (listed.length > MAX_FINDINGS) listed = gatheredBy(gather, open)
  }
  // Each that stands for many stands there once.
  const wholes = new Map(
    settled.map(finding => [finding.snippet === null ? fingerprint(finding) : finding, finding]),
  )
  return [...wholes.values(), ...listed]
}

function gatheredBy(gather: Gather, findings: readonly NewFinding[]): NewFinding[] {
  const groups = new Map<string, [NewFinding, ...NewFinding[]]>()
  for (const finding of findings) {
    const whole = gather(finding)
    const key = whole ? fingerprint(whole) : `${groups.size}`
    const known = groups.get(key)
    if (known) known.push(finding)
    else groups.set(key, [finding])
  }
  return [...groups.values()].map(all => {
    const whole = all.length > 1 && gather(all[0])
    if (!whole) return all[0]
    const worst = all.toSorted((one, other) => rankOf(one) - rankOf(other))[0]!
    // Whoever dismisses errors has seen how many there are: with another one they are asked again.
    const title = isGrave(worst) ? `${whole.title} (${all.length})` : whole.title
    return { ...whole, title, severity: worst.severity, fixHint: hintOf(all) }
  })
}

/** The fingerprint of the same problem, however many there are of it. */
export const withoutCount = (print: string): string => print.replace(/( in several \w+) \(\d+\)\|/, '$1|')

const isGrave = ({ severity }: NewFinding) => severity === 'critical' || severity === 'high'

function hintOf(all: readonly [NewFinding, ...NewFinding[]]): string {
  const files = [...new Set(all.map(({ file }) => file ?? ''))]
  const places =
    files.length > 1
      ? `in ${files.length} files: ${someOf(files)}`
      : `lines ${all
          .slice(0, LINES_NAMED)
          .map(({ line }) => line)
          .join(', ')}${all.length > LINES_NAMED ? '…' : ''}`
  return `${all.length} times, ${places}. The first: ${all[0].title}`
}

const LINES_NAMED = 20
