/** The button for the next step towards a working Ollama. */
import type { ConnectorApp, OllamaAccess } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import type { McpToolController } from '../../controllers/mcp-tool'
import { CheckAgain, ConnectButton, DownloadApp, OpenApp } from '../pieces'

interface OllamaNextActionProps {
  access: Pick<OllamaAccess, 'reachable' | 'effective'>
  /** Ollama on this computer. Null if its server is on another machine. */
  app: ConnectorApp | null
  name: string
  /** Whether the workspace has Ollama as connected. */
  connected: boolean
  tool: Pick<McpToolController, 'busy' | 'checking' | 'detect' | 'openApp'>
  onConnect: () => void
}

export function OllamaNextAction({ access, app, name, connected, tool, onConnect }: OllamaNextActionProps) {
  const { reachable, effective } = access
  // On Linux, Ollama is a service in the background: there is no application to open.
  if (!reachable && app && OS.family !== 'linux') {
    if (!app.installed) return <DownloadApp app={app} />
    return <OpenApp tool={tool} label={app.running ? 'Open Ollama again' : 'Open Ollama'} awaited="Ollama" />
  }
  if (!reachable || !effective) return <CheckAgain tool={tool} />
  // The first time, its address is saved before the test. The button looks busy during both.
  const busy = tool.busy === 'configure' ? 'test' : tool.busy
  return !connected && <ConnectButton name={name} tool={{ busy, test: onConnect }} />
}
