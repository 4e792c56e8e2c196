/** Approves what the stage shows, with a note. */
import { useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { Failure } from '../../../../main/core/result'
import { ask, useApi, useDraft } from '../../../ui/data'
import { Field, InlineAlert, Textarea } from '../../../ui/kit'
import type { Shown, StageHandle } from '../frame/stage-view'
import { OwnCommits } from '../git/own-commits'
import { ActionDialog, type ActionDialogProps } from './action-dialog'
import styles from './dialogs.module.css'
import { OpenComments } from './open-comments'

interface ApprovalDialogProps extends Omit<ActionDialogProps, 'run' | 'needsServices'> {
  handle: Shown<Pick<StageHandle, 'state'>>
  /** The refusal, or null. */
  approve: (note: string | null, mark: string) => Promise<Failure | null>
  /** Where the note goes. */
  placeholder?: string
}

export function ApprovalDialog({ handle, approve, placeholder, children, ...dialog }: ApprovalDialogProps) {
  const { projectId, stage, approves } = handle.state
  /** Behind the dialog, nobody sees what changes: only what was there before is approved. */
  const [seen] = useState(approves)
  /** What changes then is the approval’s own doing. */
  const [isSent, setSent] = useState(false)
  const isChanged = !isSent && approves !== null && approves.mark !== seen?.mark
  const [note, setNote] = useDraft(`approval:${projectId}:${stage.number}`, '')
  const comments = useApi(
    'comments.open',
    async () => ({ ok: true, data: await ask(() => window.plovin!.comments.open(projectId, stage.number)) }),
    [projectId, stage.number],
    { keep: false },
  )
  async function run() {
    setSent(true)
    const refusal = await approve(note.trim() || null, seen?.mark ?? '')
    if (refusal) setSent(false)
    else setNote('')
    return refusal
  }
  // A quick click would pass over an objection that is about to show.
  const held = dialog.disabled || isChanged || !comments.data
  return (
    <ActionDialog {...dialog} disabled={held} needsServices run={run}>
      {children}
      {isChanged && (
        <InlineAlert tone="warning">
          {approves.what} changed while this was open. Close this and look at it first.
        </InlineAlert>
      )}
      {comments.data && <OpenComments comments={comments.data} />}
      <OwnCommits view={handle.state} />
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
