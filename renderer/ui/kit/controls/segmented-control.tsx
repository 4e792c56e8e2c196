/** A few choices side by side, one of them taken. */
import { type KeyboardEvent, type ReactNode, useRef } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './segmented-control.module.css'

interface Segment<T extends string> {
  /**
   * Has to be unique among the options: it is the React key and also the key under which the
   * button is kept for focusing.
   */
  value: T
  label: ReactNode
  icon?: KitIcon
  count?: number
  disabled?: boolean
}

interface SegmentedControlProps<T extends string> {
  options: Segment<T>[]
  value: T
  onChange: (value: T) => void
  /** Names the group for assistive technology. */
  label: string
  size?: 'md' | 'sm'
  className?: string
}

/**
 * A key that isn't listed gives undefined, and the handler then leaves the event alone.
 */
const STEP: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1 }

export function SegmentedControl<T extends string>({
  options,
  value,
  onChange,
  label,
  size = 'md',
  className,
  ...root
}: SegmentedControlProps<T>) {
  // Kept by value, so that an arrow key can focus the button of the option it has chosen.
  const buttons = useRef(new Map<T, HTMLButtonElement | null>())
  const enabled = options.filter(option => !option.disabled)
  // Keeps the group reachable by Tab when the value is that of a disabled option or of none: the
  // first enabled one steps in. It is undefined only when nothing is enabled.
  const tabStop = enabled.find(option => option.value === value) ?? enabled[0]

  // Moves from the tab stop among the enabled options, and choosing goes together with focusing,
  // as in a native radio group. With three enabled, right from the last gives 3 % 3 = 0, the
  // first; left from the first gives -1 % 3 = -1, which at() takes from the end. preventDefault
  // keeps the arrow from scrolling.
  function chooseNeighbour(event: KeyboardEvent) {
    const step = STEP[event.key]
    if (!step || !tabStop) return
    event.preventDefault()
    const next = enabled.at((enabled.indexOf(tabStop) + step) % enabled.length)!
    onChange(next.value)
    buttons.current.get(next.value)?.focus()
  }

  return (
    <div
      {...root}
      role="radiogroup"
      aria-label={label}
      className={cx(styles.group, size === 'sm' && styles.sm, className)}
      onKeyDown={chooseNeighbour}
    >
      {options.map(option => (
        // biome-ignore lint/a11y/useSemanticElements: a press on the taken option reports it again, a radio would not
        <button
          key={option.value}
          ref={button => {
            // React passes null when the button goes away; the entry stays with null in it, which
            // is why focusing uses an optional call.
            buttons.current.set(option.value, button)
          }}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={option === tabStop ? 0 : -1}
          disabled={option.disabled}
          className={styles.option}
          onClick={() => onChange(option.value)}
        >
          {option.icon && <Icon icon={option.icon} size={13} />}
          <span className={styles.label}>{option.label}</span>
          {option.count !== undefined && <span className={styles.count}>{option.count}</span>}
        </button>
      ))}
    </div>
  )
}
