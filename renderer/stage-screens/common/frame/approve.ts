/** The user’s approval of a stage: of what they see and nothing newer. It leads on to the next stage. */
import { useNavigate } from 'react-router'
import type { Stage } from '../../../../main/session/records'
import { hasStageScreen, stagePath } from '../../../ui/format'
import type { MarkShown, StageHandle } from './stage-view'
import { useUnderWay } from './under-way'

/** The address without what a screen remembers in it. */
const place = () => window.location.hash.split('?')[0]

/** `approve` sends the mark of what is shown, and tells whether it was taken. */
export function useApprove(
  { state }: Pick<StageHandle, 'state'>,
  next: Stage | null,
  approve: (mark: string) => Promise<boolean>,
) {
  const navigate = useNavigate()
  const [approving, during] = useUnderWay(`approval:${state?.projectId}:${state?.stage.number}`)
  async function approveShown(shown: MarkShown) {
    const mark = await shown
    return mark !== null && (await approve(mark))
  }
  return {
    approving,
    async approve(shown: MarkShown) {
      const from = place()
      const approved = await during(approveShown(shown))
      // Approving takes seconds, and who has gone elsewhere meanwhile isn’t fetched back.
      if (approved && place() === from && next && hasStageScreen(next)) await navigate(stagePath(next))
    },
  }
}
