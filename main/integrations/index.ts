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
