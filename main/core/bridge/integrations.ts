// The tools that the agents work with: found, installed, signed in to and tested.

import type { ConnectorStatus, SlackChannel } from '../../../common/connections'
import type { ConnectionTestResult, PlovinModels } from '../../integrations/answers'
import type { ConnectionCheck, IntegrationRecord, ListedIntegration } from '../../integrations/records'
import type { ProbeResult, TerminalEvent, ToolStatus } from '../../integrations/tool-adapter'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

export const IntegrationsChannels = channels('integrations:', {
  /** Waits a moment for GitHub's record to be brought in line. */
  list: ask<() => Result<ListedIntegration[]>>(),
  get: ask<(toolId: string) => Result<IntegrationRecord>>(),
  /** The last five checks of the connection, the newest first. */
  listChecks: ask<(toolId: string) => Result<ConnectionCheck[]>>(),
  /**
   * Disconnects the tool, and forgets what is kept of it on this machine; with `onlyHere`, only the latter.
   * Answers in a sentence what is left for the user to do.
   */
  disconnect: ask<(toolId: string, onlyHere?: boolean) => Result<string | null>>(),
  localStatus: ask<(toolId: string) => Result<ToolStatus>>(),
  install: ask<(toolId: string, method: string) => Result<ToolStatus>>(),
  signIn: ask<(toolId: string, mode: string) => Result<ToolStatus>>(),
  /** A test that failed is a success with `ok` false. */
  testConnection: ask<(toolId: string) => Result<ConnectionTestResult>>(),
  rotateToken: ask<(toolId: string) => Result<ConnectionTestResult>>(),
  runProbe: ask<(toolId: string) => Result<ProbeResult>>(),
  /** Answers the tool's program, which waits for a line of input. */
  sendInput: ask<(toolId: string, text: string) => Result<null>>(),
  mcpStatus: ask<(toolId: string) => Result<ConnectorStatus>>(),
  mcpAuthorize: ask<(toolId: string) => Result<ConnectorStatus>>(),
  /** Opens the desktop application, and doesn't wait until it answers. */
  mcpOpenApp: ask<(toolId: string) => Result<null>>(),
  mcpConfigure: ask<(toolId: string, input: unknown) => Result<ConnectorStatus>>(),
  mcpInstallServer: ask<(toolId: string) => Result<ConnectorStatus>>(),
  slackChannels: ask<() => Result<SlackChannel[]>>(),
  slackSendTest: ask<() => Result<{ channel: string }>>(),
  plovinModels: ask<() => Result<PlovinModels>>(),
  /** Null: the best one, whichever that is. */
  plovinSetModel: ask<(model: string | null) => Result<PlovinModels>>(),
  cancel: ask<(toolId: string) => void>(),
  /** What the tool's program prints. Only the window that asked for the operation is told. */
  terminalEvent: news<(event: TerminalEvent) => void>(),
})
