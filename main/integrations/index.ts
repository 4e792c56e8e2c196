// What the rest of the main process may use of the tools that the pipeline works with.

export { registerMcpHandlers } from './code-hosts/handlers'
export {
  describeGitHub,
  type GitHubTool,
  gitHubMirror,
  gitHubRows,
  mirrorTool,
} from './code-hosts/mirror'
export { blankStatus, type Connector, type ConnectorTest, registerConnector } from './connector'
export { figma, type LocalApp, penDev } from './desktop-apps/apps'
export { appConnector, appStatus, openApp } from './desktop-apps/connector'
export { findApp, inspectApp, listening, serverPath } from './desktop-apps/find'
export { isRunning, launchApp, openAppLink } from './desktop-apps/launch'
export { GrantError, hasGrant, withSession } from './hosted-mcp/access'
export { hostedConnector, hostedStatus } from './hosted-mcp/connector'
export { hostedServer, missingToolsMessage } from './hosted-mcp/servers'
export {
  type LaterAreas,
  type OpencodeModel,
  provideLaterAreas,
  type TestTurn,
  type TestTurnResult,
} from './later-areas'
export {
  allTools,
  answerText,
  callTool,
  explainMcpError,
  limitedFetch,
  ServerError,
  serverOf,
  toolList,
  withMcp,
  withMcpProgram,
} from './mcp-client'
export { isTransient, MAX_ATTEMPTS, reasonWithoutAdvice, retryDelayMs, waitText } from './retries'
export { clearSealed, openSealed, readSealed, writeSealed } from './sealed'
export { isExpiring, testConnection } from './service/connection-test'
export { registerIntegrationsHandlers } from './service/handlers'
export { list as listIntegrations } from './service/list'
export { assertToolsReady } from './service/readiness'
export { listChecks, markUnreachable, noteSuccessfulUse, recordUse } from './service/workspace-records'
export type { Outcome, ToolContext } from './tool-adapter'
export { adapterFor } from './tools'
export { cleanEnv } from './tools/claude-env'
export { geminiFolder, readGeminiAuth } from './tools/gemini-auth'
export { ensureBrowser } from './tools/playwright/download'
export { clickArgs, dotenvValue, serverArgs } from './tools/playwright/server'
export {
  type BrowserAnswer,
  BrowserMissing,
  BrowserRefused,
  type BrowserSession,
  openBrowser,
  startBrowser,
} from './tools/playwright/session'
export { pageElements, plainText, refFor } from './tools/playwright/snapshot'
export { readVaskManifest, vaskFolder } from './tools/vask/installed'
export { ensureOpenCodeCommands, opencodeFolder } from './tools/vask/opencode-commands'
export { setVaskSource } from './tools/vask/package'
