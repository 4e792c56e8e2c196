/** Connects a service or a desktop application: authorises it, saves its settings, opens it, tests it. */
import { useEffect, useRef } from 'react'
import type { ConnectorStatus } from '../../../common/connections'
import { ask } from '../../ui/data'
import { type ToolOptions, testOutcome, useToolOperations } from './operations'

/** An application that was opened is asked 14 times, which gives it 21 seconds to come up. */
const OPEN_POLL_MS = 1500
const OPEN_POLL_TRIES = 14

export type McpToolController = ReturnType<typeof useMcpTool>

/** Whether the application that was opened runs by now. What may still be missing then is for the user to do. */
function hasComeUp({ authorized, kind, app, ollama, obsidian }: ConnectorStatus) {
  // For tools with a token, the application is only where their server runs, as Docker: it needn't answer itself.
  const isAnswering = kind === 'token' ? app?.running : (ollama?.reachable ?? obsidian?.plugin?.mcp)
  return authorized || isAnswering === true
}

export function useMcpTool({ toolId, enabled, onChanged }: ToolOptions) {
  const { integrations } = window.plovin!
  const { showStatus, changeState, run, ...tool } = useToolOperations<
    ConnectorStatus,
    'authorize' | 'test' | 'rotate' | 'open' | 'configure' | 'install'
  >({
    toolId,
    enabled,
    read: () => integrations.mcpStatus(toolId),
    noAnswerText: 'Couldn’t check the MCP server.',
    needsUser: running => running === 'authorize',
  })

  const isMounted = useRef(true)
  useEffect(() => {
    isMounted.current = true
    return () => {
      isMounted.current = false
    }
  }, [])

  async function pollUntilUp() {
    for (let attempt = 0; attempt < OPEN_POLL_TRIES; attempt++) {
      await new Promise(resolve => setTimeout(resolve, OPEN_POLL_MS))
      if (!isMounted.current) return
      const result = await ask(() => integrations.mcpStatus(toolId))
      if (!result.ok) continue
      showStatus(result.data)
      if (hasComeUp(result.data)) return
    }
  }

  return {
    ...tool,
    authorize: () =>
      run(
        'authorize',
        () => integrations.mcpAuthorize(toolId),
        status => {
          showStatus(status)
          // Authorising GitHub connects it for the whole workspace.
          if (status.kind === 'repo') onChanged()
        },
      ),
    test: () =>
      run(
        'test',
        () => integrations.testConnection(toolId),
        result => {
          if (result.mcp) showStatus(result.mcp)
          changeState(testOutcome(result))
          onChanged()
        },
      ),
    rotate: () =>
      run(
        'rotate',
        () => integrations.rotateToken(toolId),
        result => {
          if (result.mcp) showStatus(result.mcp)
          const { ok, message } = result
          changeState(testOutcome({ ...result, message: ok ? `Token rotated. ${message}` : message }))
          onChanged()
        },
      ),
    /** Saves what the user has entered in the tool's form. Answers whether it was saved. */
    configure: (input: unknown) =>
      run(
        'configure',
        () => integrations.mcpConfigure(toolId, input),
        status => {
          showStatus(status)
          onChanged()
        },
      ),
    installServer: () => run('install', () => integrations.mcpInstallServer(toolId), showStatus),
    openApp: () => run('open', () => integrations.mcpOpenApp(toolId), pollUntilUp),
  }
}
