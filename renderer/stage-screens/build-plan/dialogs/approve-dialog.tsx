/** The approval of a plan that takes something for granted which the user hasn’t confirmed. */
import { Check, TriangleAlert, X } from 'lucide-react'
import { useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import { useDraft } from '../../../ui/data'
import { counted, pad2 } from '../../../ui/format'
import { Dialog, Field, FormButtons, InlineAlert, Textarea } from '../../../ui/kit'
import { type MarkShown, useApprove, useNeighbours } from '../../common'
import { openAssumptions } from '../plan'
import type { LoadedStage05 } from '../use-stage05'
import styles from './dialogs.module.css'

interface ApproveDialogProps {
  handle: LoadedStage05
  /** What was on the screen when the user began to approve it; else it is what is there now. */
  shown?: MarkShown
  onClose: () => void
}

export function ApproveDialog({ handle, shown: before, onClose }: ApproveDialogProps) {
  const { next } = useNeighbours()
  const [shown] = useState(() => before ?? handle.markOnScreen())
  const open = openAssumptions(handle.state.plan)
  const [note, setNote] = useDraft(`approval:stage05:${handle.state.projectId}`, '')
  const [refusal, setRefusal] = useState<string | null>(null)
  const { approve, approving } = useApprove(handle, async mark => {
    setRefusal(null)
    const refused = await handle.approve({ acknowledge: true, note: note.trim() || null }, mark)
    if (refused) {
      setRefusal(refused.message)
    } else {
      setNote('')
      onClose()
    }
    return refused === null
  })
  const error = refusal ?? handle.error
  const [goes, them] = open.length === 1 ? ['It goes', 'it'] : ['They go', 'them']

  return (
    <Dialog
      icon={TriangleAlert}
      iconTone="warning"
      title={`Approve with ${counted(open.length, 'unconfirmed assumption')}`}
      subtitle={`${goes} into Build-plan.md with your note, for the coding agent to check before building what depends on ${them}${next ? ` in stage ${pad2(next.number)}` : ''}.`}
      busy={approving}
      onClose={onClose}
      onSubmit={() => approve(shown)}
      footer={
        <FormButtons busy={approving} onCancel={onClose} cancel={{ icon: X }} icon={Check}>
          Approve Build-plan.md
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <ul className={styles.open}>
          {open.map(({ id, text }) => (
            <li key={id}>
              <InlineAlert tone="warning">{text}</InlineAlert>
            </li>
          ))}
        </ul>
        <Field label="Approval note" hint="Optional">
          <Textarea
            rows={3}
            maxLength={LONGEST.feedback}
            placeholder="e.g. Staff overview can wait for the multi-tenant decision; build the rest of phase 3 first."
            value={note}
            onChange={event => setNote(event.target.value)}
          />
        </Field>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
