// Asks the person at the window to confirm what somebody else wants to do: an AI teammate, or an assistant in another program.
// Nothing but a person's own click or key can answer.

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

/** "late": nobody has answered in time, or the question was taken back. */
type Reply = 'yes' | 'no' | 'late'

const PATIENCE_MS = 2 * 60_000

/** Settles when the last question has been answered. */
let lastQuestion: Promise<unknown> = Promise.resolve()

/**
 * Asks one question after the other. A function makes its question only when its turn has come, so that it tells how things are
 * by then. When it answers null, there is nothing to ask any more, and the reply is "late".
 */
export function askPerson(question: Question | (() => Promise<Question | null>)): Promise<Reply> {
  const reply = lastQuestion.then(async () => {
    const currentQuestion = typeof question === 'function' ? await question() : question
    return currentQuestion ? ask(currentQuestion) : 'late'
  })
  lastQuestion = reply.catch(() => {})
  return reply
}

async function ask({ title, detail, yes, no, signal }: Question): Promise<Reply> {
  const takenBack = within(PATIENCE_MS, signal)
  if (takenBack.aborted) return 'late'
  const { dialogs, windows } = shell()
  const parent = windows.focused() ?? windows.all()[0] ?? null
  const warning = { message: title, detail, buttons: [no, yes], cancel: 0, signal: takenBack }
  const chosenButton = await dialogs.warn(warning, parent)
  if (chosenButton === 1) return 'yes'
  return takenBack.aborted ? 'late' : 'no'
}
