// What an agent has answered, until all that follows on it is done: commits, uploads, what the log tells. The user has paid for it, so
// whoever asks the same after the application was killed has the answer at once.

import { createHash } from 'node:crypto'
import type { AgentTurnResult } from '../../agents'
import { redact } from '../../core/process'
import type { Tree } from '../../git'
import { keptFile } from './kept'
import type { StageRecord } from './record'

interface Paid {
  /** A digest. */
  question: string
  answer: AgentTurnResult
}

interface Kept {
  answers: Paid[]
  /** What the folder held after the newest answer of an agent that may change it, as a tree of the repository. */
  files: string | null
}

interface Answers extends Pick<Kept, 'files'> {
  /** By an earlier process. Only these are given again: who asks twice in one work wants to know anew. */
  left: Paid[]
  own: Paid[]
}

const answersByFile = new Map<string, Answers>()

const fileOf = (record: StageRecord) => keptFile<Kept>('answers', record)

function answersOf(record: StageRecord): Answers {
  const file = fileOf(record)
  const had = answersByFile.get(file.path)
  if (had) return had
  const { answers: left = [], files = null } = file.read() ?? {}
  const answers = { left, own: [], files }
  answersByFile.set(file.path, answers)
  return answers
}

function keep(record: StageRecord, { left, own, files }: Answers): void {
  // With a mark in place of a secret's value it would be another answer.
  const answers = [...left, ...own].filter(({ answer: { text } }) => redact(text) === text)
  if (answers.length) fileOf(record).write({ answers, files })
  else fileOf(record).remove()
}

interface Options {
  /** Where the agent may change files. What it says of them is true only as long as they are there. */
  tree?: Pick<Tree, 'snapshot' | 'hasWorkOf'> | null
  /** Hears an answer that was paid for before. */
  onPaidAnswer?(answer: AgentTurnResult): void
}

/** `question`: all that the answer depends on. */
export async function askOnce<T extends AgentTurnResult>(
  record: StageRecord,
  question: unknown,
  ask: () => Promise<T>,
  { tree, onPaidAnswer }: Options = {},
): Promise<T> {
  const digest = createHash('sha256').update(JSON.stringify(question)).digest('hex')
  const answers = answersOf(record)
  const isAsked = (each: Paid) => each.question === digest
  if (tree && answers.left.some(isAsked) && !(await isThere(tree, answers.files))) answers.left = []
  const paid = answers.left.find(isAsked)
  answers.left = answers.left.filter(each => each !== paid)
  if (paid) onPaidAnswer?.(paid.answer)
  const answer = (paid?.answer as T | undefined) ?? (await ask())
  if (answer.ok) {
    if (tree && !paid) answers.files = await tree.snapshot().catch(() => null)
    answers.own.push({ question: digest, answer })
    keep(record, answers)
  }
  return answer
}

const isThere = async (tree: Pick<Tree, 'hasWorkOf'>, files: string | null): Promise<boolean> =>
  files !== null && tree.hasWorkOf(files).catch(() => false)

/** What was asked for with them is done, or has failed: from now on, the same question is a new one. */
export function settleAnswers(record: StageRecord): void {
  const file = fileOf(record)
  if (!answersByFile.get(file.path)?.own.length) return
  answersByFile.delete(file.path)
  file.remove()
}
