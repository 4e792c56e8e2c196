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
  /** Draws the button that opens the panel. */
  trigger: (state: { open: boolean; toggle: () => void }) => ReactNode
  children: (close: () => void) => ReactNode
  align?: 'left' | 'right'
  role: 'menu' | 'dialog'
}

export function Floating({ trigger, children, align = 'left', style, ...rest }: FloatingProps) {
  const root = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  /** Where the button was when the panel opened, and the button's text, which names the panel. Null while it is closed. */
  const [opened, setOpened] = useState<{ box: DOMRect; name: string } | null>(null)
  const triggerButton = () => root.current!.firstElementChild as HTMLElement

  const close = () => setOpened(null)
  function open() {
    // biome-ignore lint/performance/useDomNodeTextContent: the lines of a trigger would run together
    const name = triggerButton().ariaLabel ?? triggerButton().innerText
    setOpened({ box: triggerButton().getBoundingClientRect(), name })
  }
  function closeIfMoved() {
    const { top, left } = triggerButton().getBoundingClientRect()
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

interface MenuPanelProps extends Omit<ComponentProps<'div'>, 'role' | 'ref'> {
  /** The point in the window where it opens. */
  at: { x: number; y: number }
  onClose: () => void
}

/** A menu at the pointer, or at any other point: open for as long as it is rendered, its first entry focused. */
export function MenuPanel({ at: { x, y }, onClose, style, ...rest }: MenuPanelProps) {
  const panel = useRef<HTMLDivElement>(null)
  const [focusedBefore] = useState(() => document.activeElement)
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
      opener={() => focusedBefore}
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
  /** The element that gets the focus back when the panel closes. */
  opener: () => Element | null | undefined
  onClose: () => void
  onScrollOutside: () => void
}

const STEP: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }

function Panel({ ref, owner, opener, onClose, onScrollOutside, className, ...panel }: PanelProps) {
  useLayer(event => {
    const step = STEP[event.key]
    if (event.key === 'Escape') {
      onClose()
    } else {
      const hasMoved = step !== undefined && focusNeighbour(ref.current!, step)
      // Tab may lead out of the panel, so the layer around it gets that key, too.
      if (!hasMoved) return event.key !== 'Tab'
    }
    event.preventDefault()
    return true
  })

  const closeIfOutside = useEffectEvent(({ target }: Event) => {
    if (isOutside(target as Element, owner.current!)) onClose()
  })
  const closeOnScroll = useEffectEvent(({ target }: Event) => {
    if (!ref.current!.contains(target as Node)) onScrollOutside()
  })
  const closeOnResize = useEffectEvent(onClose)
  // Stands before `useFocusReturn`, so that it ends first: else giving the focus back would look like the focus moving on.
  useLayoutEffect(() => {
    const controller = new AbortController()
    const listen = (type: string, react: (event: Event) => void) =>
      window.addEventListener(type, react, { capture: true, signal: controller.signal })
    listen('mousedown', event => closeIfOutside(event))
    listen('focusin', event => closeIfOutside(event))
    listen('scroll', event => closeOnScroll(event))
    listen('resize', () => closeOnResize())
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

/**
 * Moves the focus to the next entry of a menu, or to the next thing that a panel offers to choose from. Around the ends it goes
 * on at the other. False: there is nothing to choose from.
 */
function focusNeighbour(panel: Element, step: number): boolean {
  const items = focusables(panel).filter(
    item => item.role?.startsWith('menuitem') || item.dataset.choice !== undefined,
  )
  const focusedIndex = items.indexOf(document.activeElement as HTMLElement)
  // While none has the focus, the way down begins at the first (0), and the way up at the last (-1).
  const nextIndex = focusedIndex < 0 ? Math.min(step, 0) : (focusedIndex + step) % items.length
  items.at(nextIndex)?.focus()
  return items.length > 0
}
