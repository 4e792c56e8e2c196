// The tools that the agents work with: found, installed, signed in to and tested.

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

type IntegrationRecord = unknown
type ToolStatus = unknown
type ConnectorStatus = unknown
type ModelChoice = unknown
type TerminalEvent = unknown

export interface IntegrationsRequests {
  'integrations:list': () => Result<IntegrationRecord[]>
  'integrations:get': (toolId: string) => Result<IntegrationRecord>
  'integrations:list-checks': (toolId: string) => Result<unknown[]>
  'integrations:disconnect': (toolId: string) => Result<unknown>
  'integrations:local-status': (toolId: string) => Result<ToolStatus>
  'integrations:install': (toolId: string, method?: string) => Result<unknown>
  'integrations:sign-in': (toolId: string, mode?: string) => Result<unknown>
  'integrations:test-connection': (toolId: string) => Result<unknown>
  'integrations:rotate-token': (toolId: string) => Result<unknown>
  'integrations:run-probe': (toolId: string) => Result<unknown>
  'integrations:send-input': (toolId: string, text: string) => Result<unknown>
  'integrations:mcp-status': (toolId: string) => Result<ConnectorStatus>
  'integrations:mcp-authorize': (toolId: string) => Result<ConnectorStatus>
  'integrations:mcp-open-app': (toolId: string) => Result<unknown>
  'integrations:mcp-configure': (toolId: string, input: unknown) => Result<unknown>
  'integrations:mcp-install-server': (toolId: string) => Result<unknown>
  'integrations:slack-channels': () => Result<unknown[]>
  'integrations:slack-send-test': () => Result<unknown>
  'integrations:plovin-models': () => Result<ModelChoice>
  'integrations:plovin-set-model': (model: string | null) => Result<ModelChoice>
  'integrations:cancel': (toolId: string) => void
}

export interface IntegrationsPushes {
  'integrations:terminal-event': (event: TerminalEvent) => void
}
