/** The one thing that brings Ollama further. */
import type { ConnectorApp, OllamaAccess } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import type { McpToolController } from '../../controllers/mcp-tool'
import { CheckAgain, ConnectButton, DownloadApp, OpenApp } from '../pieces'

interface OllamaNextActionProps {
  access: Pick<OllamaAccess, 'reachable' | 'effective'>
  /** Null for a server on another machine. */
  app: ConnectorApp | null
  name: string
  /** The workspace knows Ollama. */
  connected: boolean
  tool: Pick<McpToolController, 'busy' | 'checking' | 'detect' | 'openApp'>
  onConnect: () => void
}

export function OllamaNextAction({ access, app, name, connected, tool, onConnect }: OllamaNextActionProps) {
  const { reachable, effective } = access
  // On Linux it is no application, but a service.
  if (!reachable && app && OS.family !== 'linux') {
    if (!app.installed) return <DownloadApp app={app} />
    return <OpenApp tool={tool} label={app.running ? 'Open Ollama again' : 'Open Ollama'} awaited="Ollama" />
  }
  if (!reachable || !effective) return <CheckAgain tool={tool} />
  // What is connected for the first time is saved before.
  const busy = tool.busy === 'configure' ? 'test' : tool.busy
  return !connected && <ConnectButton name={name} tool={{ busy, test: onConnect }} />
}
