/** How one line of a list stands, as the mark that the line begins with. */
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import { Icon } from '../icon'
import styles from './pills.module.css'
import { SIGNS, type SignState, type StatusPreset } from './status'

interface SignProps extends Omit<ComponentProps<'span'>, 'children'> {
  state: SignState
  /** What assistive technology says, in place of the state's own word. */
  label?: string
}

export function Sign({ state, label, className, ...rest }: SignProps) {
  const { tone, icon, label: word, spin }: StatusPreset = SIGNS[state]
  return (
    <span
      role="img"
      aria-label={label ?? word}
      title={label ?? word}
      data-tone={tone}
      className={cx(styles.sign, className)}
      {...rest}
    >
      <Icon icon={icon} className={spin ? styles.spin : undefined} />
    </span>
  )
}
