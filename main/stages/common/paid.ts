// Keeps an agent's answer on disk until all that follows on it is done: commits, uploads, lines of the log. The user
// has paid for it. When the application is killed in between, whoever asks the same question again gets that answer at
// once.

import { createHash } from 'node:crypto'
import type { AgentTurnResult } from '../../agents'
import { redact } from '../../core/process'
import type { Tree } from '../../git'
import { keptFile } from './kept'
import type { StageRecord } from './record'

interface PaidAnswer {
  /** A digest of the question. */
  question: string
  answer: AgentTurnResult
}

/** What the file holds. */
interface AnswersOnDisk {
  answers: PaidAnswer[]
  /**
   * What lay in the folder after the newest answer of an agent that may change it: the id of a tree in the repository.
   * Null: no such agent has answered.
   */
  files: string | null
}

interface Answers {
  /** Answers that an earlier process was given. Only these are used again: who asks twice in one work wants a new answer. */
  earlier: PaidAnswer[]
  /** Answers that this process was given. */
  own: PaidAnswer[]
  /** As in `AnswersOnDisk`. */
  files: string | null
}

const answersByFile = new Map<string, Answers>()

const fileOf = (record: StageRecord) => keptFile<AnswersOnDisk>('answers', record)

function answersOf(record: StageRecord): Answers {
  const file = fileOf(record)
  const known = answersByFile.get(file.path)
  if (known) return known
  const { answers: earlier = [], files = null } = file.read() ?? {}
  const answers = { earlier, own: [], files }
  answersByFile.set(file.path, answers)
  return answers
}

function writeAnswers(record: StageRecord, { earlier, own, files }: Answers): void {
  // An answer that holds a secret isn't written to disk. With a mark in place of the secret it would be another answer.
  const answers = [...earlier, ...own].filter(({ answer: { text } }) => redact(text) === text)
  if (answers.length) fileOf(record).write({ answers, files })
  else fileOf(record).remove()
}

interface Options {
  /**
   * The folder, when the agent may change it: its answer is of use only as long as the files that it has written are
   * there.
   */
  tree?: Pick<Tree, 'snapshot' | 'hasWorkOf'> | null
  /** Hears an answer that was paid for before. */
  onPaidAnswer?(answer: AgentTurnResult): void
}

/** Asks the agent, unless an earlier process has had the answer already. `question` is all that the answer depends on. */
export async function askOnce<T extends AgentTurnResult>(
  record: StageRecord,
  question: unknown,
  ask: () => Promise<T>,
  { tree, onPaidAnswer }: Options = {},
): Promise<T> {
  const digest = createHash('sha256').update(JSON.stringify(question)).digest('hex')
  const answers = answersOf(record)
  const isForQuestion = ({ question: asked }: PaidAnswer) => asked === digest

  const hasLostFiles = tree && answers.earlier.some(isForQuestion) && !(await hasFiles(tree, answers.files))
  if (hasLostFiles) answers.earlier = []

  const paid = answers.earlier.find(isForQuestion)
  answers.earlier = answers.earlier.filter(each => each !== paid)
  if (paid) onPaidAnswer?.(paid.answer)

  const answer = (paid?.answer as T | undefined) ?? (await ask())
  if (answer.ok) {
    if (tree && !paid) answers.files = await tree.snapshot().catch(() => null)
    answers.own.push({ question: digest, answer })
    writeAnswers(record, answers)
  }
  return answer
}

const hasFiles = async (tree: Pick<Tree, 'hasWorkOf'>, files: string | null): Promise<boolean> =>
  files !== null && tree.hasWorkOf(files).catch(() => false)

/** Deletes the answers when the work that has asked for them is over. From then on, the same question is asked anew. */
export function settleAnswers(record: StageRecord): void {
  const file = fileOf(record)
  if (!answersByFile.get(file.path)?.own.length) return
  answersByFile.delete(file.path)
  file.remove()
}
