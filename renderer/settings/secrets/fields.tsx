/** The fields that the dialogs for new secrets and new values share. */
import type { KeyboardEvent } from 'react'
import { MOST_SECRET_STAGES } from '../../../common/limits'
import { pad2 } from '../../ui/format'
import { Checkbox, Field, Textarea } from '../../ui/kit'
import styles from './secrets.module.css'

const STAGES = Array.from({ length: MOST_SECRET_STAGES }, (_, index) => index + 1)

interface ValueFieldProps {
  label: string
  placeholder: string
  value: string
  onChange: (value: string) => void
  disabled: boolean
}

/** The field for a secret's value. A password field would drop the line breaks of a pasted key. */
export const ValueField = ({ label, onChange, ...box }: ValueFieldProps) => (
  <Field label={label} hint="Write-only">
    <Textarea
      {...box}
      mono
      rows={1}
      spellCheck={false}
      autoComplete="off"
      className={styles.value}
      onChange={event => onChange(event.target.value)}
      onKeyDown={submitOnEnter}
    />
  </Field>
)

function submitOnEnter(event: KeyboardEvent<HTMLTextAreaElement>) {
  if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
  event.preventDefault()
  event.currentTarget.form?.requestSubmit()
}

interface StagePickerProps {
  value: number[]
  onChange: (stages: number[]) => void
  disabled: boolean
}

/** The stages with one added or removed, in their order. */
const withStage = (stages: number[], changed: number, isPicked: boolean) =>
  STAGES.filter(stage => (stage === changed ? isPicked : stages.includes(stage)))

export const StagePicker = ({ value, onChange, disabled }: StagePickerProps) => (
  <fieldset disabled={disabled}>
    <legend className={styles.legend}>Read by stages</legend>
    <div className={styles.picker}>
      {STAGES.map(stage => (
        <Checkbox
          key={stage}
          label={`Stage ${pad2(stage)}`}
          checked={value.includes(stage)}
          disabled={disabled}
          onChange={event => onChange(withStage(value, stage, event.target.checked))}
        />
      ))}
    </div>
  </fieldset>
)
