/** The feedback for a stage’s next run: it goes when a run has taken it, and comes back when that run fails. */
import { useEffect, useEffectEvent } from 'react'
import type { Run } from '../../../../main/session/records'
import { useDraft } from '../../../ui/data'
import { useWorkspace } from '../../../ui/session'

interface Working {
  feedback: string | null
}

/** Stands beside feedback that no run has worked on before the result was approved. */
export const NOT_TAKEN = 'Nobody has worked on this. It can go with the next change.'

/** The feedback that a failed run was to take into account. Null: the run hasn't failed, or had none. */
export function failedFeedback(
  run: Pick<Run, 'status' | 'inputs'> | null,
  working: Working | null,
): string | null {
  const feedback = run?.inputs.params?.feedback
  if (working || run?.status !== 'failed' || typeof feedback !== 'string') return null
  return feedback.trim() || null
}

/** The ids of failed runs whose feedback has come back already: what the user then deletes stays deleted. */
const givenBack = new Set<string>()

export function useFeedbackDraft(key: string, run: Run | null, working: Working | null) {
  const [text, setText] = useDraft(`feedback:${key}`, '')
  const feedbackAtWork = working?.feedback?.trim() || null
  const ownMemberId = useWorkspace().me?.membership?.id
  // A colleague's feedback doesn't come back to this user.
  const isOthers = ownMemberId && run?.triggeredBy && run.triggeredBy !== ownMemberId
  const lostFeedback = isOthers ? null : failedFeedback(run, working)

  const clearWhenTaken = useEffectEvent(() => {
    if (feedbackAtWork && text.trim() === feedbackAtWork) setText('')
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a run that begins takes it
  useEffect(() => clearWhenTaken(), [feedbackAtWork])

  const giveBack = useEffectEvent(() => {
    if (!lostFeedback || !run || givenBack.has(run.id)) return
    givenBack.add(run.id)
    if (!text.trim()) setText(lostFeedback)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a run that fails gives it back
  useEffect(() => giveBack(), [lostFeedback, run?.id])

  return [text, setText] as const
}
