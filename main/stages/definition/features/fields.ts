// Reads features as an agent has written them, and edits as a screen has sent them. Whatever comes in, what goes out has the
// right form and a length that can be shown.

import { effortOf, fieldsReader, idOf, isObject, oneLine, parseJson, uniqueId } from '../../common/text'
import type { Feature, FeatureDecision, FeatureFields, Priority } from './records'

/** No real list is as long. */
const MAX_FEATURES = 500
const MAX_PHASE = 20
/** In characters. */
const LONGEST = { id: 64, name: 80, description: 300, text: 600, item: 4000, summary: 2000, featureId: 80 }

/** Reads a list of texts. Some agents write one text in its place, which is split at `separator`. */
function textsIn(value: unknown, separator: RegExp): string[] {
  const text = typeof value === 'string' ? value.split(separator) : []
  const items = Array.isArray(value) ? value : text
  return items.map(item => oneLine(item, LONGEST.item)).filter(Boolean)
}
const namesIn = (value: unknown) => textsIn(value, /[,;\n]/)
const sentencesIn = (value: unknown) => textsIn(value, /\n/)

const PRIORITY_WORDS: [RegExp, Priority][] = [
  [/^must/, 'must'],
  [/^should/, 'should'],
  [/^could/, 'could'],
  [/^(won|willnot)/, 'wont'],
]

/** Reads a priority as people and agents write it: "Must have", "MUST", "Won’t". Null: it is none. */
function priorityOf(value: unknown): Priority | null {
  const letters = typeof value === 'string' ? value.toLowerCase().replace(/[^a-z]/g, '') : ''
  return PRIORITY_WORDS.find(([beginning]) => beginning.test(letters))?.[1] ?? null
}

/** Reads the number of a phase, also from "Phase 2". Null: it is none. */
function phaseOf(value: unknown): number | null {
  const phase = typeof value === 'string' ? Number(/\d+/.exec(value)?.[0]) : value
  const isPhase = Number.isInteger(phase) && Number(phase) >= 1 && Number(phase) <= MAX_PHASE
  return isPhase ? Number(phase) : null
}

/** Null when the name is missing or the priority can't be read: anything else has a value to fall back on. */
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

/** Reads one edit. Null: it can't be read. A feature that is to be added has no id yet. */
export function cleanDecision(raw: unknown): FeatureDecision | null {
  if (!isObject(raw)) return null
  const featureId = oneLine(raw.featureId, LONGEST.featureId)
  switch (raw.kind) {
    case 'add': {
      const fields = cleanFields(raw.fields)
      return fields && { kind: 'add', fields }
    }
    case 'edit': {
      const fields = cleanFields(raw.fields, { partial: true })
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

/** Reads the list that the agent has written. Null: the file holds none. `reserved` are ids that its features can't have. */
export function parseFeatures(
  text: string,
  reserved: ReadonlySet<string>,
): { summary: string | null; features: Feature[] } | null {
  const parsed = parseJson(text)
  const file = Array.isArray(parsed) ? { features: parsed } : parsed
  if (!isObject(file) || !Array.isArray(file.features)) return null

  const takenIds = new Set(reserved)
  const features = file.features.slice(0, MAX_FEATURES).flatMap((raw): Feature[] => {
    if (!isObject(raw)) return []
    const dependsOn = raw.dependsOn ?? raw.depends_on
    const priority = priorityOf(raw.priority) ?? 'should'
    const fields = cleanFields({ ...raw, dependsOn, priority })
    if (!fields) return []

    const id = uniqueId(idOf(oneLine(raw.id, LONGEST.id) || fields.name), takenIds)
    takenIds.add(id)
    // Ids of the backlog items that the feature is made for.
    const answers = namesIn(raw.answers)
    return [{ id, ...fields, ...(answers.length && { answers }) }]
  })
  return features.length ? { summary: oneLine(file.summary, LONGEST.summary) || null, features } : null
}
