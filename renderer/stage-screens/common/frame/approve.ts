/** The user’s approval of a stage: of what they see and nothing newer. It leads on to the next stage. */
import { useNavigate } from 'react-router'
import { hasStageScreen, stagePath } from '../../../ui/format'
import { useNeighbours } from './neighbours'
import type { MarkShown, StageHandle } from './stage-view'
import { useUnderWay } from './under-way'

/** The address without what a screen remembers in it. */
const place = () => window.location.hash.split('?')[0]

/** `approve` sends the mark of what is shown, and tells whether it was taken. `stays`: the stage goes on after it. */
export function useApprove(
  { state }: Pick<StageHandle, 'state'>,
  approve: (mark: string) => Promise<boolean>,
  { stays = false } = {},
) {
  const navigate = useNavigate()
  const { next } = useNeighbours()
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
      if (approved && !stays && place() === from && next && hasStageScreen(next)) {
        await navigate(stagePath(next))
      }
    },
  }
}
