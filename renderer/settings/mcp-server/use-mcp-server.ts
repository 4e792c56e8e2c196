/** The application's own MCP server as the page sees it: how it stands, what the user changes, and its latest calls. */
import { useState } from 'react'
import { DEFAULT_MCP_PREFS } from '../../../main/core/bridge/mcp-server'
import type { Result } from '../../../main/core/result'
import type { McpServerPrefs, McpServerStatus } from '../../../main/mcp-support/records'
import { ask, plain, useApi } from '../../ui/data'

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

interface McpNotice {
  tone: 'success' | 'danger'
  text: string
}

export function useMcpServer() {
  const server = window.plovin!.mcpServer
  const [notice, setNotice] = useState<McpNotice | null>(null)
  const [busy, setBusy] = useState<'settings' | 'token' | null>(null)

  const warn = (answer: McpServerStatus) => {
    if (answer.enabled && !answer.running) setNotice({ tone: 'danger', text: NOT_LISTENING })
    return answer
  }
  // The server's token isn’t for the disk.
  const { data: status, set } = useApi(
    'mcpServer.status',
    plain(() => server.status().then(warn)),
    [],
    { keep: false },
  )
  const { data: activity } = useApi('mcpServer.activity', plain(server.activity), [], {
    everyMs: ACTIVITY_MS,
    keep: false,
  })

  async function change(
    what: 'settings' | 'token',
    request: () => Promise<Result<McpServerStatus>>,
    words: string,
  ) {
    setBusy(what)
    setNotice(null)
    const answer = await ask(request, words)
    if (answer.ok) {
      set(warn(answer.data))
    } else {
      // What was asked for is stored all the same, and what ran before may have stopped.
      await server.status().then(set, () => {})
      setNotice({ tone: 'danger', text: answer.error.message })
    }
    setBusy(null)
    return answer.ok
  }

  return {
    status: status ?? UNKNOWN,
    activity: activity ?? [],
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
