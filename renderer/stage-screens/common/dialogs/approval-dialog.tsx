/** Approves what the stage shows, with a note. */
import { useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { Failure } from '../../../../main/core/result'
import { ask, useApi, useDraft } from '../../../ui/data'
import { Field, InlineAlert, Textarea } from '../../../ui/kit'
import type { Shown, StageHandle } from '../frame/stage-view'
import { OwnCommits } from '../git/own-commits'
import { UnnamedFiles, type UnnamedFilesProps } from '../git/unnamed-files'
import { ActionDialog, type ActionDialogProps } from './action-dialog'
import styles from './dialogs.module.css'
import { OpenComments } from './open-comments'

interface ApprovalDialogProps
  extends Omit<ActionDialogProps, 'run' | 'needsServices'>,
    Pick<UnnamedFilesProps, 'leaveOut'> {
  handle: Shown<Pick<StageHandle, 'state'>>
  /** Sends the approval. Answers why it was refused, or null. */
  approve: (note: string | null, mark: string) => Promise<Failure | null>
  /** Tells in the empty field what becomes of the note. */
  placeholder?: string
}

export function ApprovalDialog({
  handle,
  approve,
  placeholder,
  leaveOut,
  children,
  ...dialog
}: ApprovalDialogProps) {
  const { projectId, stage, approves } = handle.state
  /** What was up for approval when the dialog opened. Only that is approved, since nobody sees what changes behind the dialog. */
  const [seenAtOpening] = useState(approves)
  /** Once the approval is sent, it changes the stage itself: that needs no warning. */
  const [isSent, setSent] = useState(false)
  const isChanged = !isSent && approves !== null && approves.mark !== seenAtOpening?.mark
  const [note, setNote] = useDraft(`approval:${projectId}:${stage.number}`, '')
  // A failure counts as an answer, too: it is shown in place of the comments, and doesn't keep the user from approving.
  const comments = useApi(
    'comments.open',
    async () => ({ ok: true, data: await ask(() => window.plovin!.comments.open(projectId, stage.number)) }),
    [projectId, stage.number],
    { keep: false },
  )

  async function run() {
    setSent(true)
    const refusal = await approve(note.trim() || null, seenAtOpening?.mark ?? '')
    if (refusal) setSent(false)
    else setNote('')
    return refusal
  }

  // It waits for the open comments: a quick click would pass over an objection that is about to show.
  const isDisabled = dialog.disabled || isChanged || !comments.data
  return (
    <ActionDialog {...dialog} disabled={isDisabled} needsServices run={run}>
      {children}
      {isChanged && (
        <InlineAlert tone="warning">
          {approves.what} changed while this was open. Close this and look at it first.
        </InlineAlert>
      )}
      {comments.data && <OpenComments comments={comments.data} />}
      <OwnCommits view={handle.state} />
      <UnnamedFiles view={handle.state} leaveOut={leaveOut} />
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
