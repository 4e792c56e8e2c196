/** The user’s approval of a stage: of what they see and nothing newer. It leads on to the next stage. */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Stage } from '../../../../main/session/records'
import { hasStageScreen, stagePath } from '../../../ui/format'
import type { StageHandle } from './stage-view'

/** The address without what a screen remembers in it. */
const place = () => window.location.hash.split('?')[0]

/** `approve` sends the mark of what is shown, and tells whether it was taken. */
export function useApprove(
  { markShown }: Pick<StageHandle, 'markShown'>,
  next: Stage | null,
  approve: (mark: string) => Promise<boolean>,
) {
  const navigate = useNavigate()
  const [approving, setApproving] = useState(false)
  return {
    approving,
    async approve() {
      const from = place()
      setApproving(true)
      const mark = await markShown()
      const approved = mark !== null && (await approve(mark))
      setApproving(false)
      // It takes seconds, and who has gone elsewhere meanwhile isn’t fetched back.
      if (approved && place() === from && next && hasStageScreen(next)) await navigate(stagePath(next))
    },
  }
}
