// Reads what the reviewer has answered. Its words are a model's: whatever isn't plainly an answer isn't one.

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
  /** All of it, as it came. */
  whole: Fields
}

export interface ReviewItem {
  title: string
  severity: Severity
  /** "missing", "bug", or any other word of the reviewer's */
  kind: string
  /** Null: it doesn't say. */
  blocking: boolean | null
  file: string | null
  line: number | null
  /** The feature that it is about. */
  requirement: string | null
  hint: string | null
}

export function parseReview(text: string, verifying = false): ReviewAnswer | null {
  const onlyVerifies = ({ findings = null, verdicts }: Fields) =>
    verifying && Array.isArray(verdicts) && findings === null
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

const LONGEST = { title: 300, file: 400, requirement: 200, impact: 300, hint: 400 }

/** "src/pay.ts:12", which is how evidence is to be named. */
const WITH_LINE = /^(.+?)(?::(\d+)(?:[:-]\d+)?)?$/

/** Null: it has no title. `pathIn` finds the repository's own paths. */
export function reviewItem(
  raw: unknown,
  pathIn: (path: string | null) => string | null,
  usual: { severity: Severity; kind: string } = { severity: 'medium', kind: 'gap' },
): ReviewItem | null {
  const fields = isObject(raw) ? raw : { title: raw }
  const title = oneLine(fields.title, LONGEST.title)
  if (!title) return null
  const { blocking } = fields
  const [, file, inFile] = WITH_LINE.exec(oneLine(fields.file, LONGEST.file)) ?? []
  const line = fields.line ?? Number(inFile)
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

/** One for each earlier finding. What the reviewer doesn't call resolved is still open. */
export function verdictsOf(verdicts: readonly Fields[], count: number): ('open' | 'resolved')[] {
  const resolved = new Set(
    verdicts
      .filter(({ status }) => status === 'resolved' || status === 'fixed')
      .map(({ id }) => Number(/^P?(\d+)$/i.exec(String(id).trim())?.[1])),
  )
  return Array.from({ length: count }, (_, at) => (resolved.has(at + 1) ? 'resolved' : 'open'))
}
