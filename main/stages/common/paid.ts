// What an agent has answered, until all that follows on it is done: commits, uploads, what the log tells. The user has paid for it, so
// whoever asks the same after the application was killed has the answer at once.

import { createHash } from 'node:crypto'
import type { AgentTurnResult } from '../../agents'
import { redact } from '../../core/process'
import { keptFile } from './kept'
import type { StageRecord } from './record'

interface Paid {
  /** A digest. */
  question: string
  answer: AgentTurnResult
}

interface Answers {
  /** By an earlier process. Only these are given again: who asks twice in one work wants to know anew. */
  left: Paid[]
  own: Paid[]
}

const known = new Map<string, Answers>()

const fileOf = (r: StageRecord) => keptFile<{ answers: Paid[] }>('answers', r)

function answersOf(r: StageRecord): Answers {
  const file = fileOf(r)
  const answers = known.get(file.path) ?? { left: file.read()?.answers ?? [], own: [] }
  known.set(file.path, answers)
  return answers
}

function keep(r: StageRecord, { left, own }: Answers): void {
  // With a mark in place of a secret's value it would be another answer.
  const answers = [...left, ...own].filter(({ answer: { text } }) => redact(text) === text)
  if (answers.length) fileOf(r).write({ answers })
  else fileOf(r).remove()
}

/** `question`: all that the answer depends on. `isKnown` hears an answer that was paid for before. */
export async function askOnce(
  r: StageRecord,
  question: unknown,
  ask: () => Promise<AgentTurnResult>,
  isKnown?: (answer: AgentTurnResult) => void,
): Promise<AgentTurnResult> {
  const digest = createHash('sha256').update(JSON.stringify(question)).digest('hex')
  const answers = answersOf(r)
  const paid = answers.left.find(each => each.question === digest)
  answers.left = answers.left.filter(each => each !== paid)
  if (paid) isKnown?.(paid.answer)
  const answer = paid?.answer ?? (await ask())
  if (answer.ok) {
    answers.own.push({ question: digest, answer })
    keep(r, answers)
  }
  return answer
}

/** What was asked for with them is done, or has failed: from now on, the same question is a new one. */
export function settleAnswers(r: StageRecord): void {
  const file = fileOf(r)
  if (!known.get(file.path)?.own.length) return
  known.delete(file.path)
  file.remove()
}
