/** Brings Docker up, for whatever needs it. */
import { AppWindow, Download } from 'lucide-react'
import type { ConnectorApp } from '../../../../main/integrations/connector'
import { Button, ButtonLink } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import { Note } from '../pieces'

interface GetDockerProps {
  app: ConnectorApp
  tool: Pick<McpToolController, 'busy' | 'openApp'>
}

export function GetDocker({ app, tool: { busy, openApp } }: GetDockerProps) {
  if (!app.installed) {
    return (
      <>
        <ButtonLink variant="primary" icon={Download} href={app.downloadUrl} target="_blank">
          Download Docker Desktop
        </ButtonLink>
        <Note>Install it, then come back and check again.</Note>
      </>
    )
  }
  const starting = busy === 'open'
  return (
    <Button
      variant="primary"
      icon={AppWindow}
      loading={starting}
      disabled={busy !== null && !starting}
      onClick={openApp}
    >
      {starting ? 'Waiting for Docker…' : 'Start Docker'}
    </Button>
  )
}
