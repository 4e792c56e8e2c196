/** One line that is copied from elsewhere, such as an address or a key: nothing corrects it or fills it in. */
import type { ReactNode } from 'react'
import { Field, Input } from '../../../ui/kit'

interface TextEntryProps {
  label: string
  hint?: ReactNode
  value: string
  onChange: (value: string) => void
  placeholder: string
  type?: 'email' | 'password'
  inputMode?: 'numeric'
  disabled?: boolean
  maxLength?: number
  /** The user has come here to type. */
  focused?: boolean
  /** Under the line. */
  children?: ReactNode
}

export const TextEntry = ({ label, hint, onChange, focused, children, ...input }: TextEntryProps) => (
  <Field label={label} hint={hint}>
    <Input
      {...input}
      mono
      autoFocus={focused}
      autoComplete="off"
      spellCheck={false}
      onChange={event => onChange(event.target.value)}
    />
    {children}
  </Field>
)
