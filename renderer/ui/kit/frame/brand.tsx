/** The product's mark and its name beside it. */
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import styles from './brand.module.css'

/** The paths of the mark, on a box of 20 by 20. */
export const PLOVIN_OUTLINE = [
  'M3 7.5h4V18H3z',
  'M3 2h8.5a5.5 5.5 0 0 1 0 11h-3V9h3a1.5 1.5 0 0 0 0-3H3z',
] as const

/**
 * `size` sets both sides and the `viewBox` scales the paths to it. The colour is that of the
 * surrounding text. It is hidden from assistive technology, so where it stands alone, something
 * around it has to give the name.
 */
export function PlovinMark({
  size = 20,
  ...rest
}: Omit<ComponentProps<'svg'>, 'children'> & { size?: number }) {
  return (
    <svg viewBox="0 0 20 20" width={size} height={size} fill="currentColor" aria-hidden="true" {...rest}>
      {PLOVIN_OUTLINE.map(path => (
        <path key={path} d={path} />
      ))}
    </svg>
  )
}

/**
 * With the role "img" and a label, the mark and the two parts of the name are announced as one
 * picture with one name.
 */
export function Brand({ className, ...rest }: Omit<ComponentProps<'div'>, 'children'>) {
  return (
    <div
      role="img"
      aria-label="Plovin Arbenza"
      draggable={false}
      className={cx(styles.brand, className)}
      {...rest}
    >
      <PlovinMark size={26} />
      <span className={styles.name}>
        Plovin <span className={styles.second}>Arbenza</span>
      </span>
    </div>
  )
}
