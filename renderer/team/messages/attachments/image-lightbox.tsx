/** Shows a picture as large as the window. */
import { Download, X } from 'lucide-react'
import { useId, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button, cx, keepEvents, noDragRegion, useLayer } from '../../../ui/kit'
import { useFocusReturn, wrapFocus } from '../../../ui/kit/layers/focus'
import styles from './attachments.module.css'

interface ImageLightboxProps {
  name: string
  src: string
  saving?: boolean
  onSave?: () => void
  onClose: () => void
}

export function ImageLightbox({ name, src, saving = false, onSave, onClose }: ImageLightboxProps) {
  const id = useId()
  const panel = useRef<HTMLDivElement>(null)
  const [opener] = useState(() => document.activeElement)
  useFocusReturn(panel, () => opener)
  useLayoutEffect(() => panel.current!.focus(), [])

  // Always true: the picture keeps every key for itself, and what lies below it gets none.
  useLayer(event => {
    if (event.key === 'Tab') wrapFocus(event, panel.current!)
    if (event.key !== 'Escape') return true
    event.preventDefault()
    onClose()
    return true
  })

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the picture only does what its Close button does
    <div
      {...keepEvents}
      data-layer="dialog"
      className={cx('fixed', noDragRegion, styles.overlay)}
      onMouseDown={event => {
        const { target } = event
        // The second press of a double click may still belong to what opened the picture.
        const isSecondPress = event.detail > 1
        if (!(target instanceof HTMLElement) || target.closest('header, img') || isSecondPress) return
        event.preventDefault()
        onClose()
      }}
    >
      <div
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-labelledby={id}
        tabIndex={-1}
        className={styles.lightbox}
      >
        <header className={styles.heading}>
          <h2 id={id} title={name} className={styles.headline}>
            {name}
          </h2>
          {onSave && (
            <Button icon={Download} loading={saving} onClick={onSave}>
              Save
            </Button>
          )}
          <Button variant="ghost" icon={X} aria-label="Close" onClick={onClose} />
        </header>
        <div className={styles.stage}>
          <img src={src} alt={name} draggable={false} />
        </div>
      </div>
    </div>,
    document.body,
  )
}
