/** Asks before something is lost. */
import type { ReactNode } from 'react'
import { Button } from '../controls'
import { InlineAlert } from '../display/notices'
import type { KitIcon } from '../icon'
import { Dialog, type DialogProps } from './dialog'
import styles from './dialog.module.css'

interface ConfirmDialogProps extends Pick<DialogProps, 'title' | 'subtitle' | 'onClose'> {
  icon: KitIcon
  /** The label of the button that does what is asked about. */
  confirm: string
  confirmIcon?: KitIcon
  /** The label of the button that leaves everything as it is. */
  cancel?: string
  busy: boolean
  /** Why it failed after the user had confirmed it. Null: it hasn't. */
  error?: string | null
  onConfirm: () => void
  children: ReactNode
}

export const ConfirmDialog = ({
  icon,
  confirm,
  confirmIcon,
  cancel = 'Cancel',
  busy,
  error = null,
  onClose,
  onConfirm,
  children,
  ...titles
}: ConfirmDialogProps) => (
  <Dialog
    role="alertdialog"
    size="sm"
    icon={icon}
    iconTone="danger"
    busy={busy}
    onClose={onClose}
    footer={
      <>
        {/* It has the focus from the start, even before a link in the text: Enter, pressed too soon, must do no harm. */}
        <Button variant="ghost" autoFocus disabled={busy} onClick={onClose}>
          {cancel}
        </Button>
        <Button variant="danger" icon={confirmIcon} loading={busy} onClick={onConfirm}>
          {confirm}
        </Button>
      </>
    }
    {...titles}
  >
    <div className={styles.question}>
      {children}
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </div>
  </Dialog>
)
