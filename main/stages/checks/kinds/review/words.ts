// The texts and figures that people see of an LLM review: its settings, its summary, and its statistics.

import { plural } from '../../../../../common/amounts'
import type { AgentEngine } from '../../../../agents'
import { countBySeverity, minutesText } from '../../findings/words'
import type { CheckConfig, CheckOutput, CheckStat } from '../../records'
import type { ReviewAnswer } from './answer'
import { type Judged, MAX, MAX_BLOCKING, type ReviewRound } from './judge'

/**
 * Applies only where fullSummary falls back on the answer's own text. The 'Summary' statistic
 * shows that text uncut.
 */
const LONGEST_SUMMARY = 160

export const REVIEW_COMMAND: Record<AgentEngine, string> = {
  claude_code: 'claude -p --output-format stream-json',
  opencode: 'opencode run --format json',
  gemini: 'gemini --prompt "" --output-format stream-json',
}

/**
 * Strict is tested first, so a strict round reads the same whatever its number and its earlier
 * findings. Only a balanced round that verifies uses `number`, `previous` and `allowsNew`: round 2
 * with 3 earlier findings gives "Balanced · round 2: verifies the 3 earlier findings; …".
 */
function modeOf({ isStrict, isVerifying, allowsNew, number, previous }: ReviewRound): string {
  if (isStrict) return 'Strict: every finding blocks; each run reviews from scratch'
  if (!isVerifying) return 'Balanced · round 1: full review; only real failures block'
  const newFindings = allowsNew ? 'regressions in changed files' : 'nothing new blocks'
  return `Balanced · round ${number}: verifies the ${plural(previous.length, 'earlier finding')}; ${newFindings}`
}

/** `doc` is the name of the features document. Null: there is none. */
export const reviewSettings = (
  round: ReviewRound,
  doc: string | null,
  timeoutMs: number,
): CheckConfig['settings'] => [
  { label: 'Compares', value: doc ? `The code vs ${doc}` : 'The code vs the specs it finds' },
  { label: 'Mode', value: modeOf(round) },
  {
    label: 'Findings',
    value: round.isStrict
      ? `At most ${MAX}: missing/partial features, broken flows, logic security`
      : `At most ${MAX_BLOCKING}, with evidence: a must-have feature missing or partial, a broken flow, a security hole, a regression`,
  },
  { label: 'Time limit', value: minutesText(timeoutMs) },
]

/**
 * Judged findings decide the text, in one of two wordings. Suggestions are only appended, so they
 * never change what comes before the dot: "No gaps found · 2 suggestions".
 */
export function summaryOf(answer: ReviewAnswer, judged: Judged, round: ReviewRound): string {
  const summary = round.isVerifying ? verifySummary(judged, round) : fullSummary(answer, judged)
  const suggestionCount = judged.suggestions.length
  return suggestionCount ? `${summary} · ${plural(suggestionCount, 'suggestion')}` : summary
}

/**
 * With 3 earlier findings, 1 of them open and 2 fresh ones, this gives "1 of 3 earlier findings
 * still open, 2 regressions". A count of zero leaves a 0 in the list, which the filter drops
 * together with its comma.
 */
function verifySummary({ open, fresh }: Judged, { previous }: ReviewRound): string {
  const count = previous.length
  if (open.length || fresh.length) {
    return [
      open.length && `${open.length} of ${plural(count, 'earlier finding')} still open`,
      fresh.length && plural(fresh.length, 'regression'),
    ]
      .filter(Boolean)
      .join(', ')
  }
  // Here nothing is open or fresh. Without this line, a round with no earlier findings would claim
  // that "All 0 earlier findings" were fixed.
  if (!count) return 'No regression since the last review'
  return count === 1 ? 'The earlier finding verified fixed' : `All ${count} earlier findings verified fixed`
}

/**
 * The order of the cases matters: fresh findings outrank the feature counts, and the answer's own
 * summary is used only when it lists no requirements.
 */
function fullSummary({ requirements, summary }: ReviewAnswer, { fresh }: Judged): string {
  if (fresh.length) return `${plural(fresh.length, 'finding')} (${countBySeverity(fresh)})`
  const count = requirements.length
  const implemented = countByStatus(requirements, 'implemented')
  // Since `fresh` is empty by now, the text can say that nothing blocks. Of 5 features with 1
  // partial, it says "4 of 5 features implemented, nothing blocks". Without requirements, 0 < 0 is
  // false and the code goes on.
  if (implemented < count) {
    return `${implemented} of ${plural(count, 'feature')} implemented, nothing blocks`
  }
  if (count) return count === 1 ? 'The feature is implemented' : `All ${count} features implemented`
  return summary.slice(0, LONGEST_SUMMARY) || 'No gaps found'
}

/**
 * Compares the status exactly, so a requirement with any other status still counts in the total
 * but not here.
 */
const countByStatus = (requirements: ReviewAnswer['requirements'], status: string) =>
  requirements.filter(requirement => requirement.status === status).length

/** `cost` is in US dollars. Null: unknown. */
export function reviewOutput(
  answer: ReviewAnswer,
  judged: Judged,
  round: ReviewRound,
  cost: number | null,
): Pick<CheckOutput, 'stats' | 'suggestions'> {
  const { suggestions } = judged
  const mode = round.isStrict ? 'Strict' : `Round ${round.number}`
  const kind = round.isVerifying ? 'verification' : 'full review'
  // The parts that don't apply are spread as empty lists, so their rows are missing instead of
  // blank. A cost of 0 is still shown, as only null hides it. Without suggestions, the
  // `suggestions` key is left out altogether.
  return {
    stats: [
      stat('Review', `${mode} · ${kind}`),
      ...(round.isVerifying ? verifyStats(judged, round) : featureStats(answer)),
      ...(round.isStrict ? [] : [stat('Suggestions', suggestions.length)]),
      ...(cost === null ? [] : [stat('Cost', `US$${cost.toFixed(2)}`)]),
      ...(answer.summary ? [stat('Summary', answer.summary)] : []),
    ],
    ...(suggestions.length && { suggestions }),
  }
}

/**
 * The fixed ones are calculated, not counted: 3 earlier findings with 1 open make 2 fixed. This is
 * right only while `open` holds nothing but earlier findings.
 */
const verifyStats = ({ open, fresh }: Judged, { previous }: ReviewRound): CheckStat[] => [
  stat('Earlier findings', previous.length),
  stat('Verified fixed', previous.length - open.length, 'success'),
  alarmingStat('Still open', open.length, 'danger'),
  alarmingStat('Regressions', fresh.length, 'danger'),
]

/**
 * No requirements means no rows, rather than four zeros.
 */
const featureStats = ({ requirements }: ReviewAnswer): CheckStat[] =>
  requirements.length
    ? [
        stat('Features', requirements.length),
        stat('Implemented', countByStatus(requirements, 'implemented'), 'success'),
        alarmingStat('Partial', countByStatus(requirements, 'partial'), 'warning'),
        alarmingStat('Missing', countByStatus(requirements, 'missing'), 'danger'),
      ]
    : []

const stat = (label: string, value: string | number, tone: CheckStat['tone'] = null): CheckStat => ({
  label,
  tone,
  value: String(value),
})

/** Coloured only when there are any. */
const alarmingStat = (label: string, count: number, tone: CheckStat['tone']): CheckStat =>
  stat(label, count, count ? tone : null)
