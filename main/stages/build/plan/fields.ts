// Reads the values that an agent has written into the plan file, and the edits that a screen has sent. What is too long
// is cut off.

import { givenText } from '../../../../common/json'
import { fieldsReader, isObject, oneLine } from '../../common/text'
import type { PhaseFields, PlanDecision } from './records'

/** In characters. `given`: an id that a screen has sent. */
export const LONGEST = { id: 48, name: 60, text: 400, given: 80 }
const MAX_WEEKS = 26
const MAX_ITEMS = 6
const MAX_CRITERIA = 3

export const textOf = (value: unknown, longest = LONGEST.text): string | null =>
  oneLine(value, longest) || null

/** A list may also come as a text with one item in each line. */
export function listOf(value: unknown, most = MAX_ITEMS): string[] {
  const lines = typeof value === 'string' ? value.split('\n') : []
  const items = Array.isArray(value) ? value : lines
  return items.flatMap(item => textOf(item) ?? []).slice(0, most)
}

/** Whole weeks: "2-3 weeks" becomes 2. Null: the value has no such number. */
export function weeksOf(value: unknown): number | null {
  const weeks = typeof value === 'string' ? Number(/\d+/.exec(value)?.[0]) : value
  if (typeof weeks !== 'number' || !Number.isFinite(weeks) || weeks < 1) return null
  return Math.min(MAX_WEEKS, Math.round(weeks))
}

/** Reads the fields of a phase. Null when it has no name, or when its weeks can't be read. */
export const cleanFields = fieldsReader<PhaseFields>({
  name: value => oneLine(value, LONGEST.name) || undefined,
  goal: value => textOf(value),
  weeks: value => weeksOf(value) ?? undefined,
  exitCriteria: value => listOf(value, MAX_CRITERIA),
  risks: value => listOf(value, MAX_CRITERIA),
})

const isWholeFrom = (value: unknown, least: number): value is number =>
  Number.isInteger(value) && Number(value) >= least

/** Reads one edit of the plan. Null: it is none. */
export function cleanDecision(raw: unknown): PlanDecision | null {
  if (!isObject(raw)) return null
  const { kind, phase, index, confirmed, fields } = raw
  switch (kind) {
    case 'move': {
      const featureId = givenText(raw.featureId, LONGEST.given)
      return featureId && isWholeFrom(phase, 1) && isWholeFrom(index, 0)
        ? { kind, featureId, phase, index }
        : null
    }
    case 'assumption': {
      const assumptionId = givenText(raw.assumptionId, LONGEST.given)
      return assumptionId && typeof confirmed === 'boolean' ? { kind, assumptionId, confirmed } : null
    }
    case 'phase': {
      const changedFields = cleanFields(fields, { partial: true })
      const hasFields = changedFields !== null && Object.keys(changedFields).length > 0
      return hasFields && isWholeFrom(phase, 1) ? { kind, phase, fields: changedFields } : null
    }
    default:
      return null
  }
}
