// Asks the user before something is done that can't be undone, whenever another program wants it. They agree to exactly what the
// question names.

import { fail, type Result } from '../../core/result'
import { askPerson } from '../../core/window'
import { refuseReviewer } from './reviewers'
import { quoted } from './run-tool'
import type { Call } from './tool'

const COPY = {
  approve_stage: { yes: 'Approve', no: 'Deny', denied: 'The person denied the approval.' },
  delete_project: { yes: 'Delete', no: 'Keep', denied: 'The person kept the project.' },
  cancel_run: { yes: 'Cancel run', no: 'Keep running', denied: 'The person kept the run going.' },
  start_iteration: { yes: 'Start anyway', no: 'Not yet', denied: 'The person kept the iteration open.' },
} as const

const TAKEN_BACK = fail('canceled', 'The call was taken back.')

/**
 * Answers the subject that the user has agreed to, or a failure. `read` finds out the subject. It is only called when the question
 * opens, because other questions may have to be answered before.
 */
export async function confirmDestructive<T>(
  kind: keyof typeof COPY,
  { client, signal }: Call,
  read: () => Promise<Result<T>>,
  questionAbout: (subject: T) => { title: string; detail: string },
): Promise<Result<T>> {
  const refused = await refuseReviewer()
  if (refused) return refused
  const { yes, no, denied } = COPY[kind]
  let subject = TAKEN_BACK as Result<T>
  const answer = await askPerson(async () => {
    if (signal.aborted) return null
    subject = await read()
    if (!subject.ok) return null
    const { title, detail } = questionAbout(subject.data)
    const warning = `${quoted(client)} is asking from outside the app. Nothing happens unless you confirm.`
    return { title, detail: `${detail}\n\n${warning}`, yes, no, signal }
  })
  if (!subject.ok || answer === 'yes') return subject
  return fail('denied_by_user', answer === 'no' ? denied : 'The person did not confirm in time.')
}
