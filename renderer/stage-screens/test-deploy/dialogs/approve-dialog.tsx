/** Approves what answers at the test address, as it is shown. The validation then runs against it. */
import { Check } from 'lucide-react'
import { useState } from 'react'
import type { Stage } from '../../../../main/session/records'
import { pad2 } from '../../../ui/format'
import { Button, Dialog, Field, InlineAlert, Textarea } from '../../../ui/kit'
import type { LoadedStage08 } from '../use-stage08'
import styles from './dialogs.module.css'

const LONGEST_NOTE = 2000

export interface ApproveDialogProps {
  s: LoadedStage08
  next: Stage | null
  onClose: () => void
}

export function ApproveDialog({ s, next, onClose }: ApproveDialogProps) {
  const { environment } = s.state
  const [note, setNote] = useState('')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function approve() {
    setBusy(true)
    setError(null)
    const mark = await s.markShown()
    const refusal = await s.approve(note.trim() || null, mark ?? '')
    setBusy(false)
    if (refusal) setError(refusal.message)
    else onClose()
  }

  return (
    <Dialog
      title="Approve the test deployment"
      subtitle={`${environment.live?.version ?? ''} at ${environment.hostname ?? 'the test address'}`}
      width={480}
      busy={busy}
      onClose={onClose}
      onSubmit={approve}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" icon={Check} loading={busy}>
            {busy ? 'Approving…' : 'Approve'}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        <p>
          {next
            ? `Unlocks stage ${pad2(next.number)} · ${next.name}, which runs against this URL.`
            : 'This is the project’s last stage.'}
        </p>
        <Field label="Note (optional)">
          <Textarea
            autoFocus
            rows={3}
            maxLength={LONGEST_NOTE}
            value={note}
            onChange={event => setNote(event.target.value)}
          />
        </Field>
        {error && !busy && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
