/** An attachment in the composer, which will be sent with the next message. */
import { LoaderCircle, X } from 'lucide-react'
import type { MessageAttachment } from '../../../../main/team/records'
import { cx, Icon } from '../../../ui/kit'
import { ICON } from './attachment-card'
import styles from './attachments.module.css'

interface PendingAttachmentProps {
  /**
   * Just the two values that are drawn, not a whole attachment: a file that is still uploading has
   * no record yet.
   */
  attachment: { kind: MessageAttachment['kind']; label: string }
  uploading?: boolean
  /**
   * Takes the place of the label in the tooltip and marks the entry as broken.
   */
  error?: string | null
  onRemove: () => void
}

/**
 * Removing is possible during an upload too. The upload's result is later matched by key, so an
 * entry that is gone doesn't come back.
 */
export function PendingAttachment({
  attachment: { kind, label },
  uploading = false,
  error,
  onRemove,
}: PendingAttachmentProps) {
  return (
    <span title={error ?? label} className={cx(styles.pending, error && styles.broken)}>
      <Icon
        icon={uploading ? LoaderCircle : ICON[kind]}
        size={13}
        className={uploading ? styles.spin : undefined}
      />
      <span className={styles.label}>{label}</span>
      <button type="button" aria-label={`Remove ${label}`} className={styles.remove} onClick={onRemove}>
        <Icon icon={X} size={12} />
      </button>
    </span>
  )
}
