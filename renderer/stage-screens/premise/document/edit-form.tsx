/** Editing a document by hand, into a new version. */
import { Save } from 'lucide-react'
import { Button, InlineAlert, Textarea } from '../../../ui/kit'
import styles from './document-panel.module.css'
import type { Editor } from './use-editor'

interface EditFormProps {
  editor: Editor
  file: string
  /** The newest that there is. */
  version: number
  approved: boolean
  /** Why nothing can be saved now. */
  unavailable: string | null
}

export function EditForm({ editor, file, version, approved, unavailable }: EditFormProps) {
  const { text, base } = editor.draft!
  const conflict = editor.error?.conflict ?? false
  const saving = editor.busy === 'saving'
  const next = `v${base + 1}`
  return (
    <form
      aria-label={`Edit ${file}`}
      className={styles.edit}
      onSubmit={event => {
        event.preventDefault()
        void editor.save()
      }}
    >
      {editor.aside !== null && (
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
        // What is typed now would be lost with the answer.
        readOnly={editor.busy !== null || unavailable !== null}
        value={text}
        onChange={event => editor.type(event.target.value)}
      />
      {editor.error &&
        (conflict ? (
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
          {unavailable ??
            `Not saved yet: saving makes it ${next}, by you${approved ? '; the stages after this one become stale' : ''}.`}
        </p>
        <Button variant="ghost" disabled={saving} onClick={editor.cancel}>
          Cancel
        </Button>
        <Button
          type="submit"
          // Before the approval, that one is blue, and saves too.
          variant={approved ? 'primary' : 'secondary'}
          icon={Save}
          loading={saving}
          disabled={!text.trim() || conflict || unavailable !== null}
        >
          Save as {next}
        </Button>
      </footer>
    </form>
  )
}
