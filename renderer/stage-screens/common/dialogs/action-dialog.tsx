/** A dialog that asks a stage for something. It closes once that is taken, and says why when it is refused. */
import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import type { Failure } from '../../../../main/core/result'
import { NEEDS_CONNECTION, useConnectivity } from '../../../ui/data'
import { Button, type ButtonProps, Dialog, type DialogProps, InlineAlert, reveal } from '../../../ui/kit'
import styles from './dialogs.module.css'

export interface ActionDialogProps
  extends Pick<
    DialogProps,
    'title' | 'subtitle' | 'width' | 'footerNote' | 'unsaved' | 'onClose' | 'children'
  > {
  /** The refusal, or null. */
  run: () => Promise<Failure | null>
  /** What the button says that does it, before and meanwhile. */
  labels: readonly [action: string, doing: string]
  icon?: ButtonProps['icon']
  variant?: ButtonProps['variant']
  /** What the button says that closes the dialog. */
  cancelLabel?: string
  /** The action can't be done now. */
  disabled?: boolean
  /** Why not, where the dialog doesn't tell already. */
  disabledReason?: string
  /** The services have to take it at once: without them it would only fail. */
  needsServices?: boolean
  /** Somebody else has done it meanwhile: there is nothing left to ask. */
  isAnswered?: boolean
}

export function ActionDialog({
  run,
  labels: [action, doing],
  icon,
  variant = 'primary',
  cancelLabel: dismissal = 'Cancel',
  disabled: isHeld = false,
  disabledReason: reason,
  needsServices = false,
  isAnswered: over = false,
  onClose,
  children,
  ...dialog
}: ActionDialogProps) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const { online } = useConnectivity()
  const isAway = needsServices && !online
  const held = isHeld || isAway
  const problem = isAway ? `${NEEDS_CONNECTION}.` : (error ?? reason)
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (over && !busy) close()
  }, [over, busy])

  async function submit() {
    if (held) return
    const field = document.activeElement as HTMLElement | null
    setBusy(true)
    setError(null)
    const refusal = await run()
    if (!refusal) return onClose()
    flushSync(() => {
      setBusy(false)
      setError(refusal.message)
    })
    // The field has lost the focus while nothing could be typed.
    field?.focus({ preventScroll: true })
  }

  return (
    <Dialog
      {...dialog}
      busy={busy}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            {dismissal}
          </Button>
          <Button type="submit" variant={variant} icon={icon} loading={busy} disabled={held && !busy}>
            {busy ? doing : action}
          </Button>
        </>
      }
    >
      <fieldset disabled={busy} className={styles.body}>
        {children}
        {problem && !busy && (
          <InlineAlert ref={reveal} tone="danger">
            {problem}
          </InlineAlert>
        )}
      </fieldset>
    </Dialog>
  )
}
