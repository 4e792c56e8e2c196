/** Why the newest run failed, where this computer has nothing of it to try again: it was another one’s. */
import type { AuthoredView } from '../../../../main/core/bridge/stage-views'
import { InlineAlert } from '../../../ui/kit'

export const FailedElsewhere = ({ state }: { state: Pick<AuthoredView, 'stage' | 'run' | 'error'> }) => {
  const { stage, run, error } = state
  if (error || stage.status !== 'failed' || run?.status !== 'failed' || !run.error?.message) return null
  return (
    <InlineAlert tone="danger" title={`Run #${run.number} failed`}>
      {run.error.message}
    </InlineAlert>
  )
}
