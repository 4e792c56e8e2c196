/** Small marks that tell a state or a fact in a word: pills and dots. */
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './pills.module.css'
import { BADGE_VARIANTS, type BadgeVariant, type StatusTone } from './status'

const PILL_STROKE_WIDTH = 2.25

interface StatusPillProps extends Omit<ComponentProps<'span'>, 'children'> {
  tone: StatusTone
  icon: KitIcon
  label: ReactNode
  spin?: boolean
}

export function StatusPill({ tone, icon, label, spin, className, ...rest }: StatusPillProps) {
  return (
    <span data-tone={tone} className={cx(styles.pill, styles.status, className)} {...rest}>
      <Icon
        icon={icon}
        size={11}
        strokeWidth={PILL_STROKE_WIDTH}
        className={spin ? styles.spin : undefined}
      />
      <span className={styles.text}>{label}</span>
    </span>
  )
}

interface BadgeProps extends Omit<ComponentProps<'span'>, 'children'> {
  /** A status as it was received, in place of `variant`. One that has no badge draws nothing. */
  status?: string | null
  variant?: BadgeVariant
  label?: ReactNode
}

export function Badge({ status, variant, label, ...rest }: BadgeProps) {
  const key = status ?? variant
  if (!key || !Object.hasOwn(BADGE_VARIANTS, key)) return null
  const preset = BADGE_VARIANTS[key as BadgeVariant]
  return <StatusPill {...preset} label={label ?? preset.label} {...rest} />
}

/** On a stage whose work rests on an artifact that has changed since. */
export const StalePill = () => (
  <Pill
    size="sm"
    tone="warning"
    title="An earlier approved artifact was edited — this stage needs to run again."
  >
    Stale
  </Pill>
)

interface PillProps extends ComponentProps<'span'> {
  tone?: 'neutral' | 'accent' | 'success' | 'warning' | 'danger' | 'outline'
  size?: 'md' | 'sm'
  mono?: boolean
  icon?: KitIcon
}

export function Pill({
  tone = 'neutral',
  size = 'md',
  mono = false,
  icon,
  className,
  children,
  ...rest
}: PillProps) {
  return (
    <span
      data-tone={tone}
      className={cx(styles.pill, size === 'sm' && styles.sm, mono && styles.mono, className)}
      {...rest}
    >
      {icon && <Icon icon={icon} size={size === 'sm' ? 10 : 11} strokeWidth={PILL_STROKE_WIDTH} />}
      <span className={styles.text}>{children}</span>
    </span>
  )
}

export interface StatusDotProps extends ComponentProps<'span'> {
  tone: 'success' | 'warning' | 'danger' | 'accent' | 'neutral'
  /** True: pulses all the time, for what goes on. "notice": pulses for a moment, for what is new. */
  pulse?: boolean | 'notice'
}

export function StatusDot({ tone, pulse = false, className, children, ...rest }: StatusDotProps) {
  const pulseClass = pulse === 'notice' ? styles.notice : pulse && styles.pulse
  return (
    <span data-tone={tone} className={cx(styles.dotted, className)} {...rest}>
      <span className={cx(styles.dot, pulseClass)} />
      {children != null && <span className={styles.text}>{children}</span>}
    </span>
  )
}
