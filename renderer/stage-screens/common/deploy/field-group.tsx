/** Several controls under one label, with what explains them. */
import { type ComponentProps, type ReactNode, useId } from 'react'
import styles from './fields.module.css'

interface FieldGroupProps extends Pick<ComponentProps<'fieldset'>, 'role' | 'disabled'> {
  label: string
  /** The control that a press on the label leads to. */
  htmlFor?: string
  note?: ReactNode
  children: ReactNode
}

export function FieldGroup({ label, htmlFor, note, children, ...group }: FieldGroupProps) {
  const id = useId()
  return (
    <fieldset
      {...group}
      aria-labelledby={`${id}-label`}
      aria-describedby={note ? `${id}-note` : undefined}
      className={styles.group}
    >
      <label id={`${id}-label`} htmlFor={htmlFor} className={styles.label}>
        {label}
      </label>
      {children}
      {note && (
        <p id={`${id}-note`} className={styles.note}>
          {note}
        </p>
      )}
    </fieldset>
  )
}
