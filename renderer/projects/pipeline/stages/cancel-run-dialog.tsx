/** Asks before a run is stopped. */
import { CircleStop } from 'lucide-react'
import type { Run, Stage } from '../../../../main/session/records'
import { useAction } from '../../../ui/data'
import { pad2 } from '../../../ui/format'
import { ConfirmDialog } from '../../../ui/kit'

interface CancelRunDialogProps {
  stage: Pick<Stage, 'number' | 'name'>
  run: Pick<Run, 'id' | 'number'>
  onClose: () => void
}

/**
 * Stopping the run is left to the main process; the dialog only reports success by closing, and
 * has no callback to pass on a result.
 */
export function CancelRunDialog({ stage, run, onClose }: CancelRunDialogProps) {
  // The action's run is renamed to act because the run to cancel already has that name here.
  const { busy, error, run: act } = useAction<'cancel'>()
  const number = pad2(stage.number)

  // Closes only on success. After a failure the dialog stays open with the error in it, and the
  // user can confirm again or keep the run.
  const cancel = async () => {
    const result = await act(
      'cancel',
      () => window.plovin!.pipeline.cancelRun(run.id),
      'Couldn’t cancel the run.',
    )
    if (result.ok) onClose()
  }

  return (
    <ConfirmDialog
      icon={CircleStop}
      title={`Cancel run #${run.number}?`}
      subtitle={`${number} · ${stage.name}`}
      confirm="Cancel run"
      cancel="Keep running"
      busy={busy !== null}
      error={error}
      onClose={onClose}
      onConfirm={cancel}
    >
      <p>
        Stage {number} stops and its output isn’t produced. The stage goes back to not started, and you can
        start it again.
      </p>
    </ConfirmDialog>
  )
}
