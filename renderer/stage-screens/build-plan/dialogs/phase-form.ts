/** A phase as it is typed into its dialog, and what of it is different. */
import type { PhaseFields } from '../../../../main/stages/build/plan/records'

export interface PhaseForm {
  name: string
  weeks: string
  goal: string
  /** One a line. */
  exitCriteria: string
  /** One a line. */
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

/** Why the form can’t be saved as it is; null: it can. */
/** So many fit into the plan. */
const MOST_LINES = 3

export function problemOf({ name, weeks, exitCriteria, risks }: PhaseForm): string | null {
  const number = Number(weeks)
  if (!name.trim()) return 'The phase needs a name.'
  if (!Number.isInteger(number) || number < 1 || number > 26) return 'A phase takes from 1 to 26 whole weeks.'
  if (linesOf(exitCriteria).length > MOST_LINES) return 'A phase has up to three exit criteria.'
  return linesOf(risks).length > MOST_LINES ? 'A phase has up to three risks.' : null
}

/** Takes a form without a problem. */
export function changesOf(form: PhaseForm, phase: PhaseFields): Partial<PhaseFields> {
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
