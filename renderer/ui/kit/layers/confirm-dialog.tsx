/** Asks before something is lost. */
import type { ReactNode } from 'react'
import { Button } from '../controls'
import { InlineAlert } from '../display/notices'
import type { KitIcon } from '../icon'
import { Dialog, type DialogProps } from './dialog'
import styles from './dialog.module.css'

export interface ConfirmDialogProps extends Pick<DialogProps, 'title' | 'subtitle' | 'onClose'> {
  icon: KitIcon
  /** What the button says that does it. */
  confirm: string
  confirmIcon?: KitIcon
  /** What the button says that leaves everything as it is. */
  cancel?: string
  busy: boolean
  /** Why it didn't work. */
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
  ...title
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
        {/* Before a link in the text: Enter, pressed too soon, must do no harm. */}
        <Button variant="ghost" autoFocus disabled={busy} onClick={onClose}>
          {cancel}
        </Button>
        <Button variant="danger" icon={confirmIcon} loading={busy} onClick={onConfirm}>
          {confirm}
        </Button>
      </>
    }
    {...title}
  >
    <div className={styles.question}>
      {children}
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </div>
  </Dialog>
)
