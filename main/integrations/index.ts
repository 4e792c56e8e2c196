// What the rest of the main process may use of the tools that the pipeline works with.

export {
  type Connector,
  type ConnectorApp,
  type ConnectorParts,
  type ConnectorStatus,
  type ConnectorTest,
  type ConnectorTool,
  registerConnector,
} from './connector'
export {
  handIn,
  type LaterAreas,
  type ModelProvider,
  type OpencodeModel,
  type SlackChannel,
  type TestTurn,
  type TestTurnResult,
} from './later-areas'
export type {
  Outcome,
  ProbeResult,
  TerminalEvent,
  TerminalStep,
  ToolAdapter,
  ToolContext,
  ToolStatus,
} from './tool-adapter'
export { cleanEnv } from './tools/claude-env'
export { type GeminiAuth, geminiFolder, readGeminiAuth } from './tools/gemini-auth'
export { ensureBrowser } from './tools/playwright/download'
export { serverArgs } from './tools/playwright/server'
export { readManifest as readVaskManifest, vaskFolder } from './tools/vask/installed'
export { ensureOpenCodeCommands } from './tools/vask/opencode-commands'
