/** Sets up a service or a desktop application with an MCP server: authorises it, opens it, tests it. */
import { useEffect, useRef } from 'react'
import type { ConnectorStatus } from '../../../common/connections'
import { ask } from '../../ui/data'
import { testOutcome, useToolOperations } from './operations'

/** How long an application that was opened may take to answer: some 21 seconds. */
const OPEN_POLL_MS = 1500
const OPEN_POLL_TRIES = 14

export type McpToolController = ReturnType<typeof useMcpTool>

/** The application has come up; what else is missing is the user's to do. */
function isUp({ authorized, kind, app, ollama, obsidian }: ConnectorStatus) {
  // Behind a token's tool, the application is only what its server will run in.
  const isThere = kind === 'token' ? app?.running : (ollama?.reachable ?? obsidian?.plugin?.mcp)
  return authorized || isThere === true
}

export function useMcpTool(toolId: string, enabled: boolean, onChanged: () => void) {
  const { integrations } = window.plovin!
  const { show, change, run, ...tool } = useToolOperations<
    ConnectorStatus,
    'authorize' | 'test' | 'rotate' | 'open' | 'configure' | 'install'
  >({
    toolId,
    enabled,
    read: () => integrations.mcpStatus(toolId),
    unread: 'Couldn’t check the MCP server.',
    needsUser: running => running === 'authorize',
  })

  const watched = useRef(true)
  useEffect(() => {
    watched.current = true
    return () => {
      watched.current = false
    }
  }, [])

  async function untilItAnswers() {
    for (let tries = 0; tries < OPEN_POLL_TRIES; tries++) {
      await new Promise(resolve => setTimeout(resolve, OPEN_POLL_MS))
      if (!watched.current) return
      const result = await ask(() => integrations.mcpStatus(toolId))
      if (!result.ok) continue
      show(result.data)
      if (isUp(result.data)) return
    }
  }

  return {
    ...tool,
    authorize: () =>
      run(
        'authorize',
        () => integrations.mcpAuthorize(toolId),
        status => {
          show(status)
          // GitHub is connected for the whole workspace with it.
          if (status.kind === 'repo') onChanged()
        },
      ),
    test: () =>
      run(
        'test',
        () => integrations.testConnection(toolId),
        result => {
          if (result.mcp) show(result.mcp)
          change(testOutcome(result))
          onChanged()
        },
      ),
    rotate: () =>
      run(
        'rotate',
        () => integrations.rotateToken(toolId),
        result => {
          if (result.mcp) show(result.mcp)
          const { ok, message } = result
          change(testOutcome({ ...result, message: ok ? `Token rotated. ${message}` : message }))
          onChanged()
        },
      ),
    /** What a form has collected. Answers whether it was saved. */
    configure: (input: unknown) =>
      run(
        'configure',
        () => integrations.mcpConfigure(toolId, input),
        status => {
          show(status)
          onChanged()
        },
      ),
    installServer: () => run('install', () => integrations.mcpInstallServer(toolId), show),
    openApp: () => run('open', () => integrations.mcpOpenApp(toolId), untilItAnswers),
  }
}
