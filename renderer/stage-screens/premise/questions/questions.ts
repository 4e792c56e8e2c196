/** What the user has picked and typed for an agent’s questions, and how that becomes the answers that the agent reads. */
import type { Question } from '../../../../common/question-cards'

export const questionLabel = ({ title, question }: Question) => (title ? `${title}: ${question}` : question)

/** Stands for the user’s own answer among the indexes of the options. */
export const OTHER = -1

/** What the user has answered to one question so far. Kept in the browser’s storage until it is sent. */
export interface QuestionDraft {
  /** Indexes of the picked options, or `OTHER`, in the order in which they were picked. */
  picked: number[]
  /** For a "rank" question: the indexes of all options, the most important first. */
  order: number[]
  /** The user’s own answer, besides the options. */
  other: string
  /** The answer to a "text" question. */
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

/** The texts of all picked options, and the user’s own answer if it is picked, too. */
function pickedTexts({ options }: Question, { picked, other }: QuestionDraft): string[] {
  const texts = picked.flatMap(index => options[index] ?? [])
  return picked.includes(OTHER) && other.trim() ? [...texts, `Other: ${other.trim()}`] : texts
}

/** Whether the draft counts as an answer. */
export function answered(question: Question, draft: QuestionDraft): boolean {
  if (question.kind === 'rank') return true
  return question.kind === 'text' ? draft.text.trim() !== '' : pickedTexts(question, draft).length > 0
}

/** The answer as the agent reads it. Null when the question was skipped or not answered. */
export function formatAnswer(question: Question, draft: QuestionDraft): string | null {
  if (draft.skipped || !answered(question, draft)) return null
  if (question.kind === 'text') return draft.text.trim()
  if (question.kind === 'rank') {
    return draft.order.map((option, place) => `${place + 1}. ${question.options[option]}`).join(' · ')
  }
  return pickedTexts(question, draft).join(', ')
}

/** What is picked after a click on an option. In a "multiple" question, a second click takes the option away again. */
export function picksAfter({ kind }: Question, { picked }: QuestionDraft, option: number): number[] {
  if (kind === 'single') return [option]
  return picked.includes(option) ? picked.filter(each => each !== option) : [...picked, option]
}

/** What is picked after the user has typed `text` as an answer of their own: the field counts only while it isn’t empty. */
export function picksWithOwnAnswer({ kind }: Question, { picked }: QuestionDraft, text: string): number[] {
  const pickedOptions = picked.filter(each => each !== OTHER)
  if (!text.trim()) return pickedOptions
  return kind === 'single' ? [OTHER] : [...pickedOptions, OTHER]
}

export function moveItem(order: readonly number[], from: number, to: number): number[] {
  if (to < 0 || to >= order.length) return [...order]
  const newOrder = [...order]
  const moved = newOrder.splice(from, 1)
  newOrder.splice(to, 0, ...moved)
  return newOrder
}
