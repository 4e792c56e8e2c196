/** What is typed or picked in a form: one frame for the one-line box, the search box, the list and the text area. */
import { ChevronDown, Search } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import { useField } from './field'
import styles from './input.module.css'

/**
 * Both are taken out before the rest is spread, so neither ends up as an attribute: mono becomes a
 * class, and invalid goes through useField to become aria-invalid.
 */
interface Look {
  mono?: boolean
  invalid?: boolean
}

export interface InputProps extends ComponentProps<'input'>, Look {
  icon?: KitIcon
  /** Stands inside the box at its end: a unit, an eye, a copy button. */
  trailing?: ReactNode
}

/**
 * The className goes to the frame, while the remaining props go to the input. useField is spread
 * after them, yet it is given them too, so the control's own id, description and invalid win over
 * the field's. The trailing part is compared with null, so that a 0 is still drawn.
 */
export function Input({ icon, trailing, mono, invalid, className, ...input }: InputProps) {
  return (
    <div className={cx(styles.frame, className)}>
      {icon && <Icon icon={icon} className={styles.icon} />}
      <input
        {...input}
        {...useField({ ...input, invalid })}
        className={cx(styles.control, mono && styles.mono)}
      />
      {trailing != null && <span className={styles.trailing}>{trailing}</span>}
    </div>
  )
}

interface SearchInputProps extends Omit<InputProps, 'icon' | 'type'> {
  /** Stands in it while it is empty, and names it. */
  label?: string
  /**
   * Takes the place of trailing; a count of 0 is shown as well, because only null and undefined
   * fall through.
   */
  count?: ReactNode
  onQuery?: (query: string) => void
}

/**
 * What label and onQuery stand for is spread before the caller's props, so an explicit aria-label,
 * placeholder or onChange replaces it; with both handlers given, onQuery is not called. The type
 * and the icon come last and can't be replaced.
 */
export function SearchInput({ label, count, trailing, onQuery, ...input }: SearchInputProps) {
  return (
    <Input
      {...(label && { 'aria-label': label, placeholder: label })}
      {...(onQuery && { onChange: event => onQuery(event.target.value) })}
      {...input}
      type="search"
      icon={Search}
      trailing={count ?? trailing}
    />
  )
}

export interface SelectProps extends ComponentProps<'select'>, Look {
  icon?: KitIcon
  /**
   * HTML knows no read-only list, so this disables it: it then takes no focus and its value isn't
   * submitted with a form. The frame gets a class of its own.
   */
  readOnly?: boolean
}

export function Select({
  icon,
  mono,
  invalid,
  readOnly,
  disabled,
  className,
  children,
  ...select
}: SelectProps) {
  return (
    <div className={cx(styles.frame, readOnly && styles.readOnly, className)}>
      {icon && <Icon icon={icon} className={styles.icon} />}
      <select
        {...select}
        {...useField({ ...select, invalid })}
        disabled={disabled || readOnly}
        className={cx(styles.control, styles.select, mono && styles.mono)}
      >
        {children}
      </select>
      <Icon icon={ChevronDown} className={styles.chevron} />
    </div>
  )
}

export interface TextareaProps extends ComponentProps<'textarea'>, Look {}

/**
 * Has no wrapper: the text area is its own frame, so className lands on the element itself.
 */
export function Textarea({ mono, invalid, className, ...textarea }: TextareaProps) {
  return (
    <textarea
      {...textarea}
      {...useField({ ...textarea, invalid })}
      className={cx(styles.frame, styles.textarea, mono && styles.mono, className)}
    />
  )
}
