/** The form for the workspace's name, with the id that support asks for. */
import { Check, Copy } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { WorkspaceRecord } from '../../../main/session/account-records'
import { useCopied } from '../../ui/data'
import { relativeTime } from '../../ui/format'
import { Button, Field, Input, SettingsSection } from '../../ui/kit'
import styles from './workspace.module.css'

/**
 * Takes the fields of the workspace directly as props, so the parent can spread a record into the
 * form.
 */
interface GeneralProps extends Omit<WorkspaceRecord, 'kind'> {
  canEdit: boolean
  saving: boolean
  /**
   * Gets the name as it was typed, with any spaces around it.
   */
  onSave: (name: string) => void
}

export function General({ name, id, updatedAt, updatedBy, canEdit, saving, onSave }: GeneralProps) {
  // The name prop only fills the field at first. A later change of the prop leaves the typed text
  // alone, so nothing the user is typing gets lost.
  const [typedName, setTypedName] = useState(name)
  // Spaces around the name don't count: with the name "Halden", typing " Halden " is no change. A
  // blank field isn't one either, so the name can't be emptied. Once a save brings the new name in
  // as the prop, this turns false again.
  const isChanged = typedName.trim() !== '' && typedName.trim() !== name
  const { copied, copy } = useCopied()
  // Empty when nobody is known, so that the line ends after the time, as in "Last changed 2 days
  // ago".
  const changedBy = updatedBy?.displayName ? ` by ${updatedBy.displayName}` : ''

  // Stops the browser from sending the form itself, which would load the page anew.
  function submit(event: FormEvent) {
    event.preventDefault()
    // Repeats the conditions of the button and adds saving, so that submitting again during a save
    // doesn't send the name twice.
    if (canEdit && isChanged && !saving) onSave(typedName)
  }

  return (
    <SettingsSection
      title="General"
      description="How this workspace shows up in the app and in the Plovin Platform."
    >
      <form className={styles.general} onSubmit={submit}>
        <div className={styles.pair}>
          <Field label="Workspace name">
            <Input
              value={typedName}
              readOnly={!canEdit}
              onChange={event => setTypedName(event.target.value)}
            />
          </Field>
          <Field label="Workspace ID">
            <Input
              mono
              readOnly
              value={id}
              trailing={
                <Button
                  variant="ghost"
                  size="sm"
                  icon={copied ? Check : Copy}
                  aria-label="Copy workspace ID"
                  title={copied ? 'Copied' : 'Copy'}
                  onClick={() => copy(id)}
                />
              }
            />
          </Field>
        </div>
        <div className={styles.save}>
          <Button
            type="submit"
            variant="primary"
            icon={Check}
            loading={saving}
            disabled={!canEdit || !isChanged}
          >
            Save changes
          </Button>
          <span className={styles.note}>
            {updatedAt
              ? `Last changed ${relativeTime(updatedAt)}${changedBy}`
              : 'Not changed since it was created'}
          </span>
        </div>
      </form>
    </SettingsSection>
  )
}
