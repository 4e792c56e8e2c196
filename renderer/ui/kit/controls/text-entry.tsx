/** A line that machines read, such as an address or a key: nothing corrects it or fills it in. */
import { Field, type FieldProps } from './field'
import { Input, type InputProps } from './input'

interface TextEntryProps
  extends Pick<FieldProps, 'label' | 'hint' | 'note' | 'error'>,
    Omit<InputProps, 'mono' | 'onChange'> {
  onChange: (value: string) => void
}

/** The children stand under the line. */
export const TextEntry = ({ label, hint, note, error, onChange, children, ...input }: TextEntryProps) => (
  <Field label={label} hint={hint} note={note} error={error}>
    <Input
      autoComplete="off"
      spellCheck={false}
      {...input}
      mono
      onChange={event => onChange(event.target.value)}
    />
    {children}
  </Field>
)
