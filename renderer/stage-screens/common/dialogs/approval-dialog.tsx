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
  s: Shown<Pick<StageHandle, 'markShown' | 'state'>>
  /** The refusal, or null. */
  approve: (note: string | null, mark: string) => Promise<Failure | null>
  /** Where the note goes. */
  placeholder?: string
}

export function ApprovalDialog({ s, approve, placeholder, children, ...dialog }: ApprovalDialogProps) {
  const { projectId, stage, approves } = s.state
  const [before] = useState(approves)
  const [note, setNote] = useDraft(`approval:${projectId}:${stage.number}`, '')
  const comments = useApi(
    'comments.open',
    async () => ({ ok: true, data: await ask(() => window.plovin!.comments.open(projectId, stage.number)) }),
    [projectId, stage.number],
    { keep: false },
  )
  async function run() {
    const refusal = await approve(note.trim() || null, (await s.markShown()) ?? '')
    if (!refusal) setNote('')
    return refusal
  }
  return (
    <ActionDialog {...dialog} needsServices run={run}>
      {children}
      {/* Behind the dialog, nobody sees it. */}
      {before && approves && before.mark !== approves.mark && (
        <InlineAlert tone="warning">
          {approves.what} changed while this was open. Close this and look at it first.
        </InlineAlert>
      )}
      {comments.data && <OpenComments comments={comments.data} />}
      <OwnCommits view={s.state} />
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
