// The connector for desktop applications that have an MCP server: whether one is installed, open and answering.

import { counted } from '../../../common/amounts'
import type { ConnectorStatus } from '../../../common/connections'
import { OS } from '../../core/platform'
import { firstLine, redact, tildify } from '../../core/process'
import { blankStatus, type Connector } from '../connector'
import type { Outcome } from '../tool-adapter'
import type { LocalApp, McpApp } from './apps'
import { checkServer } from './check'
import { findApp, inspectApp, listening, serverPath } from './find'
import { launchApp } from './launch'

const OPEN_MS = 15_000

export const appConnector = (app: McpApp): Connector => ({
  status: () => appStatus(app),
  test: () => test(app),
  // Rows whose value isn't known are left out, since spreading a false or empty value adds
  // nothing. Only `transport` and `tools` are there in every case, the latter as "0" when the
  // server hasn't answered.
  configFor: ({ transport, serverUrl, app: installedApp, server, tools }) => ({
    transport: `${transport} · local app`,
    ...(transport === 'http' && { url: serverUrl }),
    ...(installedApp?.version && { app: `${app.appName} ${installedApp.version}` }),
    ...(server && { server: `${server.name} ${server.version}`.trim() }),
    tools: String(tools.length),
  }),
  openApp: () => openApp(app),
})

/**
 * Goes step by step: application found, server known, application running, address listening,
 * server answering. It returns at the first step that isn't met, with what is known so far. Only
 * the last step sets `authorized`, and `problemOf` works out from the rest which step was missing.
 */
export async function appStatus(app: McpApp): Promise<ConnectorStatus> {
  const { server } = app
  const path = await findApp(app)
  const [appState, account, endpoint] = await Promise.all([
    inspectApp(app, path),
    path && app.readAccount?.(),
    path && (server.transport === 'stdio' ? serverPath(server, path) : server.url),
  ])
  const appFacts = {
    ...appState,
    account: account || null,
    serverSwitch: server.transport === 'http' ? server.switchHint : null,
  }
  const status = blankStatus({
    toolId: app.toolId,
    kind: 'app',
    transport: server.transport,
    serverUrl: server.transport === 'stdio' ? tildify(endpoint || '') : endpoint || '',
    app: appFacts,
    // Stays 0 unless the server answers.
    latencyMs: 0,
  })

  if (!path) return status
  if (!endpoint) {
    // Comes before the check for a running application, so an application without a server is
    // reported even while it is closed.
    const error = `This version of ${app.appName} doesn’t include an MCP server. Update ${app.appName}.`
    return { ...status, error }
  }
  if (!appState.running) return status
  // A server that isn't listening is no error: `error` stays null and `authorized` false, which
  // `problemOf` reads as switched off. A stdio server needs no such check, because `checkServer`
  // starts it itself.
  if (server.transport === 'http' && !(await listening(endpoint))) return status

  try {
    // The document belongs to the facts about the application, so it is taken out. The rest
    // overwrites the blank `server`, `tools` and `latencyMs`.
    const { document, ...answer } = await checkServer(app, endpoint)
    return { ...status, ...answer, authorized: true, app: { ...appFacts, document } }
  } catch (error) {
    return { ...status, error: (error as Error).message }
  }
}

async function test(app: McpApp) {
  // The latency moves from the status to the test's own result and is not repeated in the `status`
  // that goes with it.
  const { latencyMs = 0, ...status } = await appStatus(app)
  const problem = problemOf(app, status)
  if (problem) return { ok: false, onlyHere: true, latencyMs, message: problem, status }
  const { server, tools } = status
  const serverName = server ? `${server.name} ${server.version}`.trim() : status.product
  const program = `${app.appName} ${status.app?.version ?? ''}`.trim()
  return {
    ok: true,
    latencyMs,
    message: `${program} · ${serverName} · ${counted(tools.length, 'tool')}`,
    status,
  }
}

/**
 * The order counts. `error` goes before `running`, because a missing server is noted for a closed
 * application too. Whatever is left after `authorized` is open and without an error, yet its
 * server didn't listen.
 */
function problemOf({ appName, server }: McpApp, { app, error, authorized }: ConnectorStatus): string | null {
  if (!app?.installed) return `${appName} isn’t installed on ${OS.thisDevice}.`
  if (error) return error
  if (!app.running) return `${appName} isn’t open.`
  if (authorized) return null
  const hint = server.transport === 'http' ? server.switchHint : ''
  return `${appName}’s MCP server is off. ${hint}`.trim()
}

export async function openApp(app: LocalApp): Promise<Outcome> {
  // macOS opens an application by its bundle id, so no path is searched for, and a missing
  // application only shows in the result of the launch. Other systems need the path, and without
  // one nothing is launched.
  const byId = OS.family === 'mac' && app.bundleId !== undefined
  const path = byId ? null : await findApp(app)
  if (!byId && !path) return { ok: false, message: `${app.appName} isn’t installed on ${OS.thisDevice}.` }
  const result = await launchApp({ bundleId: app.bundleId, path }, { timeoutMs: OPEN_MS })
  if (result.code === 0) return { ok: true, message: `Opening ${app.appName}…` }
  // The output of the launch is shown to the user, so it is redacted first. What was printed as an
  // error takes precedence over ordinary output.
  const message = firstLine(redact(result.stderr), redact(result.stdout)) || `Couldn’t open ${app.appName}.`
  return { ok: false, message }
}
