/** Says what is being loaded, in the place where it will stand. */
import { LoaderCircle } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import { Icon } from '../icon'
import styles from './loading.module.css'

export function Loading({ className, children, ...rest }: ComponentProps<'div'>) {
  return (
    <div role="status" className={cx(styles.loading, className)} {...rest}>
      <Icon icon={LoaderCircle} className={styles.spin} />
      {children}
    </div>
  )
}
