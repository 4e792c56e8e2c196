/** Something that is on or off, and changes at once. */
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import styles from './choice.module.css'

interface SwitchProps extends Omit<ComponentProps<'button'>, 'onChange'> {
  checked: boolean
  onChange: (next: boolean) => void
  /** The switch's name for assistive technology; the text beside it is the caller's. */
  label: string
}

export function Switch({ checked, onChange, label, className, ...button }: SwitchProps) {
  return (
    <button
      {...button}
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      className={cx(styles.switch, className)}
      onClick={() => onChange(!checked)}
    />
  )
}
