/** Turns a feature into the texts of the dialog’s fields, and what was typed there back into a feature. */

import type { Effort } from '../../../../common/features'
import type {
  DecidedFeature,
  FeatureFields,
  Priority,
} from '../../../../main/stages/definition/features/records'
import { dependencyNames } from '../list/features'

/** Kept in the browser’s storage until it is saved. */
export interface FeatureForm {
  name: string
  description: string
  priority: Priority
  /** The phase’s number. Empty when the feature has none. */
  phase: string
  effort: Effort | null
  /** Names of features or of external services, with commas between them. */
  dependsOn: string
  rationale: string
  /** One criterion on each line. */
  acceptance: string
}

const EMPTY_FORM: FeatureForm = {
  name: '',
  description: '',
  priority: 'should',
  phase: '',
  effort: null,
  dependsOn: '',
  rationale: '',
  acceptance: '',
}

export const formOf = (row: DecidedFeature | null, rows: readonly DecidedFeature[]): FeatureForm =>
  row
    ? {
        name: row.name,
        description: row.description,
        priority: row.priority,
        phase: row.phase === null ? '' : String(row.phase),
        effort: row.effort,
        dependsOn: dependencyNames(row, rows).join(', '),
        rationale: row.rationale ?? '',
        acceptance: row.acceptance.join('\n'),
      }
    : EMPTY_FORM

/** The parts without space around them. Empty ones are left out. */
const splitText = (text: string, separator: string, clean = (part: string) => part) =>
  text
    .split(separator)
    .map(part => clean(part.trim()).trim())
    .filter(Boolean)

/**
 * Splits a text at its commas, but not within a known name that has commas of its own, as "Import, export". At each place
 * the longest known name is taken.
 */
function namesIn(text: string, knownNames: readonly string[]): string[] {
  // Names whose commas are spaced differently get the same key.
  const keyOf = (pieces: readonly string[]) => pieces.join(', ').toLowerCase()
  const namesByKey = new Map(knownNames.map(name => [keyOf(splitText(name, ',')), name]))

  const pieces = splitText(text, ',')
  const names: string[] = []
  while (pieces.length) {
    let length = pieces.length
    while (length > 1 && !namesByKey.has(keyOf(pieces.slice(0, length)))) length--

    const taken = pieces.splice(0, length)
    const knownName = length > 1 ? namesByKey.get(keyOf(taken)) : undefined
    names.push(knownName ?? taken[0]!)
  }
  return names
}

const withoutBullet = (line: string) => line.replace(/^[-*•]/, '')

/** `ownId`: the id of the feature itself, since it can’t depend on itself. Null for a new one. */
export function fieldsOf(
  form: FeatureForm,
  rows: readonly DecidedFeature[],
  ownId: string | null,
): FeatureFields {
  const externalNames = rows.flatMap(({ dependsOn }) => dependsOn)
  const idOf = (name: string) =>
    rows.find(row => row.id !== ownId && row.name.toLowerCase() === name.toLowerCase())?.id ?? name
  return {
    name: form.name.trim(),
    description: form.description.trim(),
    priority: form.priority,
    phase: Number(form.phase) || null,
    effort: form.effort,
    dependsOn: namesIn(form.dependsOn, [...rows.map(({ name }) => name), ...externalNames]).map(idOf),
    rationale: form.rationale.trim() || null,
    acceptance: splitText(form.acceptance, '\n', withoutBullet),
  }
}

/**
 * Whether the list has all that is typed already. That happens when the application ended right after saving, before the
 * draft was dropped.
 */
export function isInList(
  form: FeatureForm,
  rows: readonly DecidedFeature[],
  row: DecidedFeature | null,
): boolean {
  const fields = fieldsOf(form, rows, row?.id ?? null)
  // What was typed into a blank dialog can only have become a feature that the user has added.
  const candidates = row ? [row] : rows.filter(({ added }) => added)
  return candidates.some(candidate => !Object.keys(changes(fields, candidate)).length)
}

/** Only the fields whose values differ from the feature’s. */
export function changes(fields: FeatureFields, row: DecidedFeature): Partial<FeatureFields> {
  const changed = Object.entries(fields).filter(
    ([key, value]) => JSON.stringify(value) !== JSON.stringify(row[key as keyof FeatureFields]),
  )
  return Object.fromEntries(changed)
}
