// Starts the parts of the application, in an order that matters: first what others build on, and the window last.

import { join } from 'node:path'
import { setCompareWorker } from '../services'
import { startAgents } from './agents'
import {
  exportDocuments,
  reachVault,
  readProxyLogin,
  readTestHost,
  registerConnectors,
  ssh,
  startRelay,
} from './connectors'
import { registerDiagnosticsHandlers, stopDiagnostics } from './core/diagnostics'
import { clearAccountData, setupEcosystemState } from './core/ecosystem'
import { shell } from './core/shell'
import { createWindow, registerAppHandlers, type WindowSetup } from './core/window'
import { initInterruptions, leaveWork, ready, registerWorkGuard, sessionChanged } from './core/work-guard'
import { embedServices, ownData } from './embedded-services'
import { registerReposHandlers } from './git'
import {
  gitHubMirror,
  registerIntegrationsHandlers,
  registerMcpHandlers,
  setVaskSource,
} from './integrations'
import { endRemoteSupport, registerMcpSupport } from './mcp-support'
import {
  registerCommentsHandlers,
  registerMetricsHandlers,
  registerOnboardingHandlers,
  registerPipelineFileHandlers,
  registerPipelineHandlers,
  registerTemplatesHandlers,
} from './pipeline'
import {
  activeWorkspaceId,
  forgetActiveWorkspace,
  gateReads,
  inWorkspace,
  onAnotherUser,
  onSessionChange,
  registerAuthHandlers,
  registerConnectivityHandlers,
  registerDeepLinkHandlers,
  registerVaultHandlers,
  registerWorkspaceHandlers,
  send,
  sendLeft,
  startMonitor,
  tellEnd,
} from './session'
import {
  exportDocumentsWith,
  registerStages,
  setDesignWorker,
  setTestReporters,
  setTraceWorker,
} from './stages'
import { registerTeam } from './team'
import { beginUpdate, isBeingUpdated, registerUpdates, type StartedUpdate } from './updates'

/** `build` is the folder with the built screens and the command pack. */
export async function beginApplication(window: WindowSetup, build: string): Promise<void> {
  // A new version is just taking this one's place.
  if (isBeingUpdated()) return shell().app.exit(0)
  const data = ownData()
  const update = beginUpdate(data)
  // When a new version on trial can't open the services' database, it ends, and the version before takes over at once.
  const onFailure = update.isOnTrial ? () => shell().app.exit(1) : undefined
  const { opened } = await embedServices(process.env, onFailure)
  // The file in which the maker's other applications see how this one stands.
  setupEcosystemState()
  onSessionChange(clearAccountData)

  const { app } = shell()
  app.on('ready', () => start(window, build, { ...update, data, opened }))
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit()
  })
  app.on('will-quit', endRemoteSupport)
  app.on('will-quit', stopDiagnostics)
}

function start(window: WindowSetup, build: string, update: StartedUpdate): void {
  const { app } = shell()
  void initInterruptions(app.path('userData'), { send, inWorkspace, activeWorkspaceId, tellEnd }).catch(
    () => {},
  )
  // Nothing is read from the services before the runs are closed that were cut off when the application last ended.
  gateReads(ready)
  onSessionChange(sessionChanged)
  onSessionChange(forgetActiveWorkspace)
  onAnotherUser(leaveWork)
  registerWorkGuard()

  registerAuthHandlers()
  registerWorkspaceHandlers()
  registerPipelineHandlers()
  registerPipelineFileHandlers()

  registerReposHandlers(gitHubMirror)
  registerMcpHandlers(gitHubMirror)
  setVaskSource(join(build, 'vask'))
  registerIntegrationsHandlers()
  registerConnectors()

  startAgents({
    reachVault: () => reachVault(),
    startRelay,
    ssh,
    testHost: readTestHost,
    proxyLogin: readProxyLogin,
  })

  // Programs that run in threads of their own, and the reporters that the products' test runners load.
  setTraceWorker(join(build, 'main'))
  setDesignWorker(join(build, 'main'))
  setCompareWorker(join(build, 'main'))
  setTestReporters(join(build, 'main/reporters'))

  registerStages()
  exportDocumentsWith(exportDocuments)

  registerConnectivityHandlers()
  registerTemplatesHandlers()
  registerOnboardingHandlers()
  registerMetricsHandlers()
  registerCommentsHandlers()
  registerVaultHandlers()
  registerDeepLinkHandlers()

  registerTeam()
  registerUpdates(update)
  // This file isn't in `build`, which is another folder for each version: clients keep the path for months.
  registerMcpSupport(join(build, '../../bridge-tool/mcp-bridge.mjs'))
  registerDiagnosticsHandlers()
  registerAppHandlers()

  // What the last process couldn't tell the services any more.
  sendLeft()
  startMonitor()
  createWindow(window)
  app.on('activate', () => {
    if (!shell().windows.all().length) createWindow(window)
  })
}
