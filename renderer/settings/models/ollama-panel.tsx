/** The card of the Ollama server: its address, what it still needs, and the model that OpenCode runs on. */
import { Server } from 'lucide-react'
import { useState } from 'react'
import type { ConnectorStatus, OllamaAccess } from '../../../common/connections'
import type { IntegrationStatus } from '../../../main/integrations/records'
import type { McpToolController } from '../../integrations/controllers/mcp-tool'
import { ContextNote, PULL_HINT } from '../../integrations/setup/ollama/hints'
import { OllamaModelPicker } from '../../integrations/setup/ollama/model-picker'
import { OllamaNextAction } from '../../integrations/setup/ollama/next-action'
import { OllamaServerForm } from '../../integrations/setup/ollama/server-form'
import { BreakableText, ChangeLink, Note } from '../../integrations/setup/pieces'
import { OS } from '../../ui/format'
import styles from './models.module.css'
import { ProviderHeader } from './provider-header'

interface OllamaPanelProps {
  app: ConnectorStatus['app']
  access: OllamaAccess
  status: IntegrationStatus
  /**
   * The screen passes the controller with its own `configure`, which tests a connected Ollama
   * after each save.
   */
  tool: McpToolController
}

/**
 * Shows either the address form or the next action, with the model picker below once the server
 * answers, is saved and has a model that calls tools.
 */
export function OllamaPanel({ app, access, status, tool }: OllamaPanelProps) {
  const [isEditing, setIsEditing] = useState(false)
  const { url, saved, local, reachable, models } = access
  // False for an empty list too, so a server without models gets the same warning as one whose
  // models can't call tools.
  const callsTools = models.some(({ toolUse }) => toolUse)
  // Ollama was never set up, and nothing answers at its usual address: only the user knows where it is.
  const lacksServer = !saved && !reachable && !tool.checking
  // The form gets this as `onClose` only if the user opened it. When it is open because there is
  // no server, closing would lead nowhere, so it gets undefined.
  const close = () => setIsEditing(false)
  // A server that answers but was never saved has its address saved first; if that fails, no test
  // follows. A saved one goes straight to the test. The explicit test is needed because
  // `configure` skips its own while the status is 'disconnected'.
  async function connect() {
    if (saved || (await tool.configure({ url }))) void tool.test()
  }
  return (
    <div className={styles.card}>
      <ProviderHeader provider="ollama" icon={Server} status={status} detail={detailOf(access)} />
      <BreakableText text={url} />
      {isEditing || lacksServer ? (
        <OllamaServerForm
          access={access}
          tool={tool}
          onClose={isEditing ? close : undefined}
          onSaved={close}
        />
      ) : (
        <div className={styles.actions}>
          <OllamaNextAction
            access={access}
            app={app}
            name="Ollama"
            connected={status !== 'disconnected'}
            tool={tool}
            onConnect={connect}
          />
          <ChangeLink tool={tool} icon={Server} onClick={() => setIsEditing(true)}>
            {local ? 'Use another server' : 'Change the server or its key'}
          </ChangeLink>
        </div>
      )}
      {reachable && !callsTools && (
        <Note tone="warning">
          No model on this server calls tools. In a terminal: <code>{PULL_HINT}</code>, then check again.
        </Note>
      )}
      {reachable && saved && callsTools && (
        <OllamaModelPicker
          access={access}
          disabled={tool.busy !== null}
          onChoose={model => tool.configure({ model })}
        />
      )}
      {reachable && <ContextNote access={access} />}
    </div>
  )
}

/** "Ollama 0.12.6 · on this Mac" */
function detailOf({ reachable, version, local, key, error }: OllamaAccess) {
  // The version and key are left out for a server that doesn't answer: the error matters more, or
  // 'Not answering' if there is none.
  if (!reachable) return error ?? 'Not answering'
  const place = local ? `on ${OS.thisDevice}` : 'remote server'
  // `trim` removes the space left by a missing version, and `filter` drops the key's part if no
  // key is saved. Version 0.12.6 on another machine with a key gives 'Ollama 0.12.6 · remote
  // server · API key saved'.
  return [`Ollama ${version ?? ''}`.trim(), place, key && 'API key saved'].filter(Boolean).join(' · ')
}
