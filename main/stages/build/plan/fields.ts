// Makes clean values of what an agent has written into the plan file, and clean edits of what a screen has sent.

import { givenText } from '../../../../common/json'
import { fieldsReader, isObject, oneLine } from '../../common/text'
import type { PhaseFields, PlanDecision } from './records'

export const LONGEST = { id: 48, name: 60, text: 400, given: 80 }
const MAX_WEEKS = 26
const MAX_ITEMS = 6
const MAX_CRITERIA = 3

export const textOf = (value: unknown, longest = LONGEST.text): string | null =>
  oneLine(value, longest) || null

export function listOf(value: unknown, most = MAX_ITEMS): string[] {
  const items = Array.isArray(value) ? value : typeof value === 'string' ? value.split('\n') : []
  return items.flatMap(item => textOf(item) ?? []).slice(0, most)
}

/** "2-3 weeks" is 2. */
export function weeksOf(value: unknown): number | null {
  const weeks = typeof value === 'string' ? Number(/\d+/.exec(value)?.[0]) : value
  return typeof weeks === 'number' && Number.isFinite(weeks) && weeks >= 1
    ? Math.min(MAX_WEEKS, Math.round(weeks))
    : null
}

/** Null when a name is missing or the weeks can't be read. */
export const cleanFields = fieldsReader<PhaseFields>({
  name: value => oneLine(value, LONGEST.name) || undefined,
  goal: value => textOf(value),
  weeks: value => weeksOf(value) ?? undefined,
  exitCriteria: value => listOf(value, MAX_CRITERIA),
  risks: value => listOf(value, MAX_CRITERIA),
})

const isFrom = (value: unknown, least: number): value is number =>
  Number.isInteger(value) && Number(value) >= least

/** Null: it can't be read. */
export function cleanDecision(raw: unknown): PlanDecision | null {
  if (!isObject(raw)) return null
  const { kind, phase, index, confirmed, fields } = raw
  switch (kind) {
    case 'move': {
      const featureId = givenText(raw.featureId, LONGEST.given)
      return featureId && isFrom(phase, 1) && isFrom(index, 0) ? { kind, featureId, phase, index } : null
    }
    case 'assumption': {
      const assumptionId = givenText(raw.assumptionId, LONGEST.given)
      return assumptionId && typeof confirmed === 'boolean' ? { kind, assumptionId, confirmed } : null
    }
    case 'phase': {
      const clean = cleanFields(fields, true)
      return clean && Object.keys(clean).length && isFrom(phase, 1) ? { kind, phase, fields: clean } : null
    }
    default:
      return null
  }
}
