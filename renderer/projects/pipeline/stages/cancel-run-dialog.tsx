/** Asks before a run is stopped. */
import { CircleStop } from 'lucide-react'
import type { Run, Stage } from '../../../../main/session/records'
import { useAction } from '../../../ui/data'
import { pad2 } from '../../../ui/format'
import { Button, Dialog, InlineAlert } from '../../../ui/kit'

export interface CancelRunDialogProps {
  stage: Pick<Stage, 'number' | 'name'>
  run: Pick<Run, 'id' | 'number'>
  onClose: () => void
}

export function CancelRunDialog({ stage, run, onClose }: CancelRunDialogProps) {
  const { busy, error, run: act } = useAction<'cancel'>()
  const number = pad2(stage.number)
  const cancel = async () => {
    const result = await act(
      'cancel',
      () => window.plovin!.pipeline.cancelRun(run.id),
      'Couldn’t cancel the run.',
    )
    if (result.ok) onClose()
  }
  return (
    <Dialog
      role="alertdialog"
      size="sm"
      icon={CircleStop}
      iconTone="danger"
      title={`Cancel run #${run.number}?`}
      subtitle={`${number} · ${stage.name}`}
      busy={busy !== null}
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" disabled={busy !== null} onClick={onClose}>
            Keep running
          </Button>
          <Button variant="danger" loading={busy !== null} onClick={cancel}>
            Cancel run
          </Button>
        </>
      }
    >
      <p>
        Stage {number} stops and its output isn’t produced. The stage goes back to not started, and you can
        start it again.
      </p>
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </Dialog>
  )
}
