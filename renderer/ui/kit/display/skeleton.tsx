/** Pulsing bars in the place of what is still being loaded. */
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import styles from './skeleton.module.css'

interface SkeletonBarProps extends Omit<ComponentProps<'span'>, 'children'> {
  /** Stands on a raised surface, where the usual grey would not be seen. */
  onRaised?: boolean
}

export function SkeletonBar({ onRaised = false, className, ...rest }: SkeletonBarProps) {
  return <span aria-hidden className={cx(styles.bar, onRaised && styles.raised, className)} {...rest} />
}

interface SkeletonBlockProps extends ComponentProps<'div'> {
  /** Says what is being loaded. */
  label: string
}

export function SkeletonBlock({ label, className, ...rest }: SkeletonBlockProps) {
  return <div role="status" aria-busy aria-label={label} className={cx(styles.block, className)} {...rest} />
}
