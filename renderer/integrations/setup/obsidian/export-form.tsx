/** Whether stages copy their documents into the vault, and where to. */
import { useState } from 'react'
import type { ExportSettings } from '../../../../common/connections'
import { Checkbox, TextEntry } from '../../../ui/kit'
import { BreakableText, SetupForm, type SetupFormProps } from '../pieces'

interface ExportFormProps extends Pick<SetupFormProps, 'tool'> {
  saved: ExportSettings
}

export function ExportForm({ saved, tool }: ExportFormProps) {
  const [edited, setEdited] = useState<Partial<ExportSettings>>({})
  const { enabled, folder: typed } = { ...saved, ...edited }
  const folder = typed.trim()
  const changed = enabled !== saved.enabled || (enabled && folder !== saved.folder)
  const target = `${folder.replace(/^\/+|\/+$/g, '') || '…'}/<project>/`
  return (
    <SetupForm
      tool={tool}
      label="Save"
      saving="Saving…"
      unchanged={!changed}
      input={changed && (folder || !enabled) ? { export: { enabled, folder } } : null}
      // The folder is kept in its plain form.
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
