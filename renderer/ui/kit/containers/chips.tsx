/** Small named things in a row: the tools of a stage, the branch and commit that a screen shows. */
import { Plus, X } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './chips.module.css'

/**
 * The keys are the full set of statuses that `ToolChip` accepts, because its `status` prop is
 * typed from them. A status of `error`, for instance, reaches the dot as `data-tone="danger"`.
 */
const DOT_TONE = { connected: 'success', warning: 'warning', error: 'danger', off: 'ghost' } as const

interface ToolChipProps extends Omit<ComponentProps<'span'>, 'children'> {
  label: string
  status: keyof typeof DOT_TONE
  /**
   * Its presence decides the chip's form: with it the chip gets the `removable` class and a remove
   * button, without it the `compact` class and no button.
   */
  onRemove?: () => void
  removeLabel?: string
}

/**
 * The label is plain text because the default name of the icon-only button is built from it:
 * `GitHub` gives "Remove GitHub".
 */
export function ToolChip({
  label,
  status,
  onRemove,
  removeLabel = `Remove ${label}`,
  className,
  ...rest
}: ToolChipProps) {
  return (
    <span className={cx(styles.chip, onRemove ? styles.removable : styles.compact, className)} {...rest}>
      <span data-tone={DOT_TONE[status]} className={styles.dot} />
      <span className={styles.label}>{label}</span>
      {onRemove && (
        <button type="button" aria-label={removeLabel} className={styles.remove} onClick={onRemove}>
          <Icon icon={X} size={12} />
        </button>
      )}
    </span>
  )
}

interface ToolChipAddProps extends Omit<ComponentProps<'button'>, 'children'> {
  label?: string
}

/**
 * `rest` comes after `type`, so a caller's own `type` wins, while `className` is taken out first
 * and joined to the chip's classes.
 */
export function ToolChipAdd({ label = 'Add tool', className, ...rest }: ToolChipAddProps) {
  return (
    <button type="button" className={cx(styles.chip, styles.add, className)} {...rest}>
      <Icon icon={Plus} size={12} />
      {label}
    </button>
  )
}

export function EnvChip({ icon, className, children, ...rest }: ComponentProps<'span'> & { icon?: KitIcon }) {
  return (
    <span className={cx(styles.env, className)} {...rest}>
      {icon && <Icon icon={icon} size={12} className={styles.envIcon} />}
      <span className={styles.label}>{children}</span>
    </span>
  )
}
