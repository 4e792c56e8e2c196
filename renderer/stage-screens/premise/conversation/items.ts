/** Prepares the conversation for being shown: the agent’s questions get their answers, and repeated errors go. */
import { type Question, splitQuestions } from '../../../../common/question-cards'
import type {
  AnswerItem,
  ConversationEntry,
  Stage01Phase,
} from '../../../../main/stages/definition/premise/records'

/** A message of the agent that asks something. */
export interface QuestionItem {
  entry: ConversationEntry
  /** What the message says besides its questions. */
  prose: string
  questions: Question[]
  /** Null until the user has answered. */
  answers: AnswerItem[] | null
}

type ConversationItem = { entry: ConversationEntry; questions?: undefined } | QuestionItem

/** Answers belong to the newest questions before them, unless the user has said something else in between. */
export function pairQuestions(entries: readonly ConversationEntry[]): ConversationItem[] {
  const items: ConversationItem[] = []
  let openQuestions: QuestionItem | null = null
  for (const entry of entries) {
    if (entry.kind === 'answers' && openQuestions) {
      openQuestions.answers = entry.items
      openQuestions = null
      continue
    }
    const { prose, questions } = entry.kind === 'assistant' ? splitQuestions(entry.text) : NO_QUESTIONS
    if (questions) {
      openQuestions = { entry, prose, questions, answers: null }
      items.push(openQuestions)
      continue
    }
    if (entry.kind === 'user') openQuestions = null
    items.push({ entry })
  }
  return items
}

const NO_QUESTIONS = { prose: '', questions: null }

/** The questions that still wait for answers. */
export function pendingQuestions(items: readonly ConversationItem[]): QuestionItem | null {
  const newest = items.findLast(({ entry, questions }) => questions || entry.kind === 'user')
  return newest?.questions && !newest.answers ? newest : null
}

/**
 * Leaves out errors that follow once more right below, be it as the next entry or as the `error` that is shown under the
 * conversation.
 */
export function withoutRepeatedErrors(items: ConversationItem[], error: string | null): ConversationItem[] {
  const errorOf = (item: ConversationItem | undefined) =>
    item?.entry.kind === 'note' && item.entry.tone === 'error' ? item.entry.text : null
  return items.filter((item, index) => {
    const ownError = errorOf(item)
    const nextError = index + 1 < items.length ? errorOf(items[index + 1]) : error
    return ownError === null || ownError !== nextError
  })
}

/** The steps of the stage as the user sees them, each with the phases in which it is the current one. */
export const TRAIL: { label: string; phases: Stage01Phase[] }[] = [
  { label: 'Premise', phases: ['not_started'] },
  { label: 'clarifications', phases: ['answering'] },
  { label: 'brainstorm.md', phases: ['brainstorm_review'] },
  { label: 'SPEC.md', phases: ['spec_questions', 'spec_review', 'approved'] },
]

/** The placeholder that tells what to write in this phase. Null when the agent takes no messages. */
export function composerHint(phase: Stage01Phase, agentName: string): string | null {
  switch (phase) {
    case 'answering':
    case 'spec_questions':
      return `Answer ${agentName}’s questions…`
    case 'brainstorm_review':
      return 'Ask for a change to the brainstorm…'
    case 'spec_review':
      return 'Ask for a change, e.g. “tighten the 90-day metric”'
    default:
      return null
  }
}
