/** The feedback for a stage’s next run: it goes when a run has taken it, and comes back when that run fails. */
import { useEffect, useEffectEvent } from 'react'
import type { Run } from '../../../../main/session/records'
import { useDraft } from '../../../ui/data'
import { useWorkspace } from '../../../ui/session'

interface Working {
  feedback: string | null
}

/** Beside feedback that an approval has overtaken. */
export const NOT_SENT = 'Not sent. It can go with the next change.'

/** What a failed run was to take into account. */
export function failedFeedback(
  run: Pick<Run, 'status' | 'inputs'> | null,
  working: Working | null,
): string | null {
  const feedback = run?.inputs.params?.feedback
  if (working || run?.status !== 'failed' || typeof feedback !== 'string') return null
  return feedback.trim() || null
}

/** The failed runs whose feedback has come back already: what the user then deletes stays deleted. */
const givenBack = new Set<string>()

export function useFeedbackDraft(key: string, run: Run | null, working: Working | null) {
  const [text, setText] = useDraft(`feedback:${key}`, '')
  const sent = working?.feedback?.trim() || null
  const own = useWorkspace().me?.membership?.id
  // Nobody is given a colleague's words for their own.
  const isOthers = own && run?.triggeredBy && run.triggeredBy !== own
  const lost = isOthers ? null : failedFeedback(run, working)

  const taken = useEffectEvent(() => {
    if (sent && text.trim() === sent) setText('')
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a run that begins takes it
  useEffect(() => taken(), [sent])

  const comesBack = useEffectEvent(() => {
    if (!lost || !run || givenBack.has(run.id)) return
    givenBack.add(run.id)
    if (!text.trim()) setText(lost)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a run that fails gives it back
  useEffect(() => comesBack(), [lost, run?.id])

  return [text, setText] as const
}
