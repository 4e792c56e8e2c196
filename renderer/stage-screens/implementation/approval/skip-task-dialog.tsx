/** Asks before a task that the agent couldn’t finish is left out of its phase. */
import { SkipForward } from 'lucide-react'
import { useState } from 'react'
import { ConfirmDialog } from '../../../ui/kit'
import { useStageAgent } from '../../common'
import type { LoadedStage06 } from '../use-stage06'
import { taskAt } from '../words'

interface SkipTaskDialogProps {
  handle: LoadedStage06
  phase: number
  task: string
  onClose: () => void
}

/**
 * Closes itself only once the skip has gone through. After a refusal it stays open with the
 * reason, and the user can confirm again or leave.
 */
export function SkipTaskDialog({ handle, phase, task: vaskId, onClose }: SkipTaskDialogProps) {
  const { product } = useStageAgent()
  // One value instead of two flags, so "sent" and "refused" can't hold at once. Sending again
  // clears an old error, because the error is shown only while refused.
  const [request, setRequest] = useState<'none' | 'sent' | 'refused'>('none')
  // The task may not be found in the current view; the title then falls back to "Skip this task?"
  // and the subtitle stays empty.
  const task = taskAt(handle.state, { phase, task: vaskId })
  async function skip() {
    // Set before the wait, so that the dialog is busy while the answer is outstanding.
    setRequest('sent')
    if (await handle.skip(phase, vaskId)) onClose()
    else setRequest('refused')
  }

  const isBusy = request === 'sent'
  return (
    <ConfirmDialog
      icon={SkipForward}
      title={`Skip ${task?.label ?? 'this task'}?`}
      subtitle={task?.title}
      confirm={isBusy ? 'Skipping…' : 'Skip task'}
      confirmIcon={SkipForward}
      busy={isBusy}
      error={request === 'refused' ? handle.error : null}
      onClose={onClose}
      onConfirm={skip}
    >
      <p>
        The task is marked <code>cancelada</code> in VASK and left out of the phase, which can then be
        approved without it. Whatever {product} left uncommitted goes to <code>git stash</code> (bring it back
        with <code>git stash pop</code>), and the next task starts.
      </p>
    </ConfirmDialog>
  )
}
