// The questions of stage 01 that wait for answers, as its screen shows them on a card.

import { type Question, splitQuestions } from '../../../common/question-cards'
import { fail, ok, type Result } from '../../core/result'
import type { AnswerItem, ConversationEntry } from '../../stages/definition/premise/records'

/** What was said or answered after them has closed them. */
export function openQuestions(conversation: readonly ConversationEntry[]): Question[] {
  const newest = conversation.findLast(
    entry =>
      entry.kind === 'user' ||
      entry.kind === 'answers' ||
      (entry.kind === 'assistant' && splitQuestions(entry.text).questions),
  )
  return (newest?.kind === 'assistant' && splitQuestions(newest.text).questions) || []
}

/** The agent reads each answer under the question that it has asked, whatever the other program calls it. */
export function answersTo(
  open: readonly Question[],
  given: readonly Pick<AnswerItem, 'id' | 'answer'>[],
): Result<AnswerItem[]> {
  if (!open.length) return fail('invalid_state', 'No questions wait for answers.')
  const asks = new Map(open.map(({ id, question }) => [id, question]))
  const unknown = given.find(({ id }) => !asks.has(id))
  if (!unknown) return ok(given.map(({ id, answer }) => ({ id, question: asks.get(id) ?? id, answer })))
  const asked = open.map(({ id, question }) => `${id} (${question})`).join(', ')
  return fail('validation_failed', `Nobody has asked “${unknown.id}”. Open are: ${asked}`)
}
