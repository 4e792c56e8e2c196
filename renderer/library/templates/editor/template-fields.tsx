/** The fields of a template as a whole: its name and description, whether it loops, and whether it is the default. */
import { useId } from 'react'
import type { PipelineTemplate } from '../../../../main/session/records'
import { type TemplateDraft, toLinearDraft, toLoopDraft } from '../../../projects/template-model'
import { Field, Input, SegmentedControl, Switch } from '../../../ui/kit'
import styles from './template-editor.module.css'

/**
 * The values are those of `draft.kind`, and the labels serve both the control and the plain text
 * shown when editing is off. `as const` makes the list read-only, which is why the control is
 * given a copy.
 */
const KINDS = [
  { value: 'linear', label: 'Once' },
  { value: 'loop', label: 'In a loop' },
] as const

interface TemplateFieldsProps {
  draft: TemplateDraft
  /** The template as it is stored. Null: it is new, and was never saved. */
  base: PipelineTemplate | null
  editable: boolean
  onChange: (draft: TemplateDraft) => void
}

/**
 * The inputs hold no text of their own: each keystroke sends a new draft, and the field shows what
 * comes back.
 */
export function TemplateFields({ draft, base, editable, onChange }: TemplateFieldsProps) {
  // Ties the visible label to the switch, and stays unique if the component is on the page twice.
  const id = useId()
  // Lays the given fields over the current draft and keeps the rest. The kind isn't set this way:
  // it goes through `toLoopDraft` or `toLinearDraft`, which take the whole draft.
  const set = (fields: Partial<TemplateDraft>) => onChange({ ...draft, ...fields })
  // Locks the default switch until the stored template is published; a new one has no `base` and
  // is locked, too. A draft that is already the default is exempt, so the switch can still be
  // turned off. If the stored template isn't published, turning it off locks the switch again.
  const isUnpublished = base?.status !== 'published' && !draft.isDefault
  return (
    <div className={styles.fields}>
      <Field label="Name">
        <Input
          placeholder="Standard MVP"
          value={draft.name}
          disabled={!editable}
          onChange={event => set({ name: event.target.value })}
        />
      </Field>
      <Field label="Description">
        <Input
          placeholder="What this pipeline is for"
          value={draft.description}
          disabled={!editable}
          onChange={event => set({ description: event.target.value })}
        />
      </Field>
      <div className={styles.choice}>
        <span className={styles.choiceLabel}>Runs</span>
        {editable ? (
          <SegmentedControl
            label="Pipeline kind"
            options={[...KINDS]}
            value={draft.kind}
            onChange={kind => onChange(kind === 'loop' ? toLoopDraft(draft) : toLinearDraft(draft))}
          />
        ) : (
          <span className={styles.choiceValue}>{KINDS.find(({ value }) => value === draft.kind)?.label}</span>
        )}
      </div>
      <div className={styles.choice}>
        <label htmlFor={id} className={styles.choiceLabel}>
          Default for new projects
        </label>
        <span className={styles.choiceValue}>
          <Switch
            id={id}
            label="Default for new projects"
            checked={draft.isDefault}
            disabled={!editable || isUnpublished}
            title={
              editable && isUnpublished ? 'Publish the template before making it the default' : undefined
            }
            onChange={isDefault => set({ isDefault })}
          />
        </span>
      </div>
    </div>
  )
}
