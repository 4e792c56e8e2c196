/** A label over its control, with a hint beside it and the error under it. The control takes its wiring from here. */
import { CircleAlert } from 'lucide-react'
import { type ComponentProps, createContext, type ReactNode, useContext, useId } from 'react'
import { cx } from '../cx'
import { Icon } from '../icon'
import styles from './field.module.css'

interface Wiring {
  id?: string
  invalid?: boolean
  'aria-describedby'?: string
}

const FieldContext = createContext<Wiring>({})

/** What ties a control to its field: the id that the label names, whether there is an error, and what describes it. */
export function useField(control: Wiring) {
  const field = useContext(FieldContext)
  return {
    id: control.id ?? field.id,
    'aria-invalid': (control.invalid ?? field.invalid) || undefined,
    'aria-describedby': control['aria-describedby'] ?? field['aria-describedby'],
  }
}

export interface FieldProps extends Omit<ComponentProps<'div'>, 'children'> {
  label: ReactNode
  hint?: ReactNode
  error?: ReactNode
  /** Explains under the control what is too long to stand beside the label. */
  note?: ReactNode
  /** A small button at the end of the label's line. */
  action?: ReactNode
  /** The control's id, when it has to be a certain one. */
  htmlFor?: string
  children: ReactNode
}

export function Field({
  label,
  hint,
  error,
  note,
  action,
  htmlFor,
  className,
  children,
  ...root
}: FieldProps) {
  const generated = useId()
  const id = htmlFor ?? `field-${generated}`
  /** While there is an error, it is read out in place of the hint. */
  const hintOrError = error ? 'error' : hint && 'hint'
  const describingParts = [hintOrError, note && 'note'].filter(Boolean)
  const describedBy = describingParts.map(part => `${id}-${part}`).join(' ') || undefined

  return (
    <div {...root} className={cx(styles.field, className)}>
      <div className={styles.head}>
        <label htmlFor={id} className={styles.label}>
          {label}
        </label>
        {hint && (
          <span id={`${id}-hint`} className={styles.hint}>
            {hint}
          </span>
        )}
        {action}
      </div>
      <FieldContext value={{ id, invalid: Boolean(error), 'aria-describedby': describedBy }}>
        {children}
      </FieldContext>
      {error && (
        <p id={`${id}-error`} className={styles.error}>
          <Icon icon={CircleAlert} size={12} />
          <span>{error}</span>
        </p>
      )}
      {note && (
        <p id={`${id}-note`} className={styles.note}>
          {note}
        </p>
      )}
    </div>
  )
}
