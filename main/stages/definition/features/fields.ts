// Makes clean features of what an agent has written, and clean edits of what a screen has sent.

import { effortOf, fieldsReader, idOf, isObject, oneLine, parseJson, uniqueId } from '../../common/text'
import type { Feature, FeatureDecision, FeatureFields, Priority } from './records'

/** Only what nobody has meant is longer. */
const MAX_FEATURES = 500
const MAX_PHASE = 20
const LONGEST = { id: 64, name: 80, description: 300, text: 600, item: 4000, summary: 2000, featureId: 80 }

/** All of it: what somebody has written down is wanted. Some agents write one text in place of a list. */
const listOf =
  (between: RegExp) =>
  (value: unknown): string[] => {
    const items = Array.isArray(value) ? value : typeof value === 'string' ? value.split(between) : []
    return items.map(item => oneLine(item, LONGEST.item)).filter(Boolean)
  }
const namesIn = listOf(/[,;\n]/)
const sentencesIn = listOf(/\n/)

const PRIORITY_WORDS: [RegExp, Priority][] = [
  [/^must/, 'must'],
  [/^should/, 'should'],
  [/^could/, 'could'],
  [/^(won|willnot)/, 'wont'],
]

/** "Must have", "MUST", "Won’t" */
function priorityOf(value: unknown): Priority | null {
  const letters = typeof value === 'string' ? value.toLowerCase().replace(/[^a-z]/g, '') : ''
  return PRIORITY_WORDS.find(([words]) => words.test(letters))?.[1] ?? null
}

/** "Phase 2" */
function phaseOf(value: unknown): number | null {
  const phase = typeof value === 'string' ? Number(/\d+/.exec(value)?.[0]) : value
  return Number.isInteger(phase) && Number(phase) >= 1 && Number(phase) <= MAX_PHASE ? Number(phase) : null
}

/** Null when a name is missing or a priority can't be read. */
const cleanFields = fieldsReader<FeatureFields>({
  name: value => oneLine(value, LONGEST.name) || undefined,
  description: value => oneLine(value, LONGEST.description),
  priority: value => (value === undefined ? 'should' : (priorityOf(value) ?? undefined)),
  phase: phaseOf,
  effort: effortOf,
  dependsOn: namesIn,
  rationale: value => oneLine(value, LONGEST.text) || null,
  acceptance: sentencesIn,
})

/** An edit as it was asked for. An added feature has no id yet. */
export function cleanDecision(raw: unknown): FeatureDecision | null {
  if (!isObject(raw)) return null
  const featureId = oneLine(raw.featureId, LONGEST.featureId)
  switch (raw.kind) {
    case 'add': {
      const fields = cleanFields(raw.fields)
      return fields && { kind: 'add', fields }
    }
    case 'edit': {
      const fields = cleanFields(raw.fields, true)
      return featureId && fields && Object.keys(fields).length ? { kind: 'edit', featureId, fields } : null
    }
    case 'include': {
      const { included } = raw
      return featureId && typeof included === 'boolean' ? { kind: 'include', featureId, included } : null
    }
    case 'remove':
      return featureId ? { kind: 'remove', featureId } : null
    default:
      return null
  }
}

// ── The agent’s file ─────────────────────────────────────────────────────────────────────────────────────────────

/** Null: this is no feature list. `reserved` are ids that its features can't have. */
export function parseFeatures(
  text: string,
  reserved: ReadonlySet<string>,
): { summary: string | null; features: Feature[] } | null {
  const parsed = parseJson(text)
  const file = Array.isArray(parsed) ? { features: parsed } : parsed
  if (!isObject(file) || !Array.isArray(file.features)) return null
  const taken = new Set(reserved)
  const features = file.features.slice(0, MAX_FEATURES).flatMap((raw): Feature[] => {
    if (!isObject(raw)) return []
    const dependsOn = raw.dependsOn ?? raw.depends_on
    const fields = cleanFields({ ...raw, dependsOn, priority: priorityOf(raw.priority) ?? 'should' })
    if (!fields) return []
    const id = uniqueId(idOf(oneLine(raw.id, LONGEST.id) || fields.name), taken)
    taken.add(id)
    const answers = namesIn(raw.answers)
    return [{ id, ...fields, ...(answers.length && { answers }) }]
  })
  return features.length ? { summary: oneLine(file.summary, LONGEST.summary) || null, features } : null
}
