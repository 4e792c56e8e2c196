/** A panel over the whole window, for input, approval and confirmation. It holds the focus until it closes. */
import { TriangleAlert, X } from 'lucide-react'
import {
  type ComponentProps,
  type FormEvent,
  type ReactNode,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../controls'
import { cx } from '../cx'
import { noDragRegion } from '../drag-region'
import { Icon, type KitIcon } from '../icon'
import styles from './dialog.module.css'
import { focusables, useFocusReturn, wrapFocus } from './focus'
import { keepEvents, useLayer } from './stack'

/** What may have the first focus: not the closing button, a link in the footer's note or a text that scrolls. */
const TO_ACT_ON = ':not([data-close], [data-note] *, [role="log"])'

export interface DialogProps extends Omit<ComponentProps<'dialog'>, 'title' | 'onSubmit' | 'ref'> {
  title: ReactNode
  subtitle?: ReactNode
  icon?: KitIcon
  iconTone?: 'accent' | 'danger' | 'warning' | 'success'
  size?: 'sm' | 'md' | 'lg'
  width?: number
  /** What the dialog has asked for is running: until that is done, nothing closes it. */
  busy?: boolean
  /** The user has typed something that closing would lose: the dialog asks before it closes. */
  unsaved?: boolean
  onClose: () => void
  /** Makes the panel a form. */
  onSubmit?: () => void
  footer?: ReactNode
  footerNote?: ReactNode
  /** The content reaches from edge to edge. */
  flush?: boolean
  role?: 'dialog' | 'alertdialog'
}

export function Dialog({
  title,
  subtitle,
  icon,
  iconTone = 'accent',
  size = 'md',
  width,
  busy = false,
  unsaved = false,
  onClose,
  onSubmit,
  footer,
  footerNote,
  flush = false,
  role = 'dialog',
  className,
  style,
  children,
  ...rest
}: DialogProps) {
  const id = useId()
  const panel = useRef<HTMLDialogElement>(null)
  const opener = useRef<Element>(null)
  useLayoutEffect(() => lowerPanels(panel.current!), [])
  useFocusReturn(panel, () => opener.current)
  useLayoutEffect(() => focusFirst(panel.current!), [])

  const [isAskingToDiscard, setAskingToDiscard] = useState(false)
  const close = () => {
    if (busy) return
    if (unsaved) setAskingToDiscard(true)
    else onClose()
  }
  useLayer(event => {
    if (event.key === 'Tab') wrapFocus(event, panel.current!)
    if (event.key !== 'Escape') return true
    event.preventDefault()
    close()
    return true
  })

  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!busy) onSubmit?.()
  }
  const Frame = onSubmit ? 'form' : 'div'

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the panel only does what its Close button does
    <div
      {...keepEvents}
      data-layer="dialog"
      className={cx('fixed', noDragRegion, styles.overlay)}
      onMouseDown={event => {
        if (event.target !== event.currentTarget) return
        event.preventDefault()
        // The first press of a double click may have opened this dialog: the second one isn't meant for it.
        if (event.detail < 2) close()
      }}
    >
      <dialog
        aria-labelledby={`${id}-title`}
        aria-describedby={subtitle ? `${id}-subtitle` : undefined}
        {...rest}
        ref={panel}
        open
        role={role}
        aria-modal="true"
        tabIndex={-1}
        className={cx(styles.panel, styles[size], className)}
        style={{ width, ...style }}
      >
        <RunFirst
          run={() => {
            opener.current ??= document.activeElement
          }}
        />
        <Frame className={styles.frame} onSubmit={onSubmit && submit}>
          <Header
            id={id}
            title={title}
            subtitle={subtitle}
            icon={icon}
            iconTone={iconTone}
            busy={busy}
            onClose={close}
          />
          <div className={cx(styles.body, flush && styles.flush)}>{children}</div>
          {(footer || footerNote) && (
            <footer className={styles.footer}>
              <div data-note className={styles.note}>
                {footerNote}
              </div>
              {footer}
            </footer>
          )}
        </Frame>
      </dialog>
      {isAskingToDiscard && <DiscardQuestion onKeep={() => setAskingToDiscard(false)} onDiscard={onClose} />}
    </div>,
    document.body,
  )
}

type HeaderProps = Pick<DialogProps, 'title' | 'subtitle' | 'icon' | 'iconTone' | 'busy' | 'onClose'> & {
  /** The dialog is named and described by `id` with "-title" and "-subtitle". */
  id: string
}

const Header = ({ id, title, subtitle, icon, iconTone, busy, onClose }: HeaderProps) => (
  <header className={styles.header}>
    {icon && (
      <span className={styles.icon} data-tone={iconTone}>
        <Icon icon={icon} size={16} />
      </span>
    )}
    <div className={styles.heading}>
      <h2 id={`${id}-title`} className={styles.title}>
        {title}
      </h2>
      {subtitle && (
        <div id={`${id}-subtitle`} className={styles.subtitle}>
          {subtitle}
        </div>
      )}
    </div>
    <Button
      data-close
      variant="ghost"
      size="sm"
      icon={X}
      aria-label="Close"
      disabled={busy}
      onClick={onClose}
    />
  </header>
)

/** Unless something in the panel has taken the focus by itself. */
function focusFirst(panel: HTMLElement) {
  if (panel.contains(document.activeElement)) return
  const first = focusables(panel).find(element => element.matches(TO_ACT_ON))
  ;(first ?? panel).focus()
}

const DiscardQuestion = ({ onKeep, onDiscard }: { onKeep: () => void; onDiscard: () => void }) => (
  <Dialog
    role="alertdialog"
    size="sm"
    icon={TriangleAlert}
    iconTone="danger"
    title="Discard your changes?"
    onClose={onKeep}
    footer={
      <>
        <Button variant="ghost" autoFocus onClick={onKeep}>
          Keep editing
        </Button>
        <Button variant="danger" onClick={onDiscard}>
          Discard changes
        </Button>
      </>
    }
  >
    What you have entered isn’t saved.
  </Dialog>
)

/**
 * Takes the floating panels that are open out of the browser's top layer, where they would cover the dialog. The function that it
 * returns puts them back.
 */
function lowerPanels(dialog: HTMLElement) {
  const open = [...document.querySelectorAll<HTMLElement>('[popover]:popover-open')]
  const panelsBelow = open.filter(panel => !dialog.contains(panel))
  for (const panel of panelsBelow) panel.hidePopover()
  return () => {
    for (const panel of panelsBelow) {
      if (panel.isConnected) panel.showPopover()
    }
  }
}

/** Runs before anything after it in the dialog can take the focus by itself. */
function RunFirst({ run }: { run: () => void }) {
  const once = useEffectEvent(run)
  useLayoutEffect(() => once(), [])
  return null
}
