/** The one button: in every variant, with icons, and busy while what it started still runs. */
import { LoaderCircle } from 'lucide-react'
import type { ComponentProps, MouseEvent } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './button.module.css'

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'primary' | 'secondary' | 'ghost' | 'danger' | 'disabled' | 'link' | 'light'
  size?: 'md' | 'sm'
  icon?: KitIcon
  iconRight?: KitIcon
  loading?: boolean
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon,
  iconRight,
  loading = false,
  disabled,
  type = 'button',
  className,
  children,
  ...button
}: ButtonProps) {
  const leading = loading ? LoaderCircle : icon
  const iconSize = size === 'sm' || variant === 'link' ? 13 : 14
  return (
    <button
      {...button}
      {...(variant === 'danger' && { onClickCapture: swallowSecond })}
      {...(loading && { 'aria-busy': true, 'aria-disabled': true, onClick: swallow })}
      type={type}
      data-variant={variant}
      disabled={disabled || variant === 'disabled'}
      className={cx(styles.button, styles[variant], styles[size], !children && styles.square, className)}
    >
      {leading && <Icon icon={leading} size={iconSize} className={loading ? styles.spin : undefined} />}
      {children}
      {iconRight && <Icon icon={iconRight} size={iconSize} />}
    </button>
  )
}

interface ButtonLinkProps
  extends ComponentProps<'a'>,
    Pick<ButtonProps, 'variant' | 'size' | 'icon' | 'iconRight'> {
  href: string
}

/** Looks like a button, and opens a page in the system's browser: the window itself may open none. */
export function ButtonLink({
  variant = 'secondary',
  size = 'md',
  icon,
  iconRight,
  className,
  children,
  ...link
}: ButtonLinkProps) {
  const iconSize = size === 'sm' || variant === 'link' ? 13 : 14
  return (
    <a
      target="_blank"
      rel="noreferrer"
      {...link}
      data-variant={variant}
      className={cx(styles.button, styles[variant], styles[size], !children && styles.square, className)}
    >
      {icon && <Icon icon={icon} size={iconSize} />}
      {children}
      {iconRight && <Icon icon={iconRight} size={iconSize} />}
    </a>
  )
}

/** Where a button has begun something, the one that stops it may stand before a double click has ended. */
function swallowSecond(event: MouseEvent) {
  if (event.detail > 1) swallow(event)
}

/** A busy button stays focusable, so it must stop the click itself, and with it the form that Enter would submit. */
function swallow(event: MouseEvent) {
  event.preventDefault()
  event.stopPropagation()
}
