/** The user’s approval of a stage. It counts for what they see and for nothing newer, and leads on to the next stage. */
import { useNavigate } from 'react-router'
import { hasStageScreen, stagePath } from '../../../ui/format'
import { useNeighbours } from './neighbours'
import type { MarkShown, StageHandle } from './stage-view'
import { useUnderWay } from './under-way'

/** The address of the open screen, without the part in which the screen remembers what is open. */
const screenAddress = () => window.location.hash.split('?')[0]

/**
 * `approve` sends the mark of what is shown, and answers whether the approval was taken. `staysOpen` is for a stage that goes on after
 * it, so that the user isn't led to the next one.
 */
export function useApprove(
  { state }: Pick<StageHandle, 'state'>,
  approve: (mark: string) => Promise<boolean>,
  { staysOpen = false } = {},
) {
  const navigate = useNavigate()
  const { next } = useNeighbours()
  const [approving, track] = useUnderWay(`approval:${state?.projectId}:${state?.stage.number}`)
  async function approveShown(markShown: MarkShown) {
    const mark = await markShown
    return mark !== null && (await approve(mark))
  }

  return {
    approving,
    async approve(markShown: MarkShown) {
      const addressBefore = screenAddress()
      const approved = await track(approveShown(markShown))
      // Approving takes seconds, and whoever has gone to another screen meanwhile isn’t taken away from there.
      const isStillHere = screenAddress() === addressBefore
      if (approved && !staysOpen && isStillHere && next && hasStageScreen(next)) {
        await navigate(stagePath(next))
      }
    },
  }
}
