/** The button that starts Docker, or that downloads it if it isn't installed. Other tools need Docker, too. */
import type { ConnectorApp } from '../../../../common/connections'
import type { McpToolController } from '../../controllers/mcp-tool'
import { DownloadApp, OpenApp } from '../pieces'

interface GetDockerProps {
  app: ConnectorApp
  tool: Pick<McpToolController, 'busy' | 'openApp'>
}

export const GetDocker = ({ app, tool }: GetDockerProps) =>
  app.installed ? (
    <OpenApp tool={tool} label="Start Docker" awaited="Docker" />
  ) : (
    <DownloadApp app={{ ...app, name: 'Docker Desktop' }} />
  )
