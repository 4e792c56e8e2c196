// The bridge between the screens and the main process: the shell runs this function in every page before the
// page's own scripts, and what it returns becomes `window.plovin`.

import type { BridgePort, Off } from '../../shell/types'
import { AgenticTeamChannels } from './agentic-team'
import { IpcChannels } from './app'
import type { OneWay, Pushes, Requests } from './channels'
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
import { PipelineChannels, ProjectChannels } from './pipeline'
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

type Ask<C extends keyof Requests> = (
  ...args: Parameters<Requests[C]>
) => Promise<Awaited<ReturnType<Requests[C]>>>

export default function bridge(port: BridgePort, platform: string) {
  const request = <C extends keyof Requests>(channel: C) =>
    ((...args) => port.invoke(channel, ...args)) as Ask<C>

  /** A request for every channel of the table, each under its own key, but for the named ones. */
  const requests = <T extends Record<string, string>, Other extends keyof T = never>(
    table: T,
    ...others: Other[]
  ) =>
    Object.fromEntries(
      Object.entries(table)
        .filter(([key]) => !others.includes(key as Other))
        .map(([key, channel]) => [key, request(channel as keyof Requests)]),
    ) as { [K in keyof T as Exclude<K, Other>]: T[K] extends keyof Requests ? Ask<T[K]> : never }

  const on =
    <C extends keyof Pushes>(channel: C) =>
    (listener: Pushes[C]): Off =>
      port.on(channel, value => (listener as (value: unknown) => void)(value))

  const tell =
    <C extends keyof OneWay>(channel: C) =>
    (...args: Parameters<OneWay[C]>): void =>
      port.send(channel, ...args)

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
      getInstallation: request(IpcChannels.authInstallation),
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
      ...requests(WorkspaceChannels, 'accessLost'),
      onAccessLost: (listener: () => void): Off => port.on(WorkspaceChannels.accessLost, () => listener()),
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
      state: request(PipelineChannels.stage01State),
      start: request(PipelineChannels.stage01Start),
      reply: request(PipelineChannels.stage01Reply),
      answer: request(PipelineChannels.stage01Answer),
      approveBrainstorm: request(PipelineChannels.stage01ApproveBrainstorm),
      requestChanges: request(PipelineChannels.stage01RequestChanges),
      retry: request(PipelineChannels.stage01Retry),
      approve: request(PipelineChannels.stage01Approve),
      cancel: request(PipelineChannels.stage01Cancel),
      editDocument: request(PipelineChannels.stage01Edit),
      openEditor: request(PipelineChannels.stage01OpenEditor),
      onState: on(PipelineChannels.stage01Event),
    },
    stage02: {
      state: request(PipelineChannels.stage02State),
      generate: request(PipelineChannels.stage02Generate),
      decide: request(PipelineChannels.stage02Decide),
      retry: request(PipelineChannels.stage02Retry),
      approve: request(PipelineChannels.stage02Approve),
      cancel: request(PipelineChannels.stage02Cancel),
      onState: on(PipelineChannels.stage02Event),
    },
    stage03: {
      state: request(PipelineChannels.stage03State),
      generate: request(PipelineChannels.stage03Generate),
      decide: request(PipelineChannels.stage03Decide),
      retry: request(PipelineChannels.stage03Retry),
      approve: request(PipelineChannels.stage03Approve),
      download: request(PipelineChannels.stage03Download),
      pickLogo: request(PipelineChannels.stage03PickLogo),
      cancel: request(PipelineChannels.stage03Cancel),
      onState: on(PipelineChannels.stage03Event),
    },
    stage04: {
      state: request(PipelineChannels.stage04State),
      generate: request(PipelineChannels.stage04Generate),
      retry: request(PipelineChannels.stage04Retry),
      approve: request(PipelineChannels.stage04Approve),
      sync: request(PipelineChannels.stage04Sync),
      open: request(PipelineChannels.stage04Open),
      thumbnails: request(PipelineChannels.stage04Thumbnails),
      cancel: request(PipelineChannels.stage04Cancel),
      pickPen: request(PipelineChannels.stage04PickPen),
      importDesign: request(PipelineChannels.stage04Import),
      onState: on(PipelineChannels.stage04Event),
    },
    stage05: {
      state: request(PipelineChannels.stage05State),
      generate: request(PipelineChannels.stage05Generate),
      decide: request(PipelineChannels.stage05Decide),
      retry: request(PipelineChannels.stage05Retry),
      approve: request(PipelineChannels.stage05Approve),
      cancel: request(PipelineChannels.stage05Cancel),
      onState: on(PipelineChannels.stage05Event),
    },
    stage06: {
      state: request(PipelineChannels.stage06State),
      start: request(PipelineChannels.stage06Start),
      pause: request(PipelineChannels.stage06Pause),
      stop: request(PipelineChannels.stage06Stop),
      retry: request(PipelineChannels.stage06Retry),
      skip: request(PipelineChannels.stage06Skip),
      approvePhase: request(PipelineChannels.stage06ApprovePhase),
      refreshChecks: request(PipelineChannels.stage06RefreshChecks),
      taskLog: request(PipelineChannels.stage06TaskLog),
      earlier: request(PipelineChannels.stage06Earlier),
      rerunChecks: request(PipelineChannels.stage06RerunChecks),
      fixPullRequest: request(PipelineChannels.stage06FixPullRequest),
      send: request(PipelineChannels.stage06Send),
      setOptions: request(PipelineChannels.stage06SetOptions),
      onState: on(PipelineChannels.stage06Event),
    },
    stage07: { ...requests(Stage07Channels, 'event'), onState: on(Stage07Channels.event) },
    testing: requests(TestingChannels),
    stage08: { ...requests(Stage08Channels, 'event'), onState: on(Stage08Channels.event) },
    stage09: { ...requests(Stage09Channels, 'event'), onState: on(Stage09Channels.event) },
    stage10: { ...requests(Stage10Channels, 'event'), onState: on(Stage10Channels.event) },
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

export type PlovinBridge = ReturnType<typeof bridge>

declare global {
  interface Window {
    /** Absent when the page runs outside the application. */
    plovin?: PlovinBridge
  }
}
