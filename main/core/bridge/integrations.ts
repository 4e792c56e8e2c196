// The tools that the agents work with: found, installed, signed in to and tested.

import type { ConnectionTestResult, PlovinModels } from '../../integrations/answers'
import type { ConnectorStatus } from '../../integrations/connector'
import type { SlackChannel } from '../../integrations/later-areas'
import type { ConnectionCheck, IntegrationRecord } from '../../integrations/records'
import type { ProbeResult, TerminalEvent, ToolStatus } from '../../integrations/tool-adapter'
import type { Result } from '../result'

export const IntegrationsChannels = {
  list: 'integrations:list',
  get: 'integrations:get',
  listChecks: 'integrations:list-checks',
  disconnect: 'integrations:disconnect',
  localStatus: 'integrations:local-status',
  install: 'integrations:install',
  signIn: 'integrations:sign-in',
  testConnection: 'integrations:test-connection',
  rotateToken: 'integrations:rotate-token',
  runProbe: 'integrations:run-probe',
  sendInput: 'integrations:send-input',
  mcpStatus: 'integrations:mcp-status',
  mcpAuthorize: 'integrations:mcp-authorize',
  mcpOpenApp: 'integrations:mcp-open-app',
  mcpConfigure: 'integrations:mcp-configure',
  mcpInstallServer: 'integrations:mcp-install-server',
  slackChannels: 'integrations:slack-channels',
  slackSendTest: 'integrations:slack-send-test',
  plovinModels: 'integrations:plovin-models',
  plovinSetModel: 'integrations:plovin-set-model',
  cancel: 'integrations:cancel',
  terminalEvent: 'integrations:terminal-event',
} as const

export interface IntegrationsRequests {
  /** Waits a moment for GitHub's record to be brought in line. */
  'integrations:list': () => Result<IntegrationRecord[]>
  'integrations:get': (toolId: string) => Result<IntegrationRecord>
  /** The last five, the newest first. */
  'integrations:list-checks': (toolId: string) => Result<ConnectionCheck[]>
  /**
   * Also forgets what is kept of the tool on this machine, or that alone. Answers in a sentence what is left for the user to do.
   */
  'integrations:disconnect': (toolId: string, onlyHere?: boolean) => Result<string | null>
  'integrations:local-status': (toolId: string) => Result<ToolStatus>
  'integrations:install': (toolId: string, method: string) => Result<ToolStatus>
  'integrations:sign-in': (toolId: string, mode: string) => Result<ToolStatus>
  /** A test that failed is a success with `ok` false. */
  'integrations:test-connection': (toolId: string) => Result<ConnectionTestResult>
  'integrations:rotate-token': (toolId: string) => Result<ConnectionTestResult>
  'integrations:run-probe': (toolId: string) => Result<ProbeResult>
  /** A line for the program that waits for one. */
  'integrations:send-input': (toolId: string, text: string) => Result<null>
  'integrations:mcp-status': (toolId: string) => Result<ConnectorStatus>
  'integrations:mcp-authorize': (toolId: string) => Result<ConnectorStatus>
  /** Doesn't wait for the application to answer. */
  'integrations:mcp-open-app': (toolId: string) => Result<null>
  'integrations:mcp-configure': (toolId: string, input: unknown) => Result<ConnectorStatus>
  'integrations:mcp-install-server': (toolId: string) => Result<ConnectorStatus>
  'integrations:slack-channels': () => Result<SlackChannel[]>
  'integrations:slack-send-test': () => Result<{ channel: string }>
  'integrations:plovin-models': () => Result<PlovinModels>
  /** Null: the best one, whichever that is. */
  'integrations:plovin-set-model': (model: string | null) => Result<PlovinModels>
  'integrations:cancel': (toolId: string) => void
}

export interface IntegrationsPushes {
  /** Only to the window that asked for the operation. */
  'integrations:terminal-event': (event: TerminalEvent) => void
}
