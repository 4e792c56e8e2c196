// The one question that a person answers for somebody who isn't at the window: a teammate, another assistant. Nothing but a
// person's own click or key answers it.

import { shell } from '../shell'
import { within } from '../time-limit'

interface Question {
  title: string
  detail: string
  yes: string
  no: string
  /** Takes the question back. */
  signal?: AbortSignal
}

const PATIENCE_MS = 2 * 60_000

let before: Promise<unknown> = Promise.resolve()

/**
 * One at a time. "late": nobody has answered, or the question was taken back. One that is made only when its turn has come tells
 * how things are then; null: there is nothing to ask any more.
 */
export function askPerson(
  question: Question | (() => Promise<Question | null>),
): Promise<'yes' | 'no' | 'late'> {
  const answer = before.then(async () => {
    const asked = typeof question === 'function' ? await question() : question
    return asked ? ask(asked) : 'late'
  })
  before = answer.catch(() => {})
  return answer
}

async function ask({ title, detail, yes, no, signal }: Question): Promise<'yes' | 'no' | 'late'> {
  const end = within(PATIENCE_MS, signal)
  if (end.aborted) return 'late'
  const { dialogs, windows } = shell()
  const parent = windows.focused() ?? windows.all()[0] ?? null
  const buttons = [no, yes]
  const chosen = await dialogs.warn({ message: title, detail, buttons, cancel: 0, signal: end }, parent)
  if (chosen === 1) return 'yes'
  return end.aborted ? 'late' : 'no'
}
