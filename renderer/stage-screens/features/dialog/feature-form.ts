/** A feature as it is typed into the dialog, and back. */

import type { Effort } from '../../../../common/features'
import type {
  DecidedFeature,
  FeatureFields,
  Priority,
} from '../../../../main/stages/definition/features/records'
import { dependencyNames } from '../list/features'

export interface FeatureForm {
  name: string
  description: string
  priority: Priority
  /** A number; empty without one. */
  phase: string
  effort: Effort | null
  /** Names, with commas between them. */
  dependsOn: string
  rationale: string
  /** One a line. */
  acceptance: string
}

const NEW: FeatureForm = {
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
    : NEW

const parts = (text: string, between: string, clean = (part: string) => part) =>
  text
    .split(between)
    .map(part => clean(part.trim()).trim())
    .filter(Boolean)

/** A name may have commas of its own, as "Import, export" does: those that are known count before the commas. */
function namesIn(text: string, known: readonly string[]): string[] {
  // However the commas are spaced.
  const spaced = (pieces: readonly string[]) => pieces.join(', ').toLowerCase()
  const names = new Map(known.map(name => [spaced(parts(name, ',')), name]))
  const pieces = parts(text, ',')
  const found: string[] = []
  while (pieces.length) {
    let length = pieces.length
    while (length > 1 && !names.has(spaced(pieces.slice(0, length)))) length--
    const [first = '', ...more] = pieces.splice(0, length)
    found.push(more.length ? (names.get(spaced([first, ...more])) ?? first) : first)
  }
  return found
}

const withoutBullet = (line: string) => line.replace(/^[-*•]/, '')

/** `ownId`: a feature doesn’t depend on itself. */
export function fieldsOf(
  form: FeatureForm,
  rows: readonly DecidedFeature[],
  ownId: string | null,
): FeatureFields {
  const outside = rows.flatMap(({ dependsOn }) => dependsOn)
  const idOf = (name: string) =>
    rows.find(row => row.id !== ownId && row.name.toLowerCase() === name.toLowerCase())?.id ?? name
  return {
    name: form.name.trim(),
    description: form.description.trim(),
    priority: form.priority,
    phase: Number(form.phase) || null,
    effort: form.effort,
    dependsOn: namesIn(form.dependsOn, [...rows.map(({ name }) => name), ...outside]).map(idOf),
    rationale: form.rationale.trim() || null,
    acceptance: parts(form.acceptance, '\n', withoutBullet),
  }
}

/** Whether the list says already what is typed: the application may end before it forgets what was just saved. */
export function isInList(
  form: FeatureForm,
  rows: readonly DecidedFeature[],
  row: DecidedFeature | null,
): boolean {
  const fields = fieldsOf(form, rows, row?.id ?? null)
  const candidates = row ? [row] : rows.filter(({ added }) => added)
  return candidates.some(each => !Object.keys(changes(fields, each)).length)
}

/** What an edit has to say: only the fields that are different now. */
export function changes(fields: FeatureFields, row: DecidedFeature): Partial<FeatureFields> {
  const changed = Object.entries(fields).filter(
    ([key, value]) => JSON.stringify(value) !== JSON.stringify(row[key as keyof FeatureFields]),
  )
  return Object.fromEntries(changed)
}
