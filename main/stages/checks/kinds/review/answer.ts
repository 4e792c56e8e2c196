// Reads the reviewer's answer. It comes from a language model, so each field may be missing or have another form than it was asked for.

import { SEVERITIES } from '../../../../../common/runs'
import { type Fields, jsonAnswer } from '../../../common/json-answer'
import { isObject, oneLine } from '../../../common/text'
import type { Severity } from '../../records'

export interface ReviewAnswer {
  summary: string
  requirements: Fields[]
  verdicts: Fields[]
  findings: unknown[]
  suggestions: unknown[]
  /** The whole answer, as it came. */
  whole: Fields
}

/** A finding or a suggestion of the reviewer. */
export interface ReviewItem {
  title: string
  severity: Severity
  /** "missing", "bug", or any other word that the reviewer uses. */
  kind: string
  /** Whether it has to be fixed before an approval. Null: the reviewer doesn't say. */
  blocking: boolean | null
  file: string | null
  line: number | null
  /** The name of the feature that it is about. */
  requirement: string | null
  hint: string | null
}

/** `isVerifying`: the answer may have verdicts on earlier findings alone. Null: the text has no answer. */
export function parseReview(text: string, isVerifying = false): ReviewAnswer | null {
  const onlyVerifies = ({ findings = null, verdicts }: Fields) =>
    isVerifying && Array.isArray(verdicts) && findings === null
  const isAnswer = (answer: Fields) => Array.isArray(answer.findings) || onlyVerifies(answer)
  const whole = jsonAnswer(text, { isAnswer })
  if (!whole) return null
  const { findings, verdicts } = whole
  return {
    summary: oneLine(whole.summary, Number.POSITIVE_INFINITY),
    requirements: listOf(whole.requirements).filter(isObject),
    verdicts: listOf(verdicts).filter(isObject),
    findings: listOf(findings),
    suggestions: listOf(whole.suggestions),
    whole,
  }
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** In characters. */
const LONGEST = { title: 300, file: 400, requirement: 200, impact: 300, hint: 400 }

/** Reviewers often put the line behind the file: "src/pay.ts:12" */
const WITH_LINE = /^(.+?)(?::(\d+)(?:[:-]\d+)?)?$/

/**
 * Reads one finding or suggestion. `pathIn` turns a path into the repository's own. `usual` has what counts where the reviewer doesn't say.
 * Null: it has no title.
 */
export function reviewItem(
  raw: unknown,
  pathIn: (path: string | null) => string | null,
  usual: { severity: Severity; kind: string } = { severity: 'medium', kind: 'gap' },
): ReviewItem | null {
  const fields = isObject(raw) ? raw : { title: raw }
  const title = oneLine(fields.title, LONGEST.title)
  if (!title) return null

  const { blocking } = fields
  const [, file, lineInFile] = WITH_LINE.exec(oneLine(fields.file, LONGEST.file)) ?? []
  const line = fields.line ?? Number(lineInFile)
  const severity = oneLine(fields.severity, LONGEST.title).toLowerCase()
  const hints = [
    oneLine(fields.impact, LONGEST.impact),
    oneLine(fields.fixHint, LONGEST.hint) || oneLine(fields.hint, LONGEST.hint),
  ]

  return {
    title,
    severity: SEVERITIES.find(each => each === severity) ?? usual.severity,
    kind: oneLine(fields.kind, LONGEST.title).toLowerCase() || usual.kind,
    blocking: typeof blocking === 'boolean' ? blocking : null,
    file: pathIn(file ?? null),
    line: Number.isSafeInteger(line) && Number(line) > 0 ? Number(line) : null,
    requirement:
      oneLine(fields.requirement, LONGEST.requirement) ||
      oneLine(fields.feature, LONGEST.requirement) ||
      null,
    hint: hints.filter(Boolean).join(' — ') || null,
  }
}

/**
 * A verdict for each of the `count` earlier findings. The reviewer knows them as "P1", "P2" and so on. Those that it doesn't call resolved
 * are still open.
 */
export function verdictsOf(verdicts: readonly Fields[], count: number): ('open' | 'resolved')[] {
  const resolved = new Set(
    verdicts
      .filter(({ status }) => status === 'resolved' || status === 'fixed')
      .map(({ id }) => Number(/^P?(\d+)$/i.exec(String(id).trim())?.[1])),
  )
  return Array.from({ length: count }, (_, index) => (resolved.has(index + 1) ? 'resolved' : 'open'))
}
