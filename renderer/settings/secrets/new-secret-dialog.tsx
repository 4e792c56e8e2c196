/** Asks for a new secret: its name, its value, and which stages get it. */
import { Building2, Folder, KeyRound, Lock } from 'lucide-react'
import { type ChangeEvent, useState } from 'react'
import type { SecretView } from '../../../main/core/bridge/vault'
import { useProjects } from '../../ui/data'
import { OS } from '../../ui/format'
import { Dialog, Field, FormButtons, InlineAlert, Input, type KitIcon, RadioCard, Select } from '../../ui/kit'
import { StagePicker, ValueField } from './fields'
import styles from './secrets.module.css'
import type { Vault } from './use-vault'

/**
 * Gathers a new secret in local state and passes it to `vault.create`, which answers with a
 * failure text or null. The project and the completeness are derived on each render from what was
 * picked, so they can't drift apart from the fields. Submitting checks completeness again, shows a
 * failure inside the dialog and closes it after success. Names are corrected while they are typed,
 * before they reach the state.
 */
type Scope = SecretView['scope']

/**
 * The cards appear in this order. Everything except `scope` is passed on to the card as its props.
 */
const SCOPES: { scope: Scope; title: string; description: string; icon: KitIcon }[] = [
  { scope: 'workspace', title: 'Workspace', description: 'Every project’s stages', icon: Building2 },
  { scope: 'project', title: 'Project', description: 'One project’s stages', icon: Folder },
]

export function NewSecretDialog({ vault, onClose }: { vault: Vault; onClose: () => void }) {
  const { projects } = useProjects()
  const [name, setName] = useState('')
  const [value, setValue] = useState('')
  const [scope, setScope] = useState<Scope>('workspace')
  // Null means that the user hasn't picked one yet, and the first project then counts as picked.
  const [pickedProjectId, setPickedProjectId] = useState<string | null>(null)
  // Starts empty, so the user has to choose at least one stage before saving.
  const [stages, setStages] = useState<number[]>([])
  const [error, setError] = useState<string | null>(null)

  const isSaving = vault.busy === 'create'
  // With projects A and B and nothing picked, this is A, which the select also shows. After B was
  // picked, switching to Workspace gives null, and switching back gives B again.
  const projectId = scope === 'project' ? (pickedProjectId ?? projects[0]?.id ?? null) : null
  // The last part matters when there are no projects: the project scope then has no id and can't
  // be saved.
  const isComplete = name && value && stages.length > 0 && (scope === 'workspace' || projectId)

  async function submit() {
    // Enter in the value field requests a submit without going through the button, so the button's
    // disabled state isn't enough.
    if (!isComplete || vault.busy !== null) return
    const failure = await vault.create({ name, value, scope, projectId, stages })
    setError(failure)
    // On failure the dialog stays open with all its fields, so nothing has to be entered twice.
    if (failure === null) onClose()
  }

  // Only a typed value counts as unsaved; a name or picked stages alone don't.
  return (
    <Dialog
      title="New secret"
      icon={KeyRound}
      subtitle={`Encrypted on ${OS.thisDevice} with your Plovin key. It can be rotated, never read back.`}
      busy={isSaving}
      unsaved={value !== ''}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <FormButtons busy={isSaving} onCancel={onClose} icon={Lock} disabled={!isComplete}>
          Encrypt and save
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <Field label="Name" hint="The environment variable stages receive">
          <Input
            mono
            spellCheck={false}
            autoComplete="off"
            placeholder="STRIPE_SECRET_KEY"
            disabled={isSaving}
            value={name}
            onChange={event => setName(toVariableName(event))}
          />
        </Field>
        <ValueField
          label="Value"
          placeholder="Paste the value"
          value={value}
          onChange={setValue}
          disabled={isSaving}
        />
        <div role="radiogroup" aria-label="Scope" className={styles.scopes}>
          <span className={styles.legend}>Scope</span>
          {SCOPES.map(({ scope: offeredScope, ...card }) => (
            <RadioCard
              key={offeredScope}
              {...card}
              name="scope"
              checked={scope === offeredScope}
              disabled={isSaving || (offeredScope === 'project' && projects.length === 0)}
              onChange={() => setScope(offeredScope)}
            />
          ))}
        </div>
        {scope === 'project' && (
          <Field label="Project">
            <Select
              value={projectId ?? ''}
              disabled={isSaving}
              onChange={event => setPickedProjectId(event.target.value)}
            >
              {projects.map(project => (
                <option key={project.id} value={project.id}>
                  {project.name}
                </option>
              ))}
            </Select>
          </Field>
        )}
        <StagePicker value={stages} onChange={setStages} disabled={isSaving} />
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}

/**
 * Turns what was typed into the name of an environment variable. It is written into the field itself, so that the cursor
 * stays where it is.
 */
function toVariableName({ target }: ChangeEvent<HTMLInputElement>) {
  // Read before the write below, because assigning a different value moves the cursor to the end.
  const { selectionStart } = target
  // "my-key" becomes "MY_KEY": the hyphen is replaced, not removed, so a cursor after the third
  // character still belongs at 3.
  target.value = target.value.toUpperCase().replace(/[^A-Z0-9_]/g, '_')
  target.setSelectionRange(selectionStart, selectionStart)
  // The state gets exactly what the field already holds, so React has no reason to write the field
  // again and move the cursor.
  return target.value
}
