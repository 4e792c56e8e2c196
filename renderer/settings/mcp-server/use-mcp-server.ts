/** The application's own MCP server as the page sees it: how it stands, what the user changes, and its latest calls. */
import { useEffect, useEffectEvent, useState } from 'react'
import { DEFAULT_MCP_PREFS } from '../../../main/core/bridge/mcp-server'
import type { Result } from '../../../main/core/result'
import type { McpActivity, McpServerPrefs, McpServerStatus } from '../../../main/mcp-support/records'
import { ask, usePolling } from '../../ui/data'

const ACTIVITY_MS = 4000
const NOT_LISTENING = 'The server is on but not listening. Try another port.'
const NEW_TOKEN = 'New token. Update the clients that were already connected.'

const UNKNOWN: McpServerStatus = {
  ...DEFAULT_MCP_PREFS,
  running: false,
  listenPort: null,
  url: null,
  token: null,
  stdio: null,
}

export interface McpNotice {
  tone: 'success' | 'danger'
  text: string
}

export function useMcpServer() {
  const server = window.plovin!.mcpServer
  const [status, setStatus] = useState(UNKNOWN)
  const [activity, setActivity] = useState<McpActivity[]>([])
  const [notice, setNotice] = useState<McpNotice | null>(null)
  const [busy, setBusy] = useState<'settings' | 'token' | null>(null)

  const show = (answer: McpServerStatus) => {
    setStatus(answer)
    if (answer.enabled && !answer.running) setNotice({ tone: 'danger', text: NOT_LISTENING })
  }
  const readActivity = () => server.activity().then(setActivity, () => {})
  const open = useEffectEvent(() => {
    server.status().then(show, () => {})
    void readActivity()
  })
  useEffect(() => open(), [])
  usePolling(readActivity, true, ACTIVITY_MS)

  async function change(
    what: 'settings' | 'token',
    request: () => Promise<Result<McpServerStatus>>,
    words: string,
  ) {
    setBusy(what)
    setNotice(null)
    const answer = await ask(request, words)
    if (answer.ok) show(answer.data)
    else {
      // What was asked for is stored all the same, and what ran before may have stopped.
      await server.status().then(setStatus, () => {})
      setNotice({ tone: 'danger', text: answer.error.message })
    }
    setBusy(null)
    return answer.ok
  }

  return {
    status,
    activity,
    busy,
    notice,
    dismiss: () => setNotice(null),
    set: (patch: Partial<McpServerPrefs>) =>
      change('settings', () => server.set(patch), 'Couldn’t start the MCP server on this computer.'),
    async renewToken() {
      const renewed = await change('token', () => server.regenerateToken(), 'Couldn’t rotate the token.')
      if (renewed) setNotice({ tone: 'success', text: NEW_TOKEN })
    },
  }
}
