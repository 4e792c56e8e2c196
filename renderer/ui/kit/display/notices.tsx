/** What the application has to say: a strip over the screen, a note within it, a short word in its corner. */
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../controls/button'
import { cx } from '../cx'
import { noDragRegion } from '../drag-region'
import { Icon, type KitIcon } from '../icon'
import { keepEvents } from '../layers/stack'
import { withCommands } from './commands'
import styles from './notices.module.css'

export type NoticeTone = 'warning' | 'danger' | 'info' | 'success'

const NOTICE_ICON: Record<NoticeTone, KitIcon> = {
  warning: TriangleAlert,
  danger: CircleAlert,
  info: Info,
  success: CircleCheck,
}

const DismissButton = ({ onClick }: { onClick: () => void }) => (
  <Button variant="ghost" size="sm" icon={X} aria-label="Dismiss" onClick={onClick} />
)

/** An "alert" interrupts what assistive technology reads out, a "status" waits for its end. */
const roleOf = (tone: NoticeTone) => (tone === 'danger' ? 'alert' : 'status')

interface BannerProps extends Omit<ComponentProps<'div'>, 'title' | 'children'> {
  tone: NoticeTone
  icon: KitIcon
  title: ReactNode
  description?: ReactNode
  /** Keeps its full width, whatever the description has to give up for it. */
  meta?: ReactNode
  action?: ReactNode
}

export function Banner({ tone, icon, title, description, meta, action, className, ...rest }: BannerProps) {
  return (
    <div role="status" data-tone={tone} className={cx(styles.banner, className)} {...rest}>
      <Icon icon={icon} size={14} className={styles.icon} />
      <strong className={styles.bannerTitle}>{title}</strong>
      <span
        title={typeof description === 'string' ? description : undefined}
        className={styles.bannerDescription}
      >
        {description}
      </span>
      {meta != null && <span className={styles.meta}>{meta}</span>}
      {action}
    </div>
  )
}

interface InlineAlertProps extends Omit<ComponentProps<'div'>, 'title'> {
  tone: NoticeTone
  title?: ReactNode
  icon?: KitIcon
  actions?: ReactNode
  /** With it, a cross closes the note. */
  onDismiss?: () => void
  variant?: 'subtle' | 'banner'
}

export function InlineAlert({
  tone,
  title,
  icon = NOTICE_ICON[tone],
  actions,
  onDismiss,
  variant = 'subtle',
  className,
  children,
  ...rest
}: InlineAlertProps) {
  return (
    <div
      role={roleOf(tone)}
      data-tone={tone}
      className={cx(styles.alert, variant === 'banner' && styles.framed, className)}
      {...rest}
    >
      <Icon icon={icon} size={variant === 'banner' ? 18 : 14} className={styles.icon} />
      <div className={styles.alertText}>
        {title && <strong className={styles.alertTitle}>{title}</strong>}
        {children && (
          <div className={cx(styles.alertBody, !title && styles.alone)}>{withCommands(children)}</div>
        )}
      </div>
      {(actions || onDismiss) && (
        <div className={styles.actions}>
          {actions}
          {onDismiss && <DismissButton onClick={onDismiss} />}
        </div>
      )}
    </div>
  )
}

interface ToastProps extends ComponentProps<'div'> {
  tone?: 'success' | 'danger' | 'info'
  action?: ReactNode
  onClose?: () => void
  /** Stands where it is drawn, and not in the window's corner. */
  inline?: boolean
}

/** A short word in the window's corner. It doesn't go by itself: whoever shows it decides when. */
export function Toast({
  tone = 'success',
  action,
  onClose,
  inline = false,
  className,
  children,
  ...rest
}: ToastProps) {
  const toast = (
    <div
      role={roleOf(tone)}
      data-tone={tone}
      // What has the class "fixed" stays in its place while the screen below it comes in.
      className={cx(styles.toast, !inline && 'fixed', !inline && styles.corner, noDragRegion, className)}
      // React hands events on to what has shown the toast, as a row that opens with a click, though it stands elsewhere.
      {...(!inline && keepEvents)}
      {...rest}
    >
      <Icon icon={NOTICE_ICON[tone]} size={14} className={styles.icon} />
      <div className={styles.toastText}>{children}</div>
      {action}
      {onClose && <DismissButton onClick={onClose} />}
    </div>
  )
  return inline ? toast : createPortal(toast, document.body)
}
