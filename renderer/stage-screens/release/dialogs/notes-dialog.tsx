/** The release notes as the user writes them, or has them drafted once more. */
import { useState } from 'react'
import { Button, Field, Textarea, TextEntry } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import type { ReleaseDialogProps } from './deploy-dialog'
import styles from './dialogs.module.css'

export function NotesDialog({ handle, onClose }: ReleaseDialogProps) {
  const { releaseNotes, draftingNotes } = handle.state
  // Others may draft them anew meanwhile.
  const [before] = useState({ version: releaseNotes?.version ?? '', body: releaseNotes?.body ?? '' })
  const [version, setVersion] = useState(before.version)
  const [body, setBody] = useState(before.body)
  return (
    <ActionDialog
      title="Release notes"
      subtitle="What the people who use the product can do now, one line per change."
      width={520}
      labels={['Save', 'Saving…']}
      disabled={!body.trim()}
      unsaved={body !== before.body || version !== before.version}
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
