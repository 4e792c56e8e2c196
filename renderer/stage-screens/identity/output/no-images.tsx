/** Nobody here can draw logos: what helps, and the way to each of it. */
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
  /** The user has a logo and needs none drawn. */
  onUpload: () => void
  /** The way that leads on; false: ChatGPT is connected by now, and the start does. */
  leads: boolean
  /** There is nothing else to show. */
  isNew: boolean
}

export function NoImages({ handle, onUpload, leads, isNew }: NoImagesProps) {
  const openIntegrations = useOpenIntegrations()
  const size = isNew ? 'md' : 'sm'
  const title = 'Nobody here can draw the logos yet'
  const help =
    handle.state.error ??
    'Connect ChatGPT, upload a logo of your own, or ask whoever runs your Plovin server for an image model. A pipeline without this stage needs none.'
  const ways = (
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
  if (isNew) return <EmptyState icon={ImageOff} title={title} description={help} actions={ways} />
  return (
    <InlineAlert tone="warning" icon={ImageOff} title={title}>
      {help}
      <div className={styles.ways}>{ways}</div>
    </InlineAlert>
  )
}
