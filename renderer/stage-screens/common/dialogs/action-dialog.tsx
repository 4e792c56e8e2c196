/** A dialog that asks a stage for something. It closes once that is taken, and says why when it is refused. */
import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import type { Failure } from '../../../../main/core/result'
import { NEEDS_CONNECTION, useConnectivity } from '../../../ui/data'
import { Button, type ButtonProps, Dialog, type DialogProps, InlineAlert, keepInView } from '../../../ui/kit'
import styles from './dialogs.module.css'

export interface ActionDialogProps
  extends Pick<
    DialogProps,
    'title' | 'subtitle' | 'width' | 'footerNote' | 'unsaved' | 'onClose' | 'children'
  > {
  /** Does what the dialog asks for. Answers why it was refused, or null. */
  run: () => Promise<Failure | null>
  /** What the main button says before it is pressed, and while the action runs. */
  labels: readonly [action: string, doing: string]
  icon?: ButtonProps['icon']
  variant?: ButtonProps['variant']
  /** What the button says that closes the dialog. */
  cancelLabel?: string
  /** The action can't be done now. */
  disabled?: boolean
  /** Why it can't be done, unless the dialog's content says that already. */
  disabledReason?: string
  /** The action can't wait for a connection: without one, the dialog says so. */
  needsServices?: boolean
  /** Somebody else has done it meanwhile, so the dialog closes. */
  isAnswered?: boolean
}

export function ActionDialog({
  run,
  labels: [action, doing],
  icon,
  variant = 'primary',
  cancelLabel = 'Cancel',
  disabled = false,
  disabledReason,
  needsServices = false,
  isAnswered = false,
  onClose,
  children,
  ...dialog
}: ActionDialogProps) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const { online } = useConnectivity()
  const isWithoutServices = needsServices && !online
  const canRun = !disabled && !isWithoutServices
  const problem = isWithoutServices ? `${NEEDS_CONNECTION}.` : (error ?? disabledReason)

  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (isAnswered && !busy) close()
  }, [isAnswered, busy])

  async function submit() {
    if (!canRun) return
    const field = document.activeElement as HTMLElement | null
    setBusy(true)
    setError(null)
    const refusal = await run()
    if (!refusal) return onClose()
    flushSync(() => {
      setBusy(false)
      setError(refusal.message)
    })
    // The fields were disabled while it ran, and the one that the user was in has lost the focus by that.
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
            {cancelLabel}
          </Button>
          <Button type="submit" variant={variant} icon={icon} loading={busy} disabled={!canRun && !busy}>
            {busy ? doing : action}
          </Button>
        </>
      }
    >
      <fieldset disabled={busy} className={styles.body}>
        {children}
        {problem && !busy && (
          <InlineAlert ref={keepInView} tone="danger">
            {problem}
          </InlineAlert>
        )}
      </fieldset>
    </Dialog>
  )
}
