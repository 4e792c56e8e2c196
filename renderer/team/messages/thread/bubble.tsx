/** One message of a conversation. For the user's own it also shows that one is being sent, waits or has failed. */
import { CircleAlert } from 'lucide-react'
import { memo } from 'react'
import { splitMentions } from '../../../../common/mentions'
import type { MessageAttachment } from '../../../../main/team/records'
import { useConnectivity } from '../../../ui/data'
import { clockTime } from '../../../ui/format'
import { Button, cx, Icon, LinkedText } from '../../../ui/kit'
import { TeamAvatar } from '../../common'
import { AttachmentCard } from '../attachments/attachment-card'
import type { ThreadMessage } from './messages'
import styles from './thread.module.css'

function withMentions(text: string, names: readonly string[]) {
  return splitMentions(text, names).map((part, index) => {
    if (!part.mention) return part.text
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
      <strong key={index} className={styles.mention}>
        {part.text}
      </strong>
    )
  })
}

export interface BubbleProps {
  message: ThreadMessage
  /** Whether the user has written it. */
  mine: boolean
  /** Shows author and time above the message. Only the first of several messages in a row has them. */
  showMeta: boolean
  /** The names of the members, to find those who are mentioned. */
  names: readonly string[]
  /** The id of the file that is being saved. */
  savingFile: string | null
  onRetry: (clientId: string) => void
  onDiscard: (clientId: string) => void
  onOpenAttachment: (attachment: MessageAttachment) => void
  onSaveFile: (attachment: MessageAttachment) => void
}

export const Bubble = memo(function Bubble({ message, mine, showMeta, names, ...more }: BubbleProps) {
  const { local, clientId, text, attachments, conversationId, createdAt } = message
  const { savingFile, onRetry, onDiscard, onOpenAttachment, onSaveFile } = more
  const author = message.authorName || 'Someone'

  const { online } = useConnectivity()
  const hasFailed = local?.status === 'failed'
  const waitsForConnection = !online && hasFailed && local.waits === true
  const needsUser = hasFailed && !waitsForConnection
  const isOnItsWay = local?.status === 'sending' || waitsForConnection
  return (
    <div className={cx(styles.message, mine && styles.mine, showMeta && styles.first)}>
      {!mine && (
        <div className={styles.author}>{showMeta && <TeamAvatar name={author} size="md" aria-hidden />}</div>
      )}
      <div className={styles.said}>
        {showMeta && (
          <div className={styles.meta}>
            <strong className={styles.name}>{mine ? 'You' : author}</strong>{' '}
            <span className={styles.time}>{isOnItsWay ? 'Sending…' : clockTime(createdAt)}</span>
          </div>
        )}
        <div className={cx(styles.bubble, isOnItsWay && styles.sending, needsUser && styles.failed)}>
          {text && (
            <p className={styles.text}>
              <LinkedText text={text} rest={part => withMentions(part, names)} />
            </p>
          )}
          {attachments.map((attachment, index) => (
            <AttachmentCard
              // biome-ignore lint/suspicious/noArrayIndexKey: the same thing may be attached twice
              key={index}
              attachment={attachment}
              conversationId={conversationId}
              saving={attachment.kind === 'file' && attachment.fileId === savingFile}
              onOpen={local || attachment.kind === 'file' ? undefined : () => onOpenAttachment(attachment)}
              onSave={local || attachment.kind !== 'file' ? undefined : () => onSaveFile(attachment)}
            />
          ))}
        </div>
        {waitsForConnection && clientId && (
          <div role="status" className={styles.waits}>
            <span>Goes out when the connection is back.</span>
            <Button variant="link" onClick={() => onDiscard(clientId)}>
              Discard
            </Button>
          </div>
        )}
        {needsUser && clientId && (
          <div role="alert" className={styles.failure}>
            <Icon icon={CircleAlert} size={13} />
            <span>{local.error || 'Couldn’t send.'}</span>
            <Button variant="link" onClick={() => onRetry(clientId)}>
              Retry
            </Button>
            <Button variant="link" onClick={() => onDiscard(clientId)}>
              Discard
            </Button>
          </div>
        )}
      </div>
    </div>
  )
})
