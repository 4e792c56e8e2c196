/** The state of the application's own MCP server and its latest calls, and what the user can change about it. */
import { useState } from 'react'
import { DEFAULT_MCP_PREFS } from '../../../main/core/bridge/mcp-server'
import type { Result } from '../../../main/core/result'
import type { McpServerPrefs, McpServerStatus } from '../../../main/mcp-support/records'
import { ask, asResult, useApi } from '../../ui/data'

/** How often the latest calls are read again. */
const ACTIVITY_MS = 4000
const NOT_LISTENING = 'The server is on but not listening. Try another port.'
const NEW_TOKEN = 'New token. Update the clients that were already connected.'

/** Shown until the main process has answered. */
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

export type McpServer = ReturnType<typeof useMcpServer>

export function useMcpServer() {
  const server = window.plovin!.mcpServer
  const [notice, setNotice] = useState<McpNotice | null>(null)
  const [busy, setBusy] = useState<'settings' | 'token' | null>(null)

  /** Shows a notice if the server should run but doesn't. Answers the status as it is. */
  const warnIfSilent = (answer: McpServerStatus) => {
    if (answer.enabled && !answer.running) setNotice({ tone: 'danger', text: NOT_LISTENING })
    return answer
  }

  // Not kept on disk: the status has the server's token.
  const { data: status, set } = useApi(
    'mcpServer.status',
    asResult(() => server.status().then(warnIfSilent)),
    [],
    { keep: false },
  )
  const { data: activity } = useApi('mcpServer.activity', asResult(server.activity), [], {
    everyMs: ACTIVITY_MS,
    keep: false,
  })

  async function change(
    operation: 'settings' | 'token',
    request: () => Promise<Result<McpServerStatus>>,
    failure: string,
  ) {
    setBusy(operation)
    setNotice(null)
    const answer = await ask(request, failure)
    if (answer.ok) {
      set(warnIfSilent(answer.data))
    } else {
      // The new settings are saved even so, and the server that ran with the old ones may have stopped.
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
      const isRenewed = await change('token', () => server.regenerateToken(), 'Couldn’t rotate the token.')
      if (isRenewed) setNotice({ tone: 'success', text: NEW_TOKEN })
    },
  }
}
