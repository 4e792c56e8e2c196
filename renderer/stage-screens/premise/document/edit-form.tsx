/** The form in which the user changes a document by hand. Saving makes a new version of it. */
import { Save } from 'lucide-react'
import { Button, InlineAlert, Textarea } from '../../../ui/kit'
import styles from './document-panel.module.css'
import type { Editor } from './use-editor'

interface EditFormProps {
  editor: Editor
  file: string
  /** The number of the document’s newest version. */
  version: number
  approved: boolean
  /** Why nothing can be saved now. Null: it can. */
  unavailable: string | null
}

export function EditForm({ editor, file, version, approved, unavailable }: EditFormProps) {
  const { text, base } = editor.draft!
  const hasConflict = editor.error?.conflict ?? false
  const isSaving = editor.busy === 'saving'
  const nextVersion = `v${base + 1}`
  const staleNote = approved ? '; the stages after this one become stale' : ''
  return (
    <form
      aria-label={`Edit ${file}`}
      className={styles.edit}
      onSubmit={event => {
        event.preventDefault()
        void editor.save()
      }}
    >
      {editor.replacedText !== null && (
        <InlineAlert
          tone="info"
          actions={
            <Button size="sm" onClick={editor.bringBack}>
              Bring it back
            </Button>
          }
        >
          The text that you didn’t save is still here.
        </InlineAlert>
      )}
      <Textarea
        mono
        autoFocus
        aria-label={`${file} (Markdown)`}
        className={styles.text}
        // While the text is opened or saved, whatever is typed would be lost.
        readOnly={editor.busy !== null || unavailable !== null}
        value={text}
        onChange={event => editor.type(event.target.value)}
      />
      {editor.error &&
        (hasConflict ? (
          <InlineAlert
            tone="warning"
            title={`${file} changed while you were editing`}
            actions={
              <Button size="sm" loading={editor.busy === 'opening'} onClick={editor.open}>
                Load v{version}
              </Button>
            }
          >
            v{version} is the current version. Your text wasn’t saved: load v{version} and make your change
            again.
          </InlineAlert>
        ) : (
          <InlineAlert tone="danger">{editor.error.message}</InlineAlert>
        ))}
      <footer className={styles.editFooter}>
        <p className={styles.editNote}>
          {unavailable ?? `Not saved yet: saving makes it ${nextVersion}, by you${staleNote}.`}
        </p>
        <Button variant="ghost" disabled={isSaving} onClick={editor.cancel}>
          Cancel
        </Button>
        <Button
          type="submit"
          // Before the approval, the top bar’s “Save and approve” is the primary button.
          variant={approved ? 'primary' : 'secondary'}
          icon={Save}
          loading={isSaving}
          disabled={!text.trim() || hasConflict || unavailable !== null}
        >
          Save as {nextVersion}
        </Button>
      </footer>
    </form>
  )
}
