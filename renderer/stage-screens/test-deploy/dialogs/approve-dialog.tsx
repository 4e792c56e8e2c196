/** Approves the deployment that is live at the test address. The next stage then runs against it. */
import { Check } from 'lucide-react'
import { pad2 } from '../../../ui/format'
import { ApprovalDialog, useNeighbours } from '../../common'
import type { LoadedStage08 } from '../use-stage08'

interface ApproveDialogProps {
  handle: LoadedStage08
  onClose: () => void
}

export function ApproveDialog({ handle, onClose }: ApproveDialogProps) {
  // The last stage has no next one, and the text then says so instead of naming what the approval
  // unlocks.
  const { next } = useNeighbours()
  // Both live and hostname can be null here, so the subtitle falls back to an empty version and to
  // “the test address”. The dialog counts as answered once the stage's status is done.
  const { environment } = handle.state
  return (
    <ApprovalDialog
      handle={handle}
      title="Approve the test deployment"
      subtitle={`${environment.live?.version ?? ''} at ${environment.hostname ?? 'the test address'}`}
      width={480}
      labels={['Approve', 'Approving…']}
      icon={Check}
      isAnswered={handle.state.stage.status === 'done'}
      approve={handle.approve}
      onClose={onClose}
    >
      <p>
        {next
          ? `Unlocks stage ${pad2(next.number)} · ${next.name}, which runs against this URL.`
          : 'This is the project’s last stage.'}
      </p>
    </ApprovalDialog>
  )
}
