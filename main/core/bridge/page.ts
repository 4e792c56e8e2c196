// The bridge between the screens and the main process: the shell runs this function in every page before the
// page's own scripts, and what it returns becomes `window.plovin`.

import type { BridgePort, Off } from '../../shell/types'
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
import type { Asked, Form, Heard, Told } from './operations'
import { ProjectChannels } from './pipeline'
import {
  Stage01Channels,
  Stage02Channels,
  Stage03Channels,
  Stage04Channels,
  Stage05Channels,
  Stage06Channels,
} from './pipeline-stages'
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

type Ask<F extends Form> = (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>

export default function bridge(port: BridgePort, platform: string) {
  const request = <F extends Form>(channel: string & Asked<F>) =>
    ((...args) => port.invoke(channel, ...args)) as Ask<F>

  /** A request for every channel of the table, each under its own key, but for the named ones. */
  const requests = <T extends object, Other extends keyof T = never>(table: T, ...others: Other[]) =>
    Object.fromEntries(
      Object.entries(table)
        .filter(([key]) => !others.includes(key as Other))
        .map(([key, channel]) => [key, request(channel)]),
    ) as { [K in keyof T as Exclude<K, Other>]: T[K] extends Asked<infer F extends Form> ? Ask<F> : never }

  const on =
    <F extends Form>(channel: string & Heard<F>) =>
    (listener: F): Off =>
      port.on(channel, value => listener(value as never))

  const tell =
    <F extends Form>(channel: string & Told<F>) =>
    (...args: Parameters<F>): void =>
      port.send(channel, ...args)

  /** A stage's operations, and the news of its state. */
  const stage = <T extends object, F extends Form>(table: T & { event: string & Heard<F> }) => ({
    ...requests(table, 'event'),
    onState: on(table.event),
  })

  return {
    platform,
    getAppInfo: request(IpcChannels.appInfo),
    pickDirectory: request(IpcChannels.pickDirectory),
    openDocs: request(IpcChannels.openDocs),
    keepsSecrets: request(IpcChannels.keepsSecrets),
    keptTexts: request(IpcChannels.keptTexts),
    keepText: tell(IpcChannels.keepText),
    auth: {
      bootstrap: request(IpcChannels.authBootstrap),
      installation: request(IpcChannels.authInstallation),
      signInWithPassword: request(IpcChannels.authSignInPassword),
      signInWithGoogle: request(IpcChannels.authSignInGoogle),
      signInWithPasskey: request(IpcChannels.authSignInPasskey),
      signInWithMicrosoft: request(IpcChannels.authSignInMicrosoft),
      discoverSso: request(IpcChannels.authSsoDiscover),
      signInWithSso: request(IpcChannels.authSignInSso),
      sendPasswordReset: request(IpcChannels.authPasswordReset),
      twoFactorChallenge: request(IpcChannels.auth2faChallenge),
      twoFactorVerify: request(IpcChannels.auth2faVerify),
      twoFactorResend: request(IpcChannels.auth2faResend),
      logout: request(IpcChannels.authLogout),
    },
    diagnostics: requests(DiagnosticsChannels),
    ecosystem: { update: tell(EcosystemChannels.update) },
    workspace: {
      ...requests(WorkspaceChannels, 'accessLost', 'roleChanged'),
      onAccessLost: (listener: () => void): Off => port.on(WorkspaceChannels.accessLost, () => listener()),
      onRoleChanged: on(WorkspaceChannels.roleChanged),
    },
    connectivity: {
      ...requests(ConnectivityChannels, 'changed'),
      onChange: on(ConnectivityChannels.changed),
    },
    deepLinks: {
      takePendingInvite: request(DeepLinksChannels.takeInvite),
      takePendingRun: request(DeepLinksChannels.takeRun),
      onInvite: on(DeepLinksChannels.invite),
      onRun: on(DeepLinksChannels.run),
    },
    vault: requests(VaultChannels),
    repos: requests(ReposChannels),
    pipeline: {
      ...requests(ProjectChannels, 'stageGitEvent', 'pipelineFileEvent'),
      listStageRuns: (projectId: string, stageNumber: number, iteration: number | null = null) =>
        request(ProjectChannels.listStageRuns)(projectId, stageNumber, iteration),
      startIteration: (projectId: string, force = false) =>
        request(ProjectChannels.startIteration)(projectId, force),
      pipelineFileState: (projectId: string, refresh = false) =>
        request(ProjectChannels.pipelineFileState)(projectId, refresh),
      onStageGit: on(ProjectChannels.stageGitEvent),
      onPipelineFile: on(ProjectChannels.pipelineFileEvent),
    },
    stage01: {
      ...requests(Stage01Channels, 'edit', 'event'),
      editDocument: request(Stage01Channels.edit),
      onState: on(Stage01Channels.event),
    },
    stage02: stage(Stage02Channels),
    stage03: stage(Stage03Channels),
    stage04: {
      ...requests(Stage04Channels, 'import', 'event'),
      importDesign: request(Stage04Channels.import),
      onState: on(Stage04Channels.event),
    },
    stage05: stage(Stage05Channels),
    stage06: stage(Stage06Channels),
    stage07: stage(Stage07Channels),
    testing: requests(TestingChannels),
    stage08: stage(Stage08Channels),
    stage09: stage(Stage09Channels),
    stage10: stage(Stage10Channels),
    templates: requests(TemplatesChannels),
    metrics: {
      ...requests(MetricsChannels, 'activity'),
      activity: (
        projectId: string,
        stageNumber: number,
        seconds: number,
        workspaceId: string | null = null,
      ): void => tell(MetricsChannels.activity)(projectId, stageNumber, seconds, workspaceId),
    },
    comments: { ...requests(CommentsChannels, 'event'), onChanged: on(CommentsChannels.event) },
    onboarding: requests(OnboardingChannels),
    mcp: requests(McpChannels),
    integrations: {
      ...requests(IntegrationsChannels, 'terminalEvent'),
      onTerminalEvent: on(IntegrationsChannels.terminalEvent),
    },
    team: {
      ...requests(TeamChannels, 'presence', 'read'),
      reportPresence: request(TeamChannels.presence),
      markRead: request(TeamChannels.read),
    },
    agenticTeam: {
      ...requests(AgenticTeamChannels, 'activity'),
      onTalkActivity: on(AgenticTeamChannels.activity),
    },
    notifications: {
      prefs: request(NotificationsChannels.getPrefs),
      setPrefs: request(NotificationsChannels.setPrefs),
      inbox: request(NotificationsChannels.getInbox),
      markRead: request(NotificationsChannels.markRead),
      markAllRead: request(NotificationsChannels.markAllRead),
      onOpenStage: on(NotificationsChannels.openStage),
      onTeamMessage: on(NotificationsChannels.teamMessage),
      onOpenConversation: on(NotificationsChannels.openConversation),
      onHarnessFallback: on(NotificationsChannels.harnessFallback),
      onInboxChange: on(NotificationsChannels.inboxChanged),
    },
    mcpServer: {
      status: request(McpServerChannels.get),
      ...requests(McpServerChannels, 'get'),
    },
    remoteSupport: {
      ...requests(RemoteSupportChannels, 'changed'),
      onChange: on(RemoteSupportChannels.changed),
    },
    updates: {
      ...requests(UpdatesChannels, 'changed', 'tellScreen'),
      tellScreen: tell(UpdatesChannels.tellScreen),
      onChange: on(UpdatesChannels.changed),
    },
  }
}

type PlovinBridge = ReturnType<typeof bridge>

declare global {
  interface Window {
    /** Absent when the page runs outside the application. */
    plovin?: PlovinBridge
  }
}
