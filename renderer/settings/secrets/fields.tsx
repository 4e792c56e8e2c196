/** What both dialogs ask for: a value that isn't shown, and the stages that read it. */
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

/** Keeps the line breaks of a pasted key, which a password box would drop. */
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
          onChange={({ target }) =>
            onChange(STAGES.filter(each => (each === stage ? target.checked : value.includes(each))))
          }
        />
      ))}
    </div>
  </fieldset>
)
