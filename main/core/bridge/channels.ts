// Everything that crosses the bridge: what the screens may ask for, what they only say, and what the main
// process tells them. Each area declares its own part; the payloads are plain data.

import { AgenticTeamChannels, type AgenticTeamPushes, type AgenticTeamRequests } from './agentic-team'
import { type AppOneWay, type AppRequests, IpcChannels } from './app'
import { CommentsChannels, type CommentsPushes, type CommentsRequests } from './comments'
import { ConnectivityChannels, type ConnectivityPushes, type ConnectivityRequests } from './connectivity'
import { DeepLinksChannels, type DeepLinksPushes, type DeepLinksRequests } from './deep-links'
import { DiagnosticsChannels, type DiagnosticsRequests } from './diagnostics'
import { EcosystemChannels, type EcosystemOneWay } from './ecosystem'
import { IntegrationsChannels, type IntegrationsPushes, type IntegrationsRequests } from './integrations'
import { McpChannels, type McpRequests } from './mcp'
import { McpServerChannels, type McpServerRequests } from './mcp-server'
import { MetricsChannels, type MetricsOneWay, type MetricsRequests } from './metrics'
import { NotificationsChannels, type NotificationsPushes, type NotificationsRequests } from './notifications'
import { OnboardingChannels, type OnboardingRequests } from './onboarding'
import { PipelineChannels, type ProjectPushes, type ProjectRequests } from './pipeline'
import type { StagePushes, StageRequests } from './pipeline-stages'
import { Stage10Channels, type Stage10Pushes, type Stage10Requests } from './release'
import { RemoteSupportChannels, type RemoteSupportPushes, type RemoteSupportRequests } from './remote-support'
import { ReposChannels, type ReposRequests } from './repos'
import { TeamChannels, type TeamRequests } from './team'
import { TemplatesChannels, type TemplatesRequests } from './templates'
import { Stage08Channels, type Stage08Pushes, type Stage08Requests } from './test-deploy'
import { Stage07Channels, TestingChannels, type TestingPushes, type TestingRequests } from './testing'
import { UpdatesChannels, type UpdatesOneWay, type UpdatesPushes, type UpdatesRequests } from './updates'
import { Stage09Channels, type Stage09Pushes, type Stage09Requests } from './validation'
import { VaultChannels, type VaultRequests } from './vault'
import { WorkspaceChannels, type WorkspacePushes, type WorkspaceRequests } from './workspace'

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

/** Answered once each. */
export interface Requests
  extends AppRequests,
    DiagnosticsRequests,
    WorkspaceRequests,
    ConnectivityRequests,
    DeepLinksRequests,
    VaultRequests,
    ReposRequests,
    ProjectRequests,
    StageRequests,
    TemplatesRequests,
    MetricsRequests,
    CommentsRequests,
    OnboardingRequests,
    McpRequests,
    IntegrationsRequests,
    TestingRequests,
    Stage08Requests,
    Stage09Requests,
    Stage10Requests,
    TeamRequests,
    AgenticTeamRequests,
    NotificationsRequests,
    McpServerRequests,
    RemoteSupportRequests,
    UpdatesRequests {}

/** Said by a screen and never answered. */
export interface OneWay extends AppOneWay, EcosystemOneWay, MetricsOneWay, UpdatesOneWay {}

/** Said by the main process; the signature is that of a screen's listener. */
export interface Pushes
  extends WorkspacePushes,
    ConnectivityPushes,
    DeepLinksPushes,
    ProjectPushes,
    StagePushes,
    CommentsPushes,
    IntegrationsPushes,
    TestingPushes,
    Stage08Pushes,
    Stage09Pushes,
    Stage10Pushes,
    AgenticTeamPushes,
    NotificationsPushes,
    RemoteSupportPushes,
    UpdatesPushes {}
