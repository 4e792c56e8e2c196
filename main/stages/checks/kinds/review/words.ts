// How a review is shown: its settings before it begins, its numbers and its one sentence afterwards.

import { plural } from '../../../../../common/amounts'
import type { AgentEngine } from '../../../../agents'
import { countBySeverity, minutesText } from '../../findings/words'
import type { CheckConfig, CheckOutput, CheckStat } from '../../records'
import type { ReviewAnswer } from './answer'
import { type Judged, MAX, MAX_BLOCKING, type ReviewRound } from './judge'

const LONGEST_SUMMARY = 160

export const REVIEW_COMMAND: Record<AgentEngine, string> = {
  claude_code: 'claude -p --output-format stream-json',
  opencode: 'opencode run --format json',
  gemini: 'gemini --prompt "" --output-format stream-json',
}

const modeOf = ({
  isStrict: strict,
  isVerifying: verifying,
  allowsNew: allowNew,
  number: round,
  previous,
}: ReviewRound): string => {
  if (strict) return 'Strict: every finding blocks; each run reviews from scratch'
  if (!verifying) return 'Balanced · round 1: full review; only real failures block'
  const rest = allowNew ? 'regressions in changed files' : 'nothing new blocks'
  return `Balanced · round ${round}: verifies the ${plural(previous.length, 'earlier finding')}; ${rest}`
}

/** `doc` is the name of the features document; null: there is none. */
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

export function summaryOf(answer: ReviewAnswer, judged: Judged, round: ReviewRound): string {
  const { length } = judged.suggestions
  const found = round.isVerifying ? verifySummary(judged, round) : fullSummary(answer, judged)
  return length ? `${found} · ${plural(length, 'suggestion')}` : found
}

function verifySummary({ open, fresh }: Judged, { previous }: ReviewRound): string {
  const { length } = previous
  if (open.length || fresh.length) {
    return [
      open.length && `${open.length} of ${plural(length, 'earlier finding')} still open`,
      fresh.length && plural(fresh.length, 'regression'),
    ]
      .filter(Boolean)
      .join(', ')
  }
  if (!length) return 'No regression since the last review'
  return length === 1 ? 'The earlier finding verified fixed' : `All ${length} earlier findings verified fixed`
}

function fullSummary({ requirements, summary }: ReviewAnswer, { fresh }: Judged): string {
  if (fresh.length) return `${plural(fresh.length, 'finding')} (${countBySeverity(fresh)})`
  const { length } = requirements
  const implemented = having(requirements, 'implemented')
  if (implemented < length) {
    return `${implemented} of ${plural(length, 'feature')} implemented, nothing blocks`
  }
  if (length) return length === 1 ? 'The feature is implemented' : `All ${length} features implemented`
  return summary.slice(0, LONGEST_SUMMARY) || 'No gaps found'
}

const having = (requirements: ReviewAnswer['requirements'], status: string) =>
  requirements.filter(each => each.status === status).length

/** `cost` is null when nobody knows it. */
export function reviewOutput(
  answer: ReviewAnswer,
  judged: Judged,
  round: ReviewRound,
  cost: number | null,
): Pick<CheckOutput, 'stats' | 'suggestions'> {
  const { open, fresh, suggestions } = judged
  const { isStrict: strict, isVerifying: verifying, previous } = round
  const { requirements, summary } = answer
  const stat = (label: string, value: string | number, tone: CheckStat['tone'] = null): CheckStat => ({
    label,
    tone,
    value: String(value),
  })
  const alarming = (label: string, count: number, tone: CheckStat['tone']) =>
    stat(label, count, count ? tone : null)
  const kind = verifying ? 'verification' : 'full review'
  return {
    stats: [
      stat('Review', `${strict ? 'Strict' : `Round ${round.number}`} · ${kind}`),
      ...(verifying
        ? [
            stat('Earlier findings', previous.length),
            stat('Verified fixed', previous.length - open.length, 'success'),
            alarming('Still open', open.length, 'danger'),
            alarming('Regressions', fresh.length, 'danger'),
          ]
        : []),
      ...(!verifying && requirements.length
        ? [
            stat('Features', requirements.length),
            stat('Implemented', having(requirements, 'implemented'), 'success'),
            alarming('Partial', having(requirements, 'partial'), 'warning'),
            alarming('Missing', having(requirements, 'missing'), 'danger'),
          ]
        : []),
      ...(strict ? [] : [stat('Suggestions', suggestions.length)]),
      ...(cost === null ? [] : [stat('Cost', `US$${cost.toFixed(2)}`)]),
      ...(summary ? [stat('Summary', summary)] : []),
    ],
    ...(suggestions.length && { suggestions }),
  }
}
