// Everything that crosses the bridge: what the screens may ask for, what they only say, and what the main
// process tells them. Each area declares its own part; the payloads are plain data.

import { AgenticTeamChannels } from './agentic-team'
import { IpcChannels } from './app'
import { CommentsChannels } from './comments'
import { ConnectivityChannels } from './connectivity'
import { DeepLinksChannels } from './deep-links'
import { DiagnosticsChannels } from './diagnostics'
import { EcosystemChannels } from './ecosystem'
import { IntegrationsChannels } from './integrations'
import { McpChannels } from './mcp'
import { McpServerChannels } from './mcp-server'
import { MetricsChannels } from './metrics'
import { NotificationsChannels } from './notifications'
import { OnboardingChannels } from './onboarding'
import type { FormsOf } from './operations'
import { PipelineChannels } from './pipeline'
import { Stage10Channels } from './release'
import { RemoteSupportChannels } from './remote-support'
import { ReposChannels } from './repos'
import { TeamChannels } from './team'
import { TemplatesChannels } from './templates'
import { Stage08Channels } from './test-deploy'
import { Stage07Channels, TestingChannels } from './testing'
import { UpdatesChannels } from './updates'
import { Stage09Channels } from './validation'
import { VaultChannels } from './vault'
import { WorkspaceChannels } from './workspace'

export const channelTables = {
  IpcChannels,
  DiagnosticsChannels,
  EcosystemChannels,
  WorkspaceChannels,
  ConnectivityChannels,
  DeepLinksChannels,
  VaultChannels,
  ReposChannels,
  PipelineChannels,
  TemplatesChannels,
  MetricsChannels,
  CommentsChannels,
  OnboardingChannels,
  McpChannels,
  IntegrationsChannels,
  Stage07Channels,
  TestingChannels,
  Stage08Channels,
  Stage09Channels,
  Stage10Channels,
  TeamChannels,
  AgenticTeamChannels,
  NotificationsChannels,
  McpServerChannels,
  RemoteSupportChannels,
  UpdatesChannels,
}

type Tables = (typeof channelTables)[keyof typeof channelTables]

/** What the screens ask for, by the channels' names. */
export type Requests = FormsOf<'asked', Tables>

/** What the main process tells the screens, by the channels' names. */
export type Pushes = FormsOf<'heard', Tables>
