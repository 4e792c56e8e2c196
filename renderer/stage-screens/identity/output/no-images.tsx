/** Says that nobody here can draw logos, with a button for each thing that helps. */
import { ImageOff, Plug, RotateCcw, Upload } from 'lucide-react'
import { useOpenIntegrations } from '../../../integrations/catalog'
import { Button, EmptyState, InlineAlert } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { ChangePipeline, OnlineButton } from '../../common'
import type { LoadedStage03 } from '../use-stage03'
import { canRetry } from './generation-error'
import styles from './output.module.css'

interface NoImagesProps {
  handle: LoadedStage03
  /** Lets the user upload a logo of their own, so that none has to be drawn. */
  onUpload: () => void
  /** Whether the notice has the screen’s primary button. */
  leads: boolean
  /** There are no logos yet, so this fills the pane. Otherwise it is a notice above them. */
  isNew: boolean
}

export function NoImages({ handle, onUpload, leads, isNew }: NoImagesProps) {
  const openIntegrations = useOpenIntegrations()
  const size = isNew ? 'md' : 'sm'
  const title = 'Nobody here can draw the logos yet'
  const help =
    handle.state.error ??
    'Connect ChatGPT, upload a logo of your own, or ask whoever runs your Plovin server for an image model. A pipeline without this stage needs none.'
  const buttons = (
    <>
      <Button
        size={size}
        variant={leads ? 'primary' : 'secondary'}
        icon={Plug}
        onClick={() => openIntegrations('chatgpt')}
      >
        Connect ChatGPT
      </Button>
      <StageActionsGuard>
        <Button size={size} icon={Upload} disabled={handle.busy} onClick={onUpload}>
          Upload a logo
        </Button>
      </StageActionsGuard>
      {canRetry(handle.state) && (
        <StageActionsGuard>
          <OnlineButton size={size} icon={RotateCcw} disabled={handle.isUnavailable} onClick={handle.retry}>
            Try again
          </OnlineButton>
        </StageActionsGuard>
      )}
      <ChangePipeline projectId={handle.state.projectId} stage={handle.state.stage} size={size} />
    </>
  )
  if (isNew) return <EmptyState icon={ImageOff} title={title} description={help} actions={buttons} />
  return (
    <InlineAlert tone="warning" icon={ImageOff} title={title}>
      {help}
      <div className={styles.ways}>{buttons}</div>
    </InlineAlert>
  )
}
