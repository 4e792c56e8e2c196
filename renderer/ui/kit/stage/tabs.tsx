/** The views of a pane, of which one is open. */
import { type ComponentProps, type KeyboardEvent, type ReactNode, useRef } from 'react'
import { cx } from '../cx'
import { useRoomForWords } from '../frame/room-for-words'
import styles from './tabs.module.css'

export interface TabItem<T extends string = string> {
  id: T
  label: string
  count?: number
  disabled?: boolean
}

interface TabsProps<T extends string> extends Omit<ComponentProps<'div'>, 'onChange' | 'children' | 'ref'> {
  tabs: TabItem<T>[]
  value: T
  onChange: (id: T) => void
  /** Names the strip for assistive technology. */
  label: string
  actions?: ReactNode
}

/** How far each arrow key leads in the list of tabs. */
const STEP: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1 }

export function Tabs<T extends string>({
  tabs,
  value,
  onChange,
  label,
  actions,
  className,
  ...rest
}: TabsProps<T>) {
  const strip = useRef<HTMLDivElement>(null)
  // In a narrow strip, the actions become icons so that the tabs stay whole.
  useRoomForWords(strip, '[role="tablist"]', 'button:not([role="tab"])')
  const buttons = useRef(new Map<T, HTMLButtonElement | null>())

  function chooseNeighbour(event: KeyboardEvent) {
    const step = STEP[event.key]
    const next = step && neighbour(tabs, value, step)
    if (!next) return
    event.preventDefault()
    onChange(next.id)
    buttons.current.get(next.id)?.focus()
  }

  return (
    <div ref={strip} className={cx(styles.strip, className)} {...rest}>
      <div role="tablist" aria-label={label} className={styles.tabs} onKeyDown={chooseNeighbour}>
        {tabs.map(({ id, label: name, count, disabled }) => {
          const text = count === undefined ? name : `${name} (${count})`
          return (
            <button
              key={id}
              ref={button => {
                buttons.current.set(id, button)
              }}
              type="button"
              role="tab"
              aria-selected={id === value}
              tabIndex={id === value ? 0 : -1}
              disabled={disabled}
              className={styles.tab}
              onClick={() => onChange(id)}
            >
              {text}
              {/* Keeps the tab as wide as it is when it's open, in bold letters. */}
              <span aria-hidden="true" data-text={text} className={styles.boldWidth} />
            </button>
          )
        })}
      </div>
      {actions && <div className={styles.actions}>{actions}</div>}
    </div>
  )
}

/** The next enabled tab on that side of the open one (`step` is 1 or -1). After the last one comes the first. */
function neighbour<T extends string>(tabs: TabItem<T>[], value: T, step: number) {
  const openIndex = tabs.findIndex(tab => tab.id === value)
  const inOrder = tabs.map((_, index) => tabs.at((openIndex + step * (index + 1)) % tabs.length)!)
  return inOrder.find(tab => !tab.disabled)
}
