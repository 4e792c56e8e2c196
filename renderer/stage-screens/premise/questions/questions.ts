/** The questions that an agent puts at the end of a message, and the user’s answers to them. */

const KINDS = ['single', 'multiple', 'rank', 'text'] as const

export interface Question {
  id: string
  title?: string
  question: string
  kind: (typeof KINDS)[number]
  /** Of a "text" question: none. */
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
  const questions = rawQuestions(body!).flatMap((raw, index) => toQuestion(raw, index) ?? [])
  return questions.length ? { prose: text.replace(block, () => '').trim(), questions } : plain
}

function rawQuestions(body: string): unknown[] {
  try {
    const { questions } = JSON.parse(body)
    return Array.isArray(questions) ? questions : []
  } catch {
    return []
  }
}

const written = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** Null for one that asks nothing. */
export function toQuestion(raw: unknown, index: number): Question | null {
  const { id, title, question, kind, options, other, optional } = (raw ?? {}) as Record<string, unknown>
  if (!written(question)) return null
  const listed = Array.isArray(options) ? options.filter(written) : []
  const known = KINDS.find(each => each === kind)
  const effective = known && listed.length ? known : 'text'
  return {
    id: typeof id === 'string' && id ? id : `q${index + 1}`,
    ...(written(title) && { title: title.trim() }),
    question: question.trim(),
    kind: effective,
    options: effective === 'text' ? [] : listed,
    other: Boolean(other) && (effective === 'single' || effective === 'multiple'),
    optional: Boolean(optional),
  }
}

export const questionLabel = ({ title, question }: Question) => (title ? `${title}: ${question}` : question)

/** In the place of an option: the user’s own answer. */
export const OTHER = -1

/** What the user has said to a question so far. */
export interface QuestionDraft {
  /** Options by their place in the list, in the order in which they were chosen. */
  picked: number[]
  /** Of a "rank" question: every option, the most important first. */
  order: number[]
  other: string
  text: string
  skipped: boolean
}

export const emptyDraft = ({ options }: Question): QuestionDraft => ({
  picked: [],
  order: options.map((_, index) => index),
  other: '',
  text: '',
  skipped: false,
})

/** The options and the own answer that are picked, as texts. */
function pickedTexts({ options }: Question, { picked, other }: QuestionDraft): string[] {
  const texts = picked.flatMap(index => options[index] ?? [])
  return picked.includes(OTHER) && other.trim() ? [...texts, `Other: ${other.trim()}`] : texts
}

export function answered(question: Question, draft: QuestionDraft): boolean {
  if (question.kind === 'rank') return true
  return question.kind === 'text' ? draft.text.trim() !== '' : pickedTexts(question, draft).length > 0
}

/** The answer as the agent reads it; null when there is none. */
export function formatAnswer(question: Question, draft: QuestionDraft): string | null {
  if (draft.skipped || !answered(question, draft)) return null
  if (question.kind === 'text') return draft.text.trim()
  if (question.kind === 'rank') {
    return draft.order.map((option, place) => `${place + 1}. ${question.options[option]}`).join(' · ')
  }
  return pickedTexts(question, draft).join(', ')
}

/** Picks an option, or of a "multiple" question puts it back. */
export function pick({ kind }: Question, { picked }: QuestionDraft, option: number): number[] {
  if (kind === 'single') return [option]
  return picked.includes(option) ? picked.filter(each => each !== option) : [...picked, option]
}

/** What is picked after the own answer has become this text. */
export function pickOther({ kind }: Question, { picked }: QuestionDraft, text: string): number[] {
  const listed = picked.filter(each => each !== OTHER)
  if (!text.trim()) return listed
  return kind === 'single' ? [OTHER] : [...listed, OTHER]
}

export function move(order: readonly number[], from: number, to: number): number[] {
  const next = [...order]
  if (to >= 0 && to < order.length) next.splice(to, 0, ...next.splice(from, 1))
  return next
}
