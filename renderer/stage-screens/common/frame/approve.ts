/** The user’s approval of a stage: of what they see and nothing newer. It leads on to the next stage. */
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Stage } from '../../../../main/session/records'
import { hasStageScreen, stagePath } from '../../../ui/format'
import type { StageHandle } from './stage-view'

/** `approve` sends the mark of what is shown, and tells whether it was taken. */
export function useApprove(
  { markShown }: Pick<StageHandle, 'markShown'>,
  next: Stage | null,
  approve: (mark: string) => Promise<boolean>,
) {
  const navigate = useNavigate()
  const [approving, setApproving] = useState(false)
  // It takes seconds, and who has gone elsewhere meanwhile isn't fetched back.
  const isHere = useRef(false)
  useEffect(() => {
    isHere.current = true
    return () => {
      isHere.current = false
    }
  }, [])
  return {
    approving,
    async approve() {
      setApproving(true)
      const mark = await markShown()
      const approved = mark !== null && (await approve(mark))
      setApproving(false)
      if (approved && isHere.current && next && hasStageScreen(next)) await navigate(stagePath(next))
    },
  }
}
