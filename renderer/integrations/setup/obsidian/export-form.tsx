/** Lets the user choose whether stages copy their documents into the vault, and into which folder. */
import { useState } from 'react'
import type { ExportSettings } from '../../../../common/connections'
import { Checkbox, TextEntry } from '../../../ui/kit'
import { BreakableText, SetupForm, type SetupFormProps } from '../pieces'

interface ExportFormProps extends Pick<SetupFormProps, 'tool'> {
  saved: ExportSettings
}

export function ExportForm({ saved, tool }: ExportFormProps) {
  // Holds only the fields the user has touched. The others keep following `saved`, and clearing
  // the edits shows the saved values again.
  const [edited, setEdited] = useState<Partial<ExportSettings>>({})
  const { enabled, folder: typed } = { ...saved, ...edited }
  const folder = typed.trim()
  // The folder counts only while the export is on, and without surrounding spaces, so adding a
  // space at its end is no change.
  const isChanged = enabled !== saved.enabled || (enabled && folder !== saved.folder)
  // Only for the description: "/Notes/Specs/" shows as "Notes/Specs/<project>/", and an empty
  // folder as "…/<project>/". What is saved keeps its slashes.
  const target = `${folder.replace(/^\/+|\/+$/g, '') || '…'}/<project>/`
  // There is no input while nothing has changed, or while the export is on without a folder.
  // Turning it off needs no folder.
  return (
    <SetupForm
      tool={tool}
      label="Save"
      saving="Saving…"
      unchanged={!isChanged}
      input={isChanged && (folder || !enabled) ? { export: { enabled, folder } } : null}
      // Shows the folder as it was saved, which may be tidier than what was typed.
      onSaved={() => setEdited({})}
    >
      <Checkbox
        label="Export the specs to Obsidian"
        checked={enabled}
        onChange={event => setEdited({ ...edited, enabled: event.target.checked })}
        description={
          enabled ? (
            <>
              Stages that list Obsidian save brainstorm.md, SPEC.md and PRODUCT.md to{' '}
              <BreakableText text={target} />, replacing the previous copy. Agents still only read the vault.
            </>
          ) : (
            'Off: stages only read the vault. On: Plovin saves each stage’s documents into a vault folder.'
          )
        }
      />
      {enabled && (
        <TextEntry
          label="Vault folder"
          placeholder="Plovin"
          value={typed}
          onChange={folder => setEdited({ ...edited, folder })}
        />
      )}
    </SetupForm>
  )
}
