// Decides which of a reviewer's findings keep the stage from being approved, and which are only suggestions.

import type { Found } from '../../../common/records'
import { findingForOthers } from '../../findings/cap'
import { finding as makeFinding } from '../../findings/finding'
import { rankOf } from '../../findings/words'
import type { Suggestion } from '../../records'
import { type ReviewAnswer, type ReviewItem, reviewItem, verdictsOf } from './answer'

/** The most findings of one strict review. */
export const MAX = 25
/** The most new findings of one balanced review. */
export const MAX_BLOCKING = 15
export const MAX_SUGGESTIONS = 12

const FEATURE_KINDS = ['missing', 'partial']
const CODE_KINDS = ['bug', 'security', 'regression']
const BLOCKING_KINDS = [...FEATURE_KINDS, ...CODE_KINDS]
const SERIOUS = ['critical', 'high', 'medium']

/** What a review is about, which follows from its mode and round. */
export interface ReviewRound {
  /** Every finding counts, and each review begins from scratch. */
  isStrict: boolean
  /** The review only looks whether the earlier findings are fixed, and whether the changes since have broken anything. */
  isVerifying: boolean
  /** Whether new findings may still be reported. */
  allowsNew: boolean
  /** Counts from 1. */
  number: number
  /** The open findings of the last review, and those that it had no room for (`waiting`). */
  previous: readonly Found[]
  /** The files that have changed since the last review; null: unknown. */
  changed: ReadonlySet<string> | null
}

export interface Judged {
  /** Earlier findings that are still there, in their old words. */
  open: Found[]
  /** New findings. */
  fresh: Found[]
  /**
   * New findings beyond the most that one review reports. The next one takes them up. Until then they are shown as suggestions, as far as
   * there is room.
   */
  waiting: Found[]
  suggestions: Suggestion[]
}

/** Reasons why an item is only a suggestion. The first one that applies is shown. "%s" stands for the item's severity. */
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
    (_, { isVerifying, changed }) => isVerifying && !changed,
  ],
  [
    'Outside the changes since the last review.',
    ({ file }, { isVerifying, changed }) => isVerifying && !(file && changed?.has(file)),
  ],
  [
    'The review rounds of this iteration are used up: only earlier findings are verified.',
    (_, { allowsNew }) => !allowsNew,
  ],
]

type Classified = { finding: Found; suggestion?: never } | { suggestion: Suggestion; finding?: never }

/** Makes a finding or a suggestion of an item. */
export function classify(item: ReviewItem, round: ReviewRound): Classified {
  const doubt = DOUBTS.find(([, applies]) => applies(item, round))
  if (!doubt) return { finding: findingOf(item, `llm.${item.kind}`) }
  const [reason] = doubt
  return { suggestion: suggestionOf(item, reason.replace('%s', item.severity)) }
}

export function judgeReview(
  answer: ReviewAnswer,
  round: ReviewRound,
  pathIn: (path: string | null) => string | null,
): Judged {
  if (round.isStrict) {
    return { open: [], fresh: strictFindings(answer, pathIn), waiting: [], suggestions: [] }
  }

  const fresh: Found[] = []
  const waiting: Found[] = []
  const suggestions: Suggestion[] = []
  for (const raw of answer.findings) {
    const item = reviewItem(raw, pathIn)
    if (!item) continue
    const { finding, suggestion } = classify(item, round)
    if (suggestion) {
      suggestions.push(suggestion)
    } else if (fresh.length < MAX_BLOCKING) {
      fresh.push(finding)
    } else {
      waiting.push(finding)
      suggestions.push(suggestionOf(item, `Past the ${MAX_BLOCKING} findings a review reports at once.`))
    }
  }
  for (const raw of answer.suggestions) {
    const item = reviewItem(raw, pathIn, { severity: 'low', kind: 'polish' })
    if (item) suggestions.push(suggestionOf(item, 'Suggested by the review.'))
  }

  const verdicts = verdictsOf(answer.verdicts, round.previous.length)
  return {
    open: round.previous.filter((_, index) => verdicts[index] === 'open'),
    fresh,
    waiting,
    suggestions: suggestions.slice(0, MAX_SUGGESTIONS),
  }
}

/** What a review's findings are called together, as in "12 more review notes". */
export const REVIEW_NOTES = 'review notes'

const STRICT_KINDS = [...FEATURE_KINDS, 'bug', 'security']
const STRICT_SEVERITIES = ['high', 'medium', 'low']

/** All findings of a strict review, the most severe first. When they are too many, the last one stands for the others. */
function strictFindings(answer: ReviewAnswer, pathIn: (path: string | null) => string | null): Found[] {
  const findings = answer.findings
    .map(raw => reviewItem(raw, pathIn))
    .filter(item => item !== null)
    .map(item => {
      const severity = STRICT_SEVERITIES.includes(item.severity) ? item.severity : 'medium'
      const kind = STRICT_KINDS.includes(item.kind) ? item.kind : 'gap'
      return findingOf({ ...item, severity }, `llm.${kind}`)
    })
    .sort((one, other) => rankOf(one) - rankOf(other))
  if (findings.length <= MAX) return findings
  return [...findings.slice(0, MAX - 1), findingForOthers(findings.slice(MAX - 1), REVIEW_NOTES)]
}

const findingOf = ({ severity, title, file, line, hint }: ReviewItem, rule: string): Found =>
  makeFinding({ severity, title, file, line, rule, fixHint: hint })

const suggestionOf = ({ severity, title, file, line, hint }: ReviewItem, why: string): Suggestion => ({
  severity,
  title,
  file,
  line,
  hint,
  why,
})
