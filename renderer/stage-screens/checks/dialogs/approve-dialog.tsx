/** Approves the results of the run as they are shown, which merges the stage’s branch. */
import { Check, CircleCheck } from 'lucide-react'
import { useState } from 'react'
import type { Stage } from '../../../../main/session/records'
import type { Stage07View } from '../../../../main/stages/checks/records'
import { pad2 } from '../../../ui/format'
import { Button, Dialog, Field, Icon, InlineAlert, Textarea } from '../../../ui/kit'
import { gateLines } from '../standing'
import type { LoadedStage07 } from '../use-stage07'
import styles from './dialogs.module.css'

const LONGEST_NOTE = 2000

export interface ApproveDialogProps {
  s: LoadedStage07
  next: Stage | null
  onClose: () => void
}

export function ApproveDialog({ s, next, onClose }: ApproveDialogProps) {
  const { state } = s
  const [note, setNote] = useState('')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const held = state.gateReasons.length > 0

  async function approve() {
    if (held) return
    setBusy(true)
    setError(null)
    const mark = await s.markShown()
    const refusal = await s.approve(note.trim() || null, mark ?? '')
    setBusy(false)
    if (refusal) setError(refusal.message)
    else onClose()
  }

  const problem = error ?? state.gateReasons.join(' ')
  return (
    <Dialog
      title="Approve Build-result.md"
      subtitle={subtitleOf(state, next)}
      busy={busy}
      onClose={onClose}
      onSubmit={approve}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" icon={Check} loading={busy} disabled={held && !busy}>
            {busy ? 'Approving…' : 'Approve'}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        <ul aria-label="Run result" className={styles.results}>
          {gateLines(state).map(line => (
            <li key={line}>
              <Icon icon={CircleCheck} className={styles.check} />
              {line}
            </li>
          ))}
        </ul>
        <Field label="Note (optional)">
          <Textarea
            autoFocus
            rows={3}
            maxLength={LONGEST_NOTE}
            placeholder="Goes into Build-result.md and the approval"
            value={note}
            onChange={event => setNote(event.target.value)}
          />
        </Field>
        {problem && !busy && <InlineAlert tone="danger">{problem}</InlineAlert>}
      </div>
    </Dialog>
  )
}

function subtitleOf({ stage, commit, base }: Stage07View, next: Stage | null): string {
  const branch = commit && commit.branch !== base ? commit.branch : 'the stage’s branch'
  const merges = `Approves stage ${pad2(stage.number)} and merges ${branch} into ${base}`
  return next ? `${merges}; ${next.name} (stage ${pad2(next.number)}) can start.` : `${merges}.`
}
