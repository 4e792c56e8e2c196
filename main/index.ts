// The main process: what happens at the start and at the end, in its fixed order.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { version } from '../package.json'
import { startAgents } from './agents'
import { answerUnbuiltChannels } from './core/bridge/unbuilt'
import { loadConfig, setConfig, testModeProblems } from './core/config'
import { initDiagnostics, registerDiagnosticsHandlers, stopDiagnostics } from './core/diagnostics'
import { clearAccountData, setupEcosystemState } from './core/ecosystem'
import { setShell, shell } from './core/shell'
import { createWindow, registerAppHandlers, showWindow, type WindowSetup } from './core/window'
import { initInterruptions, ready, registerWorkGuard, sessionChanged } from './core/work-guard'
import { embedServices } from './embedded-services'
import { type GitHubMirror, registerReposHandlers } from './git'
import { registerIntegrationsHandlers, registerMcpHandlers, setVaskSource } from './integrations'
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
  initDeepLinks,
  inWorkspace,
  onSessionChange,
  registerAuthHandlers,
  registerConnectivityHandlers,
  registerDeepLinkHandlers,
  registerVaultHandlers,
  registerWorkspaceHandlers,
  send,
  startMonitor,
} from './session'
import { createShell } from './shell'
import { registerDefinitionStages } from './stages/definition'

const TEST_CONFIGURATION_PROBLEM = 78

/** Where the build put the screens and the page script, beside this file's own folder. */
const build = fileURLToPath(new URL('..', import.meta.url))

const settings = loadConfig()
const problems = testModeProblems(settings)
if (problems.length) {
  for (const problem of problems) console.error(`[plovin] ${problem}`)
  process.exit(TEST_CONFIGURATION_PROBLEM)
}
setConfig(settings)

const window: WindowSetup = {
  files: join(build, 'renderer'),
  devServer: process.env.PLOVIN_DEV_SERVER || null,
  background: settings.testMode && process.env.PLOVIN_TEST_WINDOW !== 'visible',
}

setShell(
  createShell({
    name: settings.testMode ? 'plovin-arbenza-test' : 'Plovin Arbenza',
    version,
    packaged: false,
    testMode: settings.testMode,
    background: window.background,
    debugPort: settings.testDebugPort,
    userDataDir: settings.userDataDir,
    browser: settings.browser,
    openCommand: settings.openCommand,
    launchEnv: process.env as Record<string, string>,
    bridgeScript: readFileSync(join(build, 'page', 'page.js'), 'utf8'),
    firstWindow: { width: 1440, height: 900, background: '#0B1220' },
  }),
)
const { app } = shell()
initDiagnostics(join(app.path('userData'), 'logs'))

if (await initDeepLinks(() => showWindow(window))) {
  await embedServices()
  setupEcosystemState()
  onSessionChange(clearAccountData)
  app.on('ready', start)
  app.on('window-all-closed', () => process.platform !== 'darwin' && app.quit())
  app.on('will-quit', stopDiagnostics)
} else {
  app.quit()
}

/** Until GitHub is one of the workspace’s integrations, there is no record to keep in step. */
const gitHubMirror: GitHubMirror = {
  catchUp: async () => {},
  mirrorConnected: async () => {},
  mirrorDisconnected: async () => {},
}

function start(): void {
  void initInterruptions(app.path('userData'), { send, inWorkspace, activeWorkspaceId }).catch(() => {})
  gateReads(ready)
  onSessionChange(sessionChanged)
  onSessionChange(forgetActiveWorkspace)
  registerWorkGuard()

  registerAuthHandlers()
  registerWorkspaceHandlers()
  registerPipelineHandlers()
  registerPipelineFileHandlers()
  registerReposHandlers(gitHubMirror)
  registerMcpHandlers(gitHubMirror)
  setVaskSource(join(build, 'vask'))
  registerIntegrationsHandlers()
  startAgents()
  registerDefinitionStages()
  registerConnectivityHandlers()
  registerTemplatesHandlers()
  registerOnboardingHandlers()
  registerMetricsHandlers()
  registerCommentsHandlers()
  registerVaultHandlers()
  registerDeepLinkHandlers()
  registerDiagnosticsHandlers()
  registerAppHandlers()
  answerUnbuiltChannels()

  startMonitor()
  createWindow(window)
  app.on('activate', () => !shell().windows.all().length && createWindow(window))
}
