/** One of the files that the stage delivers, as it will look and as it is written. */
import { useState } from 'react'
import type { Artifact } from '../../../../main/session/records'
import type { Deliverable, ShownDirection } from '../../../../main/stages/design/identity/records'
import { type ChangeRequest, useComments } from '../../../library/comments'
import { kb } from '../../../ui/format'
import { Button, Dialog } from '../../../ui/kit'
import { CommentableMarkdown } from '../../common'
import { stageOf, type VariantId } from '../brand/grounds'
import { directionTitle } from '../output/direction-card'
import { svgUrl } from '../svg-url'
import styles from './dialogs.module.css'

/** The files that are logos, with the version of the logo that each holds. */
const VARIANT: Record<string, VariantId | undefined> = {
  'logo.svg': 'color',
  'logo-mono.svg': 'mono',
  'logo-inverse.svg': 'inverse',
}

interface FileDialogProps {
  file: Deliverable
  /** The logo direction that the file belongs to. */
  direction: ShownDirection
  /** The file's last saved version. */
  artifact: Artifact | null
  changeRequest: ChangeRequest
  onClose: () => void
}

export function FileDialog({ file, direction, artifact, changeRequest, onClose }: FileDialogProps) {
  const { fileName, content, bytes } = file
  const variant = VARIANT[fileName]
  const comments = useComments(variant ? null : artifact)
  const [asSource, setAsSource] = useState(false)

  const contentShown = () => {
    if (asSource) {
      return (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable to be scrolled with keys
        <pre tabIndex={0} className={styles.source}>
          {content}
        </pre>
      )
    }
    if (variant) {
      return (
        <div style={{ background: stageOf(direction, variant) }} className={styles.picture}>
          <img src={svgUrl(content)} alt={fileName} draggable={false} />
        </div>
      )
    }
    return (
      <div className={styles.document}>
        <CommentableMarkdown
          artifact={artifact}
          source={content}
          comments={comments}
          changeRequest={changeRequest}
        />
      </div>
    )
  }

  return (
    <Dialog
      title={fileName}
      subtitle={`${directionTitle(direction)} · ${kb(bytes)}`}
      width={variant ? 560 : 720}
      flush
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" aria-pressed={asSource} onClick={() => setAsSource(!asSource)}>
            {asSource ? 'Show preview' : 'Show source'}
          </Button>
          <Button variant="primary" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      {contentShown()}
    </Dialog>
  )
}
