/** Asks why a failed scenario or requirement can be ignored. The approval keeps the note. */
import { LONGEST } from '../../../../common/limits'
import type { WaiverTarget } from '../../../../main/core/bridge/validation'
import { useDraft } from '../../../ui/data'
import { Field, Textarea } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import type { LoadedStage09 } from '../use-stage09'
import styles from './dialogs.module.css'

/**
 * Keyed by every kind of waiver target, so a new kind doesn't compile until it has an example
 * here. The text is a placeholder only: an untouched field still counts as empty and keeps the
 * action disabled.
 */
const EXAMPLE_NOTES: Record<WaiverTarget['kind'], string> = {
  scenario: 'The test account has no book being imported.',
  requirement: 'No step can show the lock screen media controls.',
}

/** What is to be ignored. */
export interface Ignorable extends WaiverTarget {
  title: string
  /** Why it has failed. */
  detail: string | null
}

interface IgnoreDialogProps {
  handle: LoadedStage09
  target: Ignorable
  onClose: () => void
}

export function IgnoreDialog({ handle, target: { kind, id, title, detail }, onClose }: IgnoreDialogProps) {
  // The draft is kept per project and id, so notes for two targets don't mix. The kind isn't part
  // of the key, which therefore relies on scenario and requirement ids being different, as S-01
  // and R-01 are.
  const [note, setNote] = useDraft(`ignore:${handle.state.projectId}:${id}`, '')
  // A note of spaces alone counts as none.
  const trimmedNote = note.trim()

  // A falsy refusal means that the waiver was taken. Only then is the draft emptied, so a refused
  // note stays in the field for another try. The refusal goes back to the dialog as the result of
  // `run`.
  async function ignore() {
    const refusal = await handle.ignore({ kind, id }, trimmedNote)
    if (!refusal) setNote('')
    return refusal
  }

  return (
    <ActionDialog
      title={`Ignore ${id}?`}
      subtitle={`The ${kind} stops holding the approval. Say why: the approval keeps the note, and the team sees it.`}
      width={520}
      labels={[`Ignore ${kind}`, 'Saving…']}
      disabled={!trimmedNote}
      run={ignore}
      onClose={onClose}
    >
      <div className={styles.target}>
        <p>{title}</p>
        {detail && <p className={styles.detail}>{detail}</p>}
      </div>
      <Field label="Why it’s ignored">
        <Textarea
          autoFocus
          rows={3}
          maxLength={LONGEST.dismissal}
          placeholder={EXAMPLE_NOTES[kind]}
          value={note}
          onChange={event => setNote(event.target.value)}
        />
      </Field>
    </ActionDialog>
  )
}
