/** Asks before a provider is given up. */
import { Unplug } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Dialog } from '../../ui/kit'

export interface ConfirmProps {
  title: string
  /**
   * Is put inside a <p>, so it may hold text and inline elements, but no paragraphs, lists or
   * other blocks.
   */
  body: ReactNode
  /** What the button says. */
  confirm: string
  /**
   * Blocks Cancel and shows the danger button as loading, so the question can't be withdrawn by
   * that button while its action runs.
   */
  busy: boolean
  onCancel: () => void
  onConfirm: () => void
}

export const Confirm = ({ title, body, confirm, busy, onCancel, onConfirm }: ConfirmProps) => (
  <Dialog
    role="alertdialog"
    size="sm"
    icon={Unplug}
    iconTone="danger"
    title={title}
    busy={busy}
    onClose={onCancel}
    footer={
      <>
        <Button disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
        <Button variant="danger" icon={Unplug} loading={busy} onClick={onConfirm}>
          {confirm}
        </Button>
      </>
    }
  >
    <p>{body}</p>
  </Dialog>
)
