/** Why the newest run has failed on another computer: this one has nothing of it that could be tried again. */
import type { AuthoredView } from '../../../../main/core/bridge/stage-view'
import { InlineAlert } from '../../../ui/kit'

interface FailedElsewhereProps {
  state: Pick<AuthoredView, 'stage' | 'run' | 'error' | 'working'>
}

export const FailedElsewhere = ({ state }: FailedElsewhereProps) => {
  const { stage, run, error, working } = state
  // While an agent works, `run` may still be the failed one: the next one gets its number only after it has begun.
  if (working || error) return null
  if (stage.status !== 'failed' || run?.status !== 'failed' || !run.error?.message) return null
  return (
    <InlineAlert tone="danger" title={`Run #${run.number} failed`}>
      {run.error.message}
    </InlineAlert>
  )
}
