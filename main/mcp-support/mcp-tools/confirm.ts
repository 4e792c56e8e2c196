// What can't be taken back is never done because another program says so: the person at this computer is asked first, and
// agrees to just what the question names.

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

/** `read` finds out what it is about when the question opens: others may be asked before. */
export async function confirmDestructive<T>(
  kind: keyof typeof COPY,
  { client, signal }: Call,
  read: () => Promise<Result<T>>,
  words: (about: T) => { title: string; detail: string },
): Promise<Result<T>> {
  const refused = await refuseReviewer()
  if (refused) return refused
  const { yes, no, denied } = COPY[kind]
  let about = TAKEN_BACK as Result<T>
  const answer = await askPerson(async () => {
    if (signal.aborted) return null
    about = await read()
    if (!about.ok) return null
    const { title, detail } = words(about.data)
    const asks = `${quoted(client)} is asking from outside the app. Nothing happens unless you confirm.`
    return { title, detail: `${detail}\n\n${asks}`, yes, no, signal }
  })
  if (!about.ok || answer === 'yes') return about
  return fail('denied_by_user', answer === 'no' ? denied : 'The person did not confirm in time.')
}
