/** What the user says of a result that is to be made anew. */
import { LONGEST } from '../../../../common/limits'
import { Field, Textarea } from '../../../ui/kit'
import styles from './dialogs.module.css'

interface FeedbackFieldProps {
  value: string
  onChange: (text: string) => void
  optional: boolean
  /** What somebody might write here, as “Make the mark bolder.” */
  example: string
}

export const FeedbackField = ({ value, onChange, optional, example }: FeedbackFieldProps) => (
  <Field label="Feedback" hint={optional ? 'Optional' : undefined}>
    <Textarea
      autoFocus
      rows={4}
      maxLength={LONGEST.feedback}
      placeholder={`e.g. ${example}`}
      className={styles.fixed}
      value={value}
      onChange={event => onChange(event.target.value)}
    />
  </Field>
)
