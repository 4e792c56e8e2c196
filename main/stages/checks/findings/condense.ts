// Joins findings of the same rule into one, where a tool reports more than people can read. Such a problem is fixed everywhere at once,
// and dismissed everywhere at once.

import { someOf } from '../../../../common/texts'
import type { NewFinding } from '../records'
import { MAX_FINDINGS } from './cap'
import { fingerprint } from './fingerprint'
import { rankOf } from './words'

/** Findings of these rules are never joined: each is about one place or one test, even where the rule is the same. */
const NEVER_JOINED = /^(?:plovin|test|playwright|script|llm|docker)\b/

/** Makes the finding that stands for this one and others like it. Null: this one always stands alone. */
type Join = (finding: NewFinding) => NewFinding | null

const joined = (finding: NewFinding, title: string, file: string | null): NewFinding | null =>
  finding.rule && !NEVER_JOINED.test(finding.rule)
    ? { ...finding, title, file, line: null, snippet: null }
    : null

/**
 * First, findings are joined within each file. Where that isn't enough, those of all files are. The title is part of the fingerprint, so
 * it has no words that change when somebody edits the code.
 */
const LEVELS: readonly Join[] = [
  finding => joined(finding, `${finding.rule} in several places`, finding.file),
  finding => joined(finding, `${finding.rule} in several files`, null),
]

/**
 * `dismissed` has the fingerprints of dismissed findings. Where people have dismissed a joined finding, the single ones stay dismissed
 * with it, even when so few are left that they wouldn't be joined any more.
 */
export function condense(
  findings: readonly NewFinding[],
  dismissed: ReadonlySet<string>,
): readonly NewFinding[] {
  const isDismissed = (finding: NewFinding | null) => finding !== null && dismissed.has(fingerprint(finding))
  const settled: NewFinding[] = []
  const open: NewFinding[] = []
  for (const finding of findings) {
    const dismissedForm = [finding, ...LEVELS.map(join => join(finding))].find(isDismissed)
    if (dismissedForm) settled.push(dismissedForm)
    else open.push(finding)
  }

  let listed: readonly NewFinding[] = open
  for (const join of LEVELS) {
    if (listed.length > MAX_FINDINGS) listed = joinSame(join, open)
  }
  // Several findings may have become the same joined one, which has no snippet. Others are kept even if they look the same.
  const uniqueSettled = new Map(
    settled.map(finding => [finding.snippet === null ? fingerprint(finding) : finding, finding]),
  )
  return [...uniqueSettled.values(), ...listed]
}

function joinSame(join: Join, findings: readonly NewFinding[]): NewFinding[] {
  const groups = new Map<string, [NewFinding, ...NewFinding[]]>()
  for (const finding of findings) {
    const whole = join(finding)
    const key = whole ? fingerprint(whole) : `${groups.size}`
    const group = groups.get(key)
    if (group) group.push(finding)
    else groups.set(key, [finding])
  }
  return [...groups.values()].map(group => {
    const whole = group.length > 1 && join(group[0])
    if (!whole) return group[0]
    const worst = group.toSorted((one, other) => rankOf(one) - rankOf(other))[0]!
    // The number is in the title of severe problems, and so in the fingerprint: when there is another one, a dismissal no longer fits.
    const title = isSevere(worst) ? `${whole.title} (${group.length})` : whole.title
    return { ...whole, title, severity: worst.severity, fixHint: hintOf(group) }
  })
}

/** A fingerprint without the number of problems in its title, for when any number of them counts as the same finding. */
export const withoutCount = (print: string): string => print.replace(/( in several \w+) \(\d+\)\|/, '$1|')

const isSevere = ({ severity }: NewFinding) => severity === 'critical' || severity === 'high'

const LINES_NAMED = 20

/** "3 times, lines 4, 8, 15. The first: Unexpected var" */
function hintOf(group: readonly [NewFinding, ...NewFinding[]]): string {
  const files = [...new Set(group.map(({ file }) => file ?? ''))]
  const places = files.length > 1 ? `in ${files.length} files: ${someOf(files)}` : linesOf(group)
  return `${group.length} times, ${places}. The first: ${group[0].title}`
}

function linesOf(group: readonly NewFinding[]): string {
  const lines = group.slice(0, LINES_NAMED).map(({ line }) => line)
  return `lines ${lines.join(', ')}${group.length > LINES_NAMED ? '…' : ''}`
}
