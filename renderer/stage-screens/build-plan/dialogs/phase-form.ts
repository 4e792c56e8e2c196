/** Turns a phase into the texts of the dialog’s fields, checks what was typed, and finds the fields that have changed. */
import type { PhaseFields } from '../../../../main/stages/build/plan/records'

/** Kept in the browser’s storage until it is saved. */
export interface PhaseForm {
  name: string
  weeks: string
  goal: string
  /** One criterion on each line. */
  exitCriteria: string
  /** One risk on each line. */
  risks: string
}

export const formOf = ({ name, weeks, goal, exitCriteria, risks }: PhaseFields): PhaseForm => ({
  name,
  weeks: String(weeks),
  goal: goal ?? '',
  exitCriteria: exitCriteria.join('\n'),
  risks: risks.join('\n'),
})

const linesOf = (text: string) =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)

/** A phase has at most so many exit criteria, and as many risks. */
const MOST_LINES = 3

/** Why the form can’t be saved as it is. Null: it can. */
export function problemOf({ name, weeks, exitCriteria, risks }: PhaseForm): string | null {
  const weekCount = Number(weeks)
  if (!name.trim()) return 'The phase needs a name.'
  if (!Number.isInteger(weekCount) || weekCount < 1 || weekCount > 26) {
    return 'A phase takes from 1 to 26 whole weeks.'
  }
  if (linesOf(exitCriteria).length > MOST_LINES) return 'A phase has up to three exit criteria.'
  return linesOf(risks).length > MOST_LINES ? 'A phase has up to three risks.' : null
}

/** Only the fields whose values differ from the phase’s. The form must have no problem. */
export function changedFields(form: PhaseForm, phase: PhaseFields): Partial<PhaseFields> {
  const fields: PhaseFields = {
    name: form.name.trim(),
    weeks: Number(form.weeks),
    goal: form.goal.trim() || null,
    exitCriteria: linesOf(form.exitCriteria),
    risks: linesOf(form.risks),
  }
  const changed = Object.entries(fields).filter(
    ([key, value]) => JSON.stringify(value) !== JSON.stringify(phase[key as keyof PhaseFields]),
  )
  return Object.fromEntries(changed)
}
