/** The user’s answers to an agent’s questions. */
import type { Question } from '../../../../common/question-cards'

export const questionLabel = ({ title, question }: Question) => (title ? `${title}: ${question}` : question)

/** In the place of an option: the user’s own answer. */
export const OTHER = -1

/** What the user has said to a question so far. */
export interface QuestionDraft {
  /** Options by their place in the list, in the order in which they were chosen. */
  picked: number[]
  /** For a "rank" question: every option, the most important first. */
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
