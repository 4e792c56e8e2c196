/** The conversation as it is shown: each of the agent’s questions together with the answers that it got. */
import { type Question, splitQuestions } from '../../../../common/question-cards'
import type {
  AnswerItem,
  ConversationEntry,
  Stage01Phase,
} from '../../../../main/stages/definition/premise/records'

export interface QuestionItem {
  entry: ConversationEntry
  prose: string
  questions: Question[]
  answers: AnswerItem[] | null
}
type ConversationItem = { entry: ConversationEntry; questions?: undefined } | QuestionItem

/** Answers belong to the newest questions before them, unless the user has said something else in between. */
export function pairQuestions(entries: readonly ConversationEntry[]): ConversationItem[] {
  const items: ConversationItem[] = []
  let waiting: QuestionItem | null = null
  for (const entry of entries) {
    if (entry.kind === 'answers' && waiting) {
      waiting.answers = entry.items
      waiting = null
      continue
    }
    const { prose, questions } = entry.kind === 'assistant' ? splitQuestions(entry.text) : NO_QUESTIONS
    if (questions) {
      waiting = { entry, prose, questions, answers: null }
      items.push(waiting)
      continue
    }
    if (entry.kind === 'user') waiting = null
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

/** An error that stands right above itself, or is shown under the conversation, isn’t said a second time. */
export function withoutRepeated(items: ConversationItem[], error: string | null): ConversationItem[] {
  const errorOf = (item: ConversationItem | undefined) =>
    item?.entry.kind === 'note' && item.entry.tone === 'error' ? item.entry.text : null
  return items.filter((item, index) => {
    const said = errorOf(item)
    const next = index + 1 < items.length ? errorOf(items[index + 1]) : error
    return said === null || said !== next
  })
}

/** What the stage goes through, each step with the phases in which it is the current one. */
export const TRAIL: { label: string; phases: Stage01Phase[] }[] = [
  { label: 'Premise', phases: ['not_started'] },
  { label: 'clarifications', phases: ['answering'] },
  { label: 'brainstorm.md', phases: ['brainstorm_review'] },
  { label: 'SPEC.md', phases: ['spec_questions', 'spec_review', 'approved'] },
]

/** What the user may write in this phase; null: nothing. */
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
