/** Why the newest run failed, where this computer has nothing of it to try again: it was another one’s. */
import type { AuthoredView } from '../../../../main/core/bridge/stage-view'
import { InlineAlert } from '../../../ui/kit'

interface FailedElsewhereProps {
  state: Pick<AuthoredView, 'stage' | 'run' | 'error' | 'working'>
}

export const FailedElsewhere = ({ state }: FailedElsewhereProps) => {
  const { stage, run, error, working } = state
  // The next run is begun before it has a number of its own.
  if (working || error || stage.status !== 'failed' || run?.status !== 'failed' || !run.error?.message) {
    return null
  }
  return (
    <InlineAlert tone="danger" title={`Run #${run.number} failed`}>
      {run.error.message}
    </InlineAlert>
  )
}
