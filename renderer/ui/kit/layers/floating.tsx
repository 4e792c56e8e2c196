/**
 * Panels that float over the screen: under the button that opens them, or at the pointer. Their content exists only
 * while they are open.
 */
import {
  type ComponentProps,
  type ReactNode,
  type RefObject,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { cx } from '../cx'
import { noDragRegion } from '../drag-region'
import styles from './floating.module.css'
import { focusables, useFocusReturn } from './focus'
import { placeAtPointer, placeAtTrigger } from './placement'
import { keepEvents, useLayer } from './stack'

export interface FloatingProps extends Omit<ComponentProps<'div'>, 'children' | 'ref'> {
  trigger: (state: { open: boolean; toggle: () => void }) => ReactNode
  children: (close: () => void) => ReactNode
  align?: 'left' | 'right'
  role: 'menu' | 'dialog'
}

export function Floating({ trigger, children, align = 'left', style, ...rest }: FloatingProps) {
  const root = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const [opened, setOpened] = useState<{ box: DOMRect; name: string } | null>(null)
  const button = () => root.current!.firstElementChild as HTMLElement

  const close = () => setOpened(null)
  function open() {
    // biome-ignore lint/performance/useDomNodeTextContent: the lines of a trigger would run together
    const name = button().ariaLabel ?? button().innerText
    setOpened({ box: button().getBoundingClientRect(), name })
  }
  function closeIfMoved() {
    const { top, left } = button().getBoundingClientRect()
    if (top !== opened?.box.top || left !== opened.box.left) close()
  }

  return (
    <div ref={root} className={styles.root}>
      {trigger({ open: opened !== null, toggle: opened ? close : open })}
      {opened && (
        <Panel
          aria-label={opened.name}
          {...rest}
          ref={panel}
          owner={root}
          opener={() => root.current && focusables(root.current)[0]}
          style={{ ...placeAtTrigger(opened.box, align), ...style }}
          onClose={close}
          onScrollOutside={closeIfMoved}
        >
          {children(close)}
        </Panel>
      )}
    </div>
  )
}

export interface MenuPanelProps extends Omit<ComponentProps<'div'>, 'role' | 'ref'> {
  at: { x: number; y: number }
  onClose: () => void
}

/** A menu at the pointer, or at any other point: open for as long as it is rendered, its first entry focused. */
export function MenuPanel({ at: { x, y }, onClose, style, ...rest }: MenuPanelProps) {
  const panel = useRef<HTMLDivElement>(null)
  const [before] = useState(() => document.activeElement)
  const [position, setPosition] = useState({ left: x, top: y })

  useLayoutEffect(() => {
    setPosition(placeAtPointer({ x, y }, panel.current!.getBoundingClientRect()))
    focusables(panel.current!)[0]?.focus()
  }, [x, y])

  return (
    <Panel
      {...rest}
      ref={panel}
      owner={panel}
      opener={() => before}
      role="menu"
      style={{ ...position, ...style }}
      onClose={onClose}
      onScrollOutside={onClose}
      onContextMenu={event => event.preventDefault()}
    />
  )
}

interface PanelProps extends ComponentProps<'div'> {
  ref: RefObject<HTMLDivElement | null>
  /** The panel with what belongs to it: a press elsewhere closes it, and so does the focus when it moves on. */
  owner: RefObject<HTMLElement | null>
  /** What has the focus again afterwards. */
  opener: () => Element | null | undefined
  onClose: () => void
  onScrollOutside: () => void
}

const STEP: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }

function Panel({ ref, owner, opener, onClose, onScrollOutside, className, ...panel }: PanelProps) {
  useLayer(event => {
    const step = STEP[event.key]
    if (event.key === 'Escape') onClose()
    else if (!step || !focusNeighbour(ref.current!, step)) return event.key !== 'Tab'
    event.preventDefault()
    return true
  })

  const closeFrom = useEffectEvent(({ target }: Event) => {
    if (isOutside(target as Element, owner.current!)) onClose()
  })
  const scrolled = useEffectEvent(({ target }: Event) => {
    if (!ref.current!.contains(target as Node)) onScrollOutside()
  })
  const resized = useEffectEvent(onClose)
  // Ends before the focus is given back, which would look like the focus moving on.
  useLayoutEffect(() => {
    const controller = new AbortController()
    const listen = (type: string, react: (event: Event) => void) =>
      window.addEventListener(type, react, { capture: true, signal: controller.signal })
    listen('mousedown', event => closeFrom(event))
    listen('focusin', event => closeFrom(event))
    listen('scroll', event => scrolled(event))
    listen('resize', () => resized())
    return () => controller.abort()
  }, [])
  useFocusReturn(ref, opener)

  // The browser's top layer: no ancestor can cut the panel off, cover it or move it.
  useLayoutEffect(() => {
    ref.current!.togglePopover(true)
  }, [ref])

  return (
    <div
      {...panel}
      {...keepEvents}
      ref={ref}
      popover="manual"
      className={cx('fixed', noDragRegion, styles.panel, className)}
    />
  )
}

/** A dialog that was opened from the panel lies over it, and what happens there is no reason to close it. */
function isOutside(target: Element, owner: Element) {
  const dialogOf = (element: Element) => element.closest('[data-layer="dialog"]')
  return !owner.contains(target) && dialogOf(target) === dialogOf(owner)
}

/** Among a menu's entries, or what else a panel offers to choose from. */
function focusNeighbour(panel: Element, step: number): boolean {
  const items = focusables(panel).filter(
    item => item.role?.startsWith('menuitem') || item.dataset.choice !== undefined,
  )
  const now = items.indexOf(document.activeElement as HTMLElement)
  items.at(now < 0 ? Math.min(step, 0) : (now + step) % items.length)?.focus()
  return items.length > 0
}
