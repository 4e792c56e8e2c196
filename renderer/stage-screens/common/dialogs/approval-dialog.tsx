/** Approves what the stage shows, with a note. */
import { useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { Failure } from '../../../../main/core/result'
import { Field, Textarea } from '../../../ui/kit'
import type { StageHandle } from '../frame/stage-view'
import { ActionDialog, type ActionDialogProps } from './action-dialog'
import styles from './dialogs.module.css'

export interface ApprovalDialogProps extends Omit<ActionDialogProps, 'run' | 'needsServices'> {
  s: Pick<StageHandle, 'markShown'>
  /** The refusal, or null. */
  approve: (note: string | null, mark: string) => Promise<Failure | null>
  /** Where the note goes. */
  placeholder?: string
}

export function ApprovalDialog({ s, approve, placeholder, children, ...dialog }: ApprovalDialogProps) {
  const [note, setNote] = useState('')
  return (
    <ActionDialog
      {...dialog}
      needsServices
      run={async () => approve(note.trim() || null, (await s.markShown()) ?? '')}
    >
      {children}
      <Field label="Note (optional)">
        <Textarea
          autoFocus
          rows={3}
          maxLength={LONGEST.approvalNote}
          placeholder={placeholder}
          className={styles.note}
          value={note}
          onChange={event => setNote(event.target.value)}
        />
      </Field>
    </ActionDialog>
  )
}
