// Finds the open questions of stage 01, which its screen shows on a card, and matches answers to them.

import { type Question, splitQuestions } from '../../../common/question-cards'
import { fail, ok, type Result } from '../../core/result'
import type { AnswerItem, ConversationEntry } from '../../stages/definition/premise/records'

/** The questions that the agent has asked last, unless the user has said something since. */
export function openQuestions(conversation: readonly ConversationEntry[]): Question[] {
  const lastTurn = conversation.findLast(
    entry =>
      entry.kind === 'user' ||
      entry.kind === 'answers' ||
      (entry.kind === 'assistant' && splitQuestions(entry.text).questions),
  )
  return (lastTurn?.kind === 'assistant' && splitQuestions(lastTurn.text).questions) || []
}

/** Puts each answer under the agent's own question. The question that the other program sends along doesn't count. */
export function answersTo(
  open: readonly Question[],
  answers: readonly Pick<AnswerItem, 'id' | 'answer'>[],
): Result<AnswerItem[]> {
  if (!open.length) return fail('invalid_state', 'No questions wait for answers.')
  const questionsById = new Map(open.map(({ id, question }) => [id, question]))
  const unknown = answers.find(({ id }) => !questionsById.has(id))
  if (unknown) {
    const openList = open.map(({ id, question }) => `${id} (${question})`).join(', ')
    return fail('validation_failed', `Nobody has asked “${unknown.id}”. Open are: ${openList}`)
  }
  return ok(answers.map(({ id, answer }) => ({ id, question: questionsById.get(id) ?? id, answer })))
}
