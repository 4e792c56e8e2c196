// The user has an agent fix what the validation has found, or answers the agent's question.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { fail, type Result } from '../../../core/result'
import { no } from '../../common/work'
import { isFixing } from '../memory'
import { refusalOf } from '../record/phase'
import type { Stage09View } from '../records'
import { store } from '../store'
import { noteFix } from './attempt'
import { canFix, startFixing } from './autopilot'
import { addGuidance, autoFixes, openQuestion } from './state'

/** `answer` is the user's answer to the agent's question. Without one, the user has asked for a fix. */
export async function fix(projectId: string, answer?: unknown): Promise<Result<Stage09View>> {
  const isAnswer = answer !== undefined && answer !== null
  const text = givenText(answer, LONGEST.feedback)
  if (isAnswer && !text) return fail('validation_failed', 'Write an answer for the agent.')
  return store.change(
    projectId,
    record => {
      if (isFixing(record)) return fail('busy', 'The agent is already fixing the app.')
      const refused = refusalOf(record)
      if (refused) return no(refused)
      if (!canFix(record)) return no('There’s nothing failing to fix: run the validation first.')
      if (text) {
        const question = openQuestion(record)
        if (!question) return no('The agent isn’t waiting for an answer.')
        addGuidance(projectId, { question: question.text, answer: text })
        noteFix(record, { source: 'user', title: 'You answered', detail: text, outcome: 'answered' })
      }
      autoFixes.reset(projectId)
      return startFixing(record)
    },
    { reload: true },
  )
}
