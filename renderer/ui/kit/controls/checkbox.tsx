/** A box to tick, with its label; or with a dash when it stands for several that differ. */
import { Check, Minus } from 'lucide-react'
import { type ComponentPropsWithoutRef, type ReactNode, useId, useLayoutEffect, useRef } from 'react'
import { cx } from '../cx'
import styles from './choice.module.css'

interface CheckboxProps extends ComponentPropsWithoutRef<'input'> {
  label?: ReactNode
  description?: ReactNode
  indeterminate?: boolean
}

export function Checkbox({
  label,
  description,
  indeterminate = false,
  className,
  onChange,
  ...input
}: CheckboxProps) {
  const id = useId()
  const box = useRef<HTMLInputElement>(null)
  /** HTML has no attribute for the dash: it can only be set on the element. */
  const showDash = () => {
    if (box.current) box.current.indeterminate = indeterminate
  }
  useLayoutEffect(showDash)

  return (
    <label className={cx(styles.checkbox, className)} title={input.title}>
      <span className={styles.box}>
        <input
          aria-labelledby={label && !input['aria-label'] ? `${id}-label` : undefined}
          aria-describedby={description ? `${id}-description` : undefined}
          {...input}
          ref={box}
          type="checkbox"
          // The browser drops the dash at every press.
          onChange={event => {
            showDash()
            onChange?.(event)
          }}
        />
        <Check size={12} strokeWidth={3} className={styles.check} aria-hidden />
        <Minus size={12} strokeWidth={3} className={styles.minus} aria-hidden />
      </span>
      {(label || description) && (
        <span className={styles.text}>
          <span id={`${id}-label`}>{label}</span>
          {description && (
            <span id={`${id}-description`} className={styles.description}>
              {description}
            </span>
          )}
        </span>
      )}
    </label>
  )
}
