/** The dialog that adds an AI teammate, beginning with a preset, or changes one. */
import { Bot } from 'lucide-react'
import { useId } from 'react'
import { LONGEST } from '../../../common/limits'
import type { WorkspaceMember } from '../../../main/session/account-records'
import type { Teammate, TeammatePreset } from '../../../main/team/records'
import { useAction } from '../../ui/data'
import { Button, Dialog, Field, InlineAlert, Input, RadioCard, Select, Textarea } from '../../ui/kit'
import styles from './new-teammate.module.css'
import { OwnsField } from './owns-field'
import { SkillsField } from './skills-field'
import { ToolsField } from './tools-field'
import { useTeammateForm } from './use-teammate-form'

/**
 * The parent owns whether the dialog is open. Neither a save nor a click on Remove calls
 * `onClose`, so `onSaved` and `onRemove` have to lead on from there.
 */
interface NewTeammateDialogProps {
  members: WorkspaceMember[]
  /** The teammate to change. Null for a new one. */
  teammate: Teammate | null
  onClose: () => void
  /**
   * Gets the name from the answer to the save, not the text in the form.
   */
  onSaved: (name: string) => void
  /**
   * Nothing is removed in this dialog: the button hands the teammate to the parent. It is shown
   * only when there is a teammate to change.
   */
  onRemove: (teammate: Teammate) => void
}

/**
 * Whether `teammate` is null decides the title, the preset cards, the Remove button and which call
 * saves. The form takes its first values from `teammate` at mount only, so a dialog that stays
 * mounted and gets another teammate would keep the earlier one's values.
 */
export function NewTeammateDialog({ members, teammate, onClose, onSaved, onRemove }: NewTeammateDialogProps) {
  // `isComplete` asks for a name and a role title that aren't blank once trimmed: a name of two
  // spaces doesn't count. The prompt, skills and tools may stay empty. `edit` holds what is left
  // of the hook's result, such as the skill draft and the presets.
  const { form, change, isComplete, ...edit } = useTeammateForm(teammate)
  const { busy, error, run } = useAction<'save'>()

  async function submit() {
    // Guards the save itself, not just the button: a second submit during a running save could
    // create the teammate twice.
    if (!isComplete || busy) return
    // Builds what is sent: texts are trimmed, and a skill that is typed in full but not added yet
    // goes along. Two added skills and a complete draft are saved as three.
    const input = edit.input()
    const { agenticTeam } = window.plovin!
    // The id travels beside the input, because the form has no id of its own. The last argument
    // words a failure for the user.
    const saved = await run(
      'save',
      () => (teammate ? agenticTeam.update(teammate.id, input) : agenticTeam.create(input)),
      teammate ? `Couldn’t change ${teammate.name}.` : 'Couldn’t create the teammate.',
    )
    // After a failure the dialog stays as it is, with the form untouched and `error` shown above
    // it, so the user can try again.
    if (saved.ok) onSaved(saved.data.name)
  }

  // The preset cards are left out for an existing teammate, since choosing one overwrites name,
  // role title, prompt, skills, stages and tools. "Unassigned" has the value '' in the select and
  // is turned back into null for the form. Only active members who aren't of the kind
  // 'maintenance' can be paired, and one with a blank display name is listed by email.
  return (
    <Dialog
      icon={Bot}
      size="lg"
      title={teammate ? `Change ${teammate.name}` : 'New AI teammate'}
      subtitle="They own stages, pick up work and wait on you at the gate. They never approve unless you tell them to."
      busy={busy !== null}
      unsaved={edit.isEdited}
      onClose={onClose}
      onSubmit={submit}
      footerNote="Prompt and skill are saved with the teammate."
      footer={
        <>
          {teammate && (
            <Button variant="danger" disabled={busy !== null} onClick={() => onRemove(teammate)}>
              Remove
            </Button>
          )}
          <Button disabled={busy !== null} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" loading={busy !== null} disabled={!isComplete}>
            {teammate ? 'Save changes' : 'Create teammate'}
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        {!teammate && (
          <PresetChoice presets={edit.presets} chosen={form.preset} onChoose={edit.applyPreset} />
        )}
        <div className={styles.two}>
          <Field label="Role title">
            <Input
              placeholder="Orchestrator"
              maxLength={LONGEST.teammateName}
              value={form.roleTitle}
              onChange={event => change({ roleTitle: event.target.value })}
            />
          </Field>
          <Field label="Name">
            <Input
              placeholder="Atlas"
              maxLength={LONGEST.teammateName}
              value={form.name}
              onChange={event => change({ name: event.target.value })}
            />
          </Field>
        </div>
        <Field label="Prompt" hint={`${form.prompt.length}/${LONGEST.teammatePrompt}`}>
          <Textarea
            rows={6}
            maxLength={LONGEST.teammatePrompt}
            value={form.prompt}
            onChange={event => change({ prompt: event.target.value })}
          />
        </Field>
        <SkillsField
          skills={form.skills}
          onChange={skills => change({ skills })}
          draft={edit.skillDraft}
          onDraft={edit.setSkillDraft}
        />
        <OwnsField owns={form.owns} onChange={owns => change({ owns })} />
        <ToolsField tools={form.tools} onChange={tools => change({ tools })} />
        <Field label="Pair with">
          <Select
            value={form.pairedMemberId ?? ''}
            onChange={event => change({ pairedMemberId: event.target.value || null })}
          >
            <option value="">Unassigned</option>
            {members
              .filter(({ isActive, kind }) => isActive && kind !== 'maintenance')
              .map(member => (
                <option key={member.id} value={member.id}>
                  {member.displayName.trim() || member.email}
                </option>
              ))}
          </Select>
        </Field>
      </div>
    </Dialog>
  )
}

interface PresetChoiceProps {
  /**
   * Empty until the presets are loaded; the group then has its label but no cards.
   */
  presets: readonly TeammatePreset[]
  /** The id of the chosen preset. */
  chosen: string
  /**
   * Gets the whole preset, from which the form copies its own fields. The paired member isn't
   * among them, so that choice survives a change of preset.
   */
  onChoose: (preset: TeammatePreset) => void
}

/**
 * Keeps no state: the checked card follows from `chosen`, which is the form's `preset`.
 */
function PresetChoice({ presets, chosen, onChoose }: PresetChoiceProps) {
  // One id serves twice: it ties the label to the group, and it is the name that the radio cards
  // share.
  const id = useId()
  return (
    <div role="radiogroup" aria-labelledby={id}>
      <span id={id} className={styles.label}>
        Start from
      </span>
      <div className={styles.two}>
        {presets.map(preset => (
          <RadioCard
            key={preset.preset}
            name={id}
            title={preset.label}
            description={preset.description}
            checked={preset.preset === chosen}
            onChange={() => onChoose(preset)}
          />
        ))}
      </div>
    </div>
  )
}
