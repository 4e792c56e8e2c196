// The bridge between the screens and the main process: the shell runs this function in every page before the
// page's own scripts, and what it returns becomes `window.plovin`.

import type { BridgePort, Off } from '../../shell/types'
import { channelTables as tables } from './channels'
import { type Asked, type Form, type Heard, kindOf, type Told } from './operations'
import { ProjectChannels } from './pipeline'
import * as stages from './pipeline-stages'

/** The function that a page has for a channel: a request, a message to the main process, or a subscription. */
type Served<Channel> =
  Channel extends Asked<infer F extends Form>
    ? (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : Channel extends Told<infer F extends Form>
      ? (...args: Parameters<F>) => void
      : Channel extends Heard<infer F extends Form>
        ? (listener: F) => Off
        : never

/** What that function is called: see `functionsOf`. */
type NameOf<Key extends string, Channel, Others> = Key extends keyof Others
  ? Others[Key] & string
  : Channel extends Heard<Form>
    ? `on${Capitalize<Key>}`
    : Key

/** The event of every stage tells its new state. */
const STAGE = { event: 'onState' } as const

export default function bridge(port: BridgePort, platform: string) {
  const serve = <Channel extends string>(channel: Channel) => {
    const functions = {
      asked: (...args: unknown[]) => port.invoke(channel, ...args),
      told: (...args: unknown[]) => port.send(channel, ...args),
      heard: (listener: (value: unknown) => void) => port.on(channel, value => listener(value)),
    }
    return functions[kindOf(channel)] as Served<Channel>
  }

  /** Every operation of the table, under its own key (news as "on…") or under the name that `others` has for it. */
  const functionsOf = <
    Table extends object,
    const Others extends { readonly [Key in keyof Table]?: string } = object,
  >(
    table: Table,
    others?: Others,
  ) => {
    const otherNames: Record<string, string | undefined> = { ...others }
    const usualName = (key: string, channel: string) =>
      kindOf(channel) === 'heard' ? `on${key.charAt(0).toUpperCase()}${key.slice(1)}` : key
    const functions = Object.entries(table).map(([key, channel]) => [
      otherNames[key] ?? usualName(key, channel),
      serve(channel),
    ])
    return Object.fromEntries(functions) as {
      [Key in keyof Table & string as NameOf<Key, Table[Key], Others>]: Served<Table[Key]>
    }
  }

  const app = tables.IpcChannels
  // In `tables`, the operations of projects and of the stages 01 to 06 are a single table. The screens have them apart.
  const pipeline = functionsOf(ProjectChannels, {
    stageGitEvent: 'onStageGit',
    pipelineFileEvent: 'onPipelineFile',
  })
  const metrics = functionsOf(tables.MetricsChannels)

  return {
    platform,
    getAppInfo: serve(app.appInfo),
    pickDirectory: serve(app.pickDirectory),
    openDocs: serve(app.openDocs),
    keepsSecrets: serve(app.keepsSecrets),
    keptTexts: serve(app.keptTexts),
    keepText: serve(app.keepText),
    auth: {
      bootstrap: serve(app.authBootstrap),
      installation: serve(app.authInstallation),
      signInWithPassword: serve(app.authSignInPassword),
      signInWithGoogle: serve(app.authSignInGoogle),
      signInWithPasskey: serve(app.authSignInPasskey),
      signInWithMicrosoft: serve(app.authSignInMicrosoft),
      discoverSso: serve(app.authSsoDiscover),
      signInWithSso: serve(app.authSignInSso),
      sendPasswordReset: serve(app.authPasswordReset),
      twoFactorChallenge: serve(app.auth2faChallenge),
      twoFactorVerify: serve(app.auth2faVerify),
      twoFactorResend: serve(app.auth2faResend),
      logout: serve(app.authLogout),
    },
    diagnostics: functionsOf(tables.DiagnosticsChannels),
    ecosystem: functionsOf(tables.EcosystemChannels),
    workspace: functionsOf(tables.WorkspaceChannels),
    connectivity: functionsOf(tables.ConnectivityChannels, { changed: 'onChange' }),
    deepLinks: functionsOf(tables.DeepLinksChannels, {
      takeInvite: 'takePendingInvite',
      takeRun: 'takePendingRun',
    }),
    vault: functionsOf(tables.VaultChannels),
    repos: functionsOf(tables.ReposChannels),
    pipeline: {
      ...pipeline,
      // The screens may leave out the last argument of these.
      listStageRuns: (projectId: string, stageNumber: number, iteration: number | null = null) =>
        pipeline.listStageRuns(projectId, stageNumber, iteration),
      startIteration: (projectId: string, force = false) => pipeline.startIteration(projectId, force),
      pipelineFileState: (projectId: string, refresh = false) =>
        pipeline.pipelineFileState(projectId, refresh),
    },
    stage01: functionsOf(stages.Stage01Channels, { ...STAGE, edit: 'editDocument' }),
    stage02: functionsOf(stages.Stage02Channels, STAGE),
    stage03: functionsOf(stages.Stage03Channels, STAGE),
    stage04: functionsOf(stages.Stage04Channels, { ...STAGE, import: 'importDesign' }),
    stage05: functionsOf(stages.Stage05Channels, STAGE),
    stage06: functionsOf(stages.Stage06Channels, STAGE),
    stage07: functionsOf(tables.Stage07Channels, STAGE),
    testing: functionsOf(tables.TestingChannels),
    stage08: functionsOf(tables.Stage08Channels, STAGE),
    stage09: functionsOf(tables.Stage09Channels, STAGE),
    stage10: functionsOf(tables.Stage10Channels, STAGE),
    templates: functionsOf(tables.TemplatesChannels),
    metrics: {
      ...metrics,
      activity: (
        projectId: string,
        stageNumber: number,
        seconds: number,
        workspaceId: string | null = null,
      ): void => metrics.activity(projectId, stageNumber, seconds, workspaceId),
    },
    comments: functionsOf(tables.CommentsChannels, { event: 'onChanged' }),
    onboarding: functionsOf(tables.OnboardingChannels),
    mcp: functionsOf(tables.McpChannels),
    integrations: functionsOf(tables.IntegrationsChannels),
    team: functionsOf(tables.TeamChannels, { presence: 'reportPresence', read: 'markRead' }),
    agenticTeam: functionsOf(tables.AgenticTeamChannels, { activity: 'onTalkActivity' }),
    notifications: functionsOf(tables.NotificationsChannels, {
      getPrefs: 'prefs',
      getInbox: 'inbox',
      inboxChanged: 'onInboxChange',
    }),
    mcpServer: functionsOf(tables.McpServerChannels, { get: 'status' }),
    remoteSupport: functionsOf(tables.RemoteSupportChannels, { changed: 'onChange' }),
    updates: functionsOf(tables.UpdatesChannels, { changed: 'onChange' }),
  }
}

type PlovinBridge = ReturnType<typeof bridge>

declare global {
  interface Window {
    /** Absent when the page runs outside the application. */
    plovin?: PlovinBridge
  }
}
