/** An attachment of a message: a stage, a version of a document, or a file. Pictures are shown themselves. */
import { ArrowUpRight, Download, File, FileText, Layers, LoaderCircle } from 'lucide-react'
import { useState } from 'react'
import { standingOf } from '../../../../common/whose-turn'
import type { FileAttachment, MessageAttachment } from '../../../../main/team/records'
import { sizeLabel, stageLabel } from '../../../ui/format'
import { Badge, Button, Icon, type KitIcon } from '../../../ui/kit'
import { attachmentMeta } from '../../common'
import styles from './attachments.module.css'
import { ImageLightbox } from './image-lightbox'
import { useImagePreview } from './previews'

/**
 * Typed over each kind of attachment, so a new kind doesn't compile until it has an icon here. The
 * composer's pending attachments take their icons from the same table.
 */
export const ICON: Readonly<Record<MessageAttachment['kind'], KitIcon>> = {
  artifact: FileText,
  stage: Layers,
  file: File,
}

/**
 * The switch has no default on purpose of the types: under strict checks, a new kind of attachment
 * is reported here until it has a title. The result serves as the visible name, the tooltip and
 * part of the label of the Open button.
 */
function titleOf(attachment: MessageAttachment): string {
  switch (attachment.kind) {
    case 'artifact':
      return attachment.fileName
    case 'stage':
      return stageLabel(attachment.stageNumber, attachment.stageName)
    case 'file':
      return attachment.name
  }
}

/**
 * What the owner of the message lets the user do with the attachment. A handler that is left out
 * also removes its button, so nothing has to be disabled.
 */
interface CardActions {
  /** Undefined for files, and until the message was sent. */
  onOpen?: () => void
  /**
   * Used for files and pictures only. The card of a stage or an artifact ignores it.
   */
  onSave?: () => void
  /**
   * Shows the Save button as busy, on the card as well as in the opened picture.
   */
  saving?: boolean
}

interface AttachmentCardProps extends CardActions {
  attachment: MessageAttachment
  conversationId: string
}

/**
 * Chooses between the plain card and the picture. The preview hook is called for each kind, even
 * for stages, because hooks must run in the same order at every drawing; it answers "none" for
 * what is no picture.
 */
export function AttachmentCard({ attachment, conversationId, ...actions }: AttachmentCardProps) {
  const preview = useImagePreview(conversationId, attachment)
  // A picture that couldn't be loaded becomes a plain file card, which still offers Save. The
  // check of the kind looks redundant beside the state "none", but it is what narrows the type to
  // the file that `ImageCard` needs.
  if (attachment.kind !== 'file' || preview.state === 'none' || preview.state === 'failed') {
    return <FileCard attachment={attachment} {...actions} />
  }
  const { onSave, saving } = actions
  // Only "loading" and "loaded" are left here, so null means that the picture is still on its way.
  const src = preview.state === 'loaded' ? preview.src : null
  return <ImageCard attachment={attachment} src={src} onSave={onSave} saving={saving} />
}

/**
 * Also stands in for a picture that can't be drawn. A file can get only a Save button, a stage or
 * an artifact only an Open button. The badge of a stage is worked out from the status and halt
 * held in the attachment itself, not from the project's present state.
 */
function FileCard({
  attachment,
  onOpen,
  onSave,
  saving = false,
}: CardActions & { attachment: MessageAttachment }) {
  const name = titleOf(attachment)
  return (
    <div className={styles.card}>
      <Icon icon={ICON[attachment.kind]} size={16} className={styles.icon} />
      <div className={styles.words}>
        <div title={name} className={attachment.kind === 'stage' ? styles.stageName : styles.name}>
          {name}
        </div>
        <div title={attachmentMeta(attachment)} className={styles.meta}>
          {attachmentMeta(attachment)}
        </div>
      </div>
      {attachment.kind === 'stage' && (
        <Badge status={standingOf({ status: attachment.stageStatus, halt: attachment.halt })} />
      )}
      {attachment.kind === 'file' && onSave && <SaveButton saving={saving} onClick={onSave} />}
      {attachment.kind !== 'file' && onOpen && (
        <Button
          size="sm"
          variant="ghost"
          iconRight={ArrowUpRight}
          aria-label={`Open ${name}`}
          onClick={onOpen}
        >
          Open
        </Button>
      )}
    </div>
  )
}

const SaveButton = ({ saving, onClick }: { saving: boolean; onClick: () => void }) => (
  <Button size="sm" variant="ghost" icon={Download} loading={saving} onClick={onClick}>
    Save
  </Button>
)

/**
 * There is no `onOpen`, since a press on the picture opens it in the lightbox, which this card
 * manages itself.
 */
interface ImageCardProps extends Omit<CardActions, 'onOpen'> {
  attachment: FileAttachment
  /** Null while the picture is loading. */
  src: string | null
}

/**
 * Name, size and Save are there from the start, so a picture can be saved while its preview is
 * still loading.
 */
function ImageCard({ attachment, src, saving = false, onSave }: ImageCardProps) {
  const { name, sizeBytes } = attachment
  const [isOpen, setIsOpen] = useState(false)
  // Set when the browser can't draw the data, although loading it succeeded. Nothing sets it back,
  // so the plain card stays for as long as this component is mounted.
  const [isBroken, setIsBroken] = useState(false)
  // Has to come after both `useState` calls, or the number of hooks would change between two
  // drawings.
  if (isBroken) return <FileCard attachment={attachment} onSave={onSave} saving={saving} />
  return (
    <figure className={styles.image}>
      {src ? (
        <button
          type="button"
          aria-label={`View ${name}`}
          className={styles.picture}
          onClick={() => setIsOpen(true)}
        >
          <img src={src} alt={name} draggable={false} onError={() => setIsBroken(true)} />
        </button>
      ) : (
        <div role="status" aria-busy aria-label={`Loading ${name}`} className={styles.loading}>
          <Icon icon={LoaderCircle} size={16} className={styles.spin} />
        </div>
      )}
      <figcaption className={styles.caption}>
        <span title={name} className={styles.name}>
          {name}
        </span>
        <span className={styles.size}>{sizeLabel(sizeBytes)}</span>
        {onSave && <SaveButton saving={saving} onClick={onSave} />}
      </figcaption>
      {isOpen && src && (
        <ImageLightbox
          name={name}
          src={src}
          saving={saving}
          onSave={onSave}
          onClose={() => setIsOpen(false)}
        />
      )}
    </figure>
  )
}
