/** Asks before a plan is approved whose assumptions the user hasn’t all confirmed. */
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

/**
 * The mark of what the user saw is settled when the dialog opens, while the list of open
 * assumptions is read from the live plan on every render. Submitting hands that mark to
 * useApprove, whose callback sends it to handle.approve with acknowledge: true and the note. A
 * refusal leaves the dialog open and shows its message; success empties the note’s draft and
 * closes.
 */
interface ApproveDialogProps {
  handle: LoadedStage05
  /** What was on the screen when the user pressed “Approve”. Without it, what is there when the dialog opens counts. */
  shown?: MarkShown
  onClose: () => void
}

export function ApproveDialog({ handle, shown, onClose }: ApproveDialogProps) {
  const { next } = useNeighbours()
  // The initializer runs on the first render only, so a plan that changes under the open dialog
  // doesn’t change the mark that is submitted.
  const [approvedMark] = useState(() => shown ?? handle.markOnScreen())
  const unconfirmed = openAssumptions(handle.state.plan)
  // The project’s ID is part of the key, so a note begun for one project doesn’t turn up in
  // another’s dialog.
  const [note, setNote] = useDraft(`approval:stage05:${handle.state.projectId}`, '')
  const [refusal, setRefusal] = useState<string | null>(null)
  const { approve, approving } = useApprove(handle, async mark => {
    setRefusal(null)
    // A note of nothing but spaces goes out as null.
    const refused = await handle.approve({ acknowledge: true, note: note.trim() || null }, mark)
    if (refused) {
      setRefusal(refused.message)
    } else {
      // Only an approval that went through empties the draft. After a refusal the text stays for
      // the next try.
      setNote('')
      onClose()
    }
    return refused === null
  })
  // The refusal of this dialog’s own attempt comes before an error that the handle already
  // carries.
  const error = refusal ?? handle.error
  const isSingle = unconfirmed.length === 1
  const subject = isSingle ? 'It goes' : 'They go'
  const object = isSingle ? 'it' : 'them'
  const inStage = next ? ` in stage ${pad2(next.number)}` : ''

  return (
    <Dialog
      icon={TriangleAlert}
      iconTone="warning"
      title={`Approve with ${counted(unconfirmed.length, 'unconfirmed assumption')}`}
      subtitle={`${subject} into Build-plan.md with your note, for the coding agent to check before building what depends on ${object}${inStage}.`}
      busy={approving}
      onClose={onClose}
      onSubmit={() => approve(approvedMark)}
      footer={
        <FormButtons busy={approving} onCancel={onClose} cancel={{ icon: X }} icon={Check}>
          Approve Build-plan.md
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <ul className={styles.open}>
          {unconfirmed.map(({ id, text }) => (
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
