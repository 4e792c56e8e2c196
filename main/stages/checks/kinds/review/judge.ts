// Decides what of a review's answer blocks the stage and what is only a suggestion.

import type { Found } from '../../../common/records'
import { findingForOthers } from '../../findings/cap'
import { finding } from '../../findings/finding'
import { rankOf } from '../../findings/words'
import type { Suggestion } from '../../records'
import { type ReviewAnswer, type ReviewItem, reviewItem, verdictsOf } from './answer'

/** New findings of one strict review. */
export const MAX = 25
/** New findings of one balanced review. */
export const MAX_BLOCKING = 15
export const MAX_SUGGESTIONS = 12

const FEATURE_KINDS = ['missing', 'partial']
const CODE_KINDS = ['bug', 'security', 'regression']
const BLOCKING_KINDS = [...FEATURE_KINDS, ...CODE_KINDS]
const SERIOUS = ['critical', 'high', 'medium']

/** What a review is about, which follows from its mode and round. */
export interface ReviewRound {
  /** Everything counts, from scratch. */
  isStrict: boolean
  /** Only the earlier findings, and what has become worse since. */
  isVerifying: boolean
  /** New findings may still be reported. */
  allowsNew: boolean
  number: number
  previous: readonly Found[]
  /** The files that have changed since the last review; null: unknown. */
  changed: ReadonlySet<string> | null
}

export interface Judged {
  /** The earlier findings that are still there, as they were. */
  open: Found[]
  fresh: Found[]
  /** As serious as those, and too many for one review. Until the next one, they are suggestions. */
  waiting: Found[]
  suggestions: Suggestion[]
}

/** Why an item is no finding; the first reason that applies. */
const DOUBTS: readonly [why: string, applies: (item: ReviewItem, round: ReviewRound) => boolean][] = [
  ['Not a failure: an improvement or polish.', ({ kind }) => !BLOCKING_KINDS.includes(kind)],
  ['Low impact (%s).', ({ severity }) => !SERIOUS.includes(severity)],
  ['The review didn’t mark it as blocking.', ({ blocking }) => blocking === false],
  [
    'The review didn’t say it blocks.',
    ({ blocking, severity }) => blocking === null && severity === 'medium',
  ],
  ['No evidence in the code (no file named).', ({ kind, file }) => CODE_KINDS.includes(kind) && !file],
  [
    'Names neither the feature nor the code.',
    ({ kind, file, requirement }) => FEATURE_KINDS.includes(kind) && !file && !requirement,
  ],
  [
    'The changes since the last review are unknown: only its findings are verified.',
    (_, { isVerifying: verifying, changed }) => verifying && !changed,
  ],
  [
    'Outside the changes since the last review.',
    ({ file }, { isVerifying: verifying, changed }) => verifying && !(file && changed?.has(file)),
  ],
  [
    'The review rounds of this iteration are used up: only earlier findings are verified.',
    (_, { allowsNew: allowNew }) => !allowNew,
  ],
]

export function classify(
  item: ReviewItem,
  round: ReviewRound,
): { finding: Found; suggestion?: never } | { suggestion: Suggestion; finding?: never } {
  const doubt = DOUBTS.find(([, applies]) => applies(item, round))
  return doubt
    ? { suggestion: suggestionOf(item, doubt[0].replace('%s', item.severity)) }
    : { finding: findingOf(item, `llm.${item.kind}`) }
}

export function judgeReview(
  answer: ReviewAnswer,
  round: ReviewRound,
  pathIn: (path: string | null) => string | null,
): Judged {
  if (round.isStrict) return { open: [], fresh: strictly(answer, pathIn), waiting: [], suggestions: [] }
  const verdicts = verdictsOf(answer.verdicts, round.previous.length)
  const fresh: Found[] = []
  const waiting: Found[] = []
  const suggestions: Suggestion[] = []
  for (const raw of answer.findings) {
    const item = reviewItem(raw, pathIn)
    if (!item) continue
    const { finding: found, suggestion } = classify(item, round)
    if (suggestion) {
      suggestions.push(suggestion)
    } else if (fresh.length < MAX_BLOCKING) {
      fresh.push(found)
    } else {
      waiting.push(found)
      suggestions.push(suggestionOf(item, `Past the ${MAX_BLOCKING} findings a review reports at once.`))
    }
  }
  for (const raw of answer.suggestions) {
    const item = reviewItem(raw, pathIn, { severity: 'low', kind: 'polish' })
    if (item) suggestions.push(suggestionOf(item, 'Suggested by the review.'))
  }
  return {
    open: round.previous.filter((_, at) => verdicts[at] === 'open'),
    fresh,
    waiting,
    suggestions: suggestions.slice(0, MAX_SUGGESTIONS),
  }
}

/** What a review's findings are together. */
export const REVIEW_NOTES = 'review notes'

const STRICT_KINDS = [...FEATURE_KINDS, 'bug', 'security']
const STRICT_SEVERITIES = ['high', 'medium', 'low']

/** The last of them may stand for more. */
function strictly({ findings }: ReviewAnswer, pathIn: (path: string | null) => string | null): Found[] {
  const found = findings
    .map(raw => reviewItem(raw, pathIn))
    .filter(item => item !== null)
    .map(item => {
      const severity = STRICT_SEVERITIES.includes(item.severity) ? item.severity : 'medium'
      return findingOf({ ...item, severity }, `llm.${STRICT_KINDS.includes(item.kind) ? item.kind : 'gap'}`)
    })
    .sort((one, other) => rankOf(one) - rankOf(other))
  if (found.length <= MAX) return found
  return [...found.slice(0, MAX - 1), findingForOthers(found.slice(MAX - 1), REVIEW_NOTES)]
}

const findingOf = ({ severity, title, file, line, hint }: ReviewItem, rule: string): Found =>
  finding({ severity, title, file, line, rule, fixHint: hint })

const suggestionOf = ({ severity, title, file, line, hint }: ReviewItem, why: string): Suggestion => ({
  severity,
  title,
  file,
  line,
  hint,
  why,
})
