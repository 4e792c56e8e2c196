/** The dialog in which the user writes the release notes, or has the agent draft them again. */
import { useState } from 'react'
import { Button, Field, Textarea, TextEntry } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import type { ReleaseDialogProps } from './deploy-dialog'
import styles from './dialogs.module.css'

export function NotesDialog({ handle, onClose }: ReleaseDialogProps) {
  const { releaseNotes, draftingNotes } = handle.state
  // The notes as they were when the dialog opened. Somebody else may have them drafted again meanwhile.
  const [initial] = useState({ version: releaseNotes?.version ?? '', body: releaseNotes?.body ?? '' })
  const [version, setVersion] = useState(initial.version)
  const [body, setBody] = useState(initial.body)
  return (
    <ActionDialog
      title="Release notes"
      subtitle="What the people who use the product can do now, one line per change."
      width={520}
      labels={['Save', 'Saving…']}
      disabled={!body.trim()}
      unsaved={body !== initial.body || version !== initial.version}
      footerNote={
        <Button
          variant="ghost"
          className={styles.draft}
          disabled={handle.pending || draftingNotes}
          onClick={async () => {
            await handle.draftNotes()
            onClose()
          }}
        >
          Draft again
        </Button>
      }
      run={() => handle.saveNotes(version.trim() || null, body)}
      onClose={onClose}
    >
      <TextEntry label="Version" placeholder="v1.0.0" value={version} onChange={setVersion} />
      <Field label="Notes" hint="Markdown list">
        <Textarea
          rows={8}
          placeholder="- Members check in at the door in seconds"
          value={body}
          onChange={event => setBody(event.target.value)}
        />
      </Field>
    </ActionDialog>
  )
}
