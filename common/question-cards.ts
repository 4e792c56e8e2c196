// The questions that an agent puts at the end of a message, for whoever answers them: the window, or another program.

import { listOf, objectIn } from './json'

const KINDS = ['single', 'multiple', 'rank', 'text'] as const

export interface Question {
  id: string
  title?: string
  question: string
  kind: (typeof KINDS)[number]
  /** None for a "text" question. */
  options: string[]
  /** The user may write an answer that isn’t among the options. */
  other: boolean
  optional: boolean
}

const BLOCK = /```plovin-questions[^\S\n]*\n([\s\S]*?)\n```/

/** The questions of a message, and the text beside them. A block that can’t be read is text like any other. */
export function splitQuestions(text: string): { prose: string; questions: Question[] | null } {
  const plain = { prose: text, questions: null }
  const [block, body] = BLOCK.exec(text) ?? []
  if (block === undefined) return plain
  const questions = listOf(objectIn(body!)?.questions).flatMap((raw, index) => toQuestion(raw, index) ?? [])
  return questions.length ? { prose: text.replace(block, () => '').trim(), questions } : plain
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** Null for a question without a text. */
function toQuestion(raw: unknown, index: number): Question | null {
  const { id, title, question, kind, options, other, optional } = (raw ?? {}) as Record<string, unknown>
  if (!isFilled(question)) return null
  const filledOptions = Array.isArray(options) ? options.filter(isFilled) : []
  const askedKind = KINDS.find(each => each === kind)
  // Nothing can be picked from a question without options.
  const shownKind = askedKind && filledOptions.length ? askedKind : 'text'
  return {
    id: typeof id === 'string' && id ? id : `q${index + 1}`,
    ...(isFilled(title) && { title: title.trim() }),
    question: question.trim(),
    kind: shownKind,
    options: shownKind === 'text' ? [] : filledOptions,
    other: Boolean(other) && (shownKind === 'single' || shownKind === 'multiple'),
    optional: Boolean(optional),
  }
}
