/**
 * Which screen each address shows. Screens are loaded when they are first opened:
 * `lazy: async () => ({ Component: (await import('../../projects')).ProjectsScreen })`.
 */
import { createHashRouter, Navigate, Outlet, type RouteObject, useRouteError } from 'react-router'
import { AppShell } from '../frame/app-shell'
import { FirstScreen } from './first-screen'
import { ScreenFailure } from './screen-failure'
import { WholeWindowFailure } from './window-failure'

/**
 * With `replace` the target takes the redirecting address's place in the history. Otherwise going
 * back would land on that address and be sent forward again.
 */
const redirectTo = (path: string) => <Navigate to={path} replace />

/**
 * These are the children of `settings`, so their paths go on from there: `workspace` is
 * `/settings/workspace`. The redirect has no leading slash for the same reason; `/workspace` would
 * match no screen and end at the projects.
 */
const SETTINGS: RouteObject[] = [
  { index: true, element: redirectTo('workspace') },
  {
    path: 'workspace',
    lazy: async () => ({
      Component: (await import('../../settings/workspace/workspace-settings-screen')).WorkspaceSettingsScreen,
    }),
  },
  {
    path: 'repositories',
    lazy: async () => ({
      Component: (await import('../../settings/repositories/repository-providers-screen'))
        .RepositoryProvidersScreen,
    }),
  },
  {
    path: 'secrets',
    lazy: async () => ({
      Component: (await import('../../settings/secrets/secrets-vault-screen')).SecretsVaultScreen,
    }),
  },
  {
    path: 'notifications',
    lazy: async () => ({
      Component: (await import('../../settings/notifications/notifications-settings-screen'))
        .NotificationsSettingsScreen,
    }),
  },
  {
    path: 'mcp-server',
    lazy: async () => ({
      Component: (await import('../../settings/mcp-server/mcp-server-settings-screen'))
        .McpServerSettingsScreen,
    }),
  },
  {
    path: 'models',
    lazy: async () => ({
      Component: (await import('../../settings/models/models-settings-screen')).ModelsSettingsScreen,
    }),
  },
  {
    path: 'support',
    lazy: async () => ({
      Component: (await import('../../settings/support/support-screen')).SupportScreen,
    }),
  },
]

/**
 * The order doesn't decide which route is taken: React Router ranks them by how closely they
 * match, and `*` comes last. An unknown address within the settings, such as `/settings/other`,
 * also ends there.
 */
const SCREENS: RouteObject[] = [
  { index: true, element: redirectTo('/projects') },
  {
    path: 'projects',
    lazy: async () => ({ Component: (await import('../../projects/list/projects-screen')).ProjectsScreen }),
  },
  {
    path: 'templates',
    lazy: async () => ({
      Component: (await import('../../library/templates/templates-screen')).TemplatesScreen,
    }),
  },
  {
    path: 'pipeline',
    lazy: async () => ({
      Component: (await import('../../projects/pipeline/pipeline-screen')).PipelineScreen,
    }),
  },
  {
    path: 'pipeline/stage/:stageNumber',
    // The number reaches the screen as text: `/pipeline/stage/3` gives `stageNumber` the value
    // `'3'`.
    lazy: async () => ({ Component: (await import('../../stage-screens/stage-screen')).StageScreen }),
  },
  {
    path: 'artifacts',
    lazy: async () => ({
      Component: (await import('../../library/artifacts/artifacts-screen')).ArtifactsScreen,
    }),
  },
  {
    path: 'integrations',
    lazy: async () => ({
      Component: (await import('../../integrations/integrations-screen')).IntegrationsScreen,
    }),
  },
  {
    path: 'metrics',
    lazy: async () => ({
      Component: (await import('../../library/metrics/metrics-screen')).AgentMetricsScreen,
    }),
  },
  {
    path: 'runs',
    lazy: async () => ({ Component: (await import('../../library/runs/runs-screen')).RunsScreen }),
  },
  {
    path: 'team',
    lazy: async () => ({ Component: (await import('../../team/people/team-screen')).TeamScreen }),
  },
  {
    path: 'team/messages/:conversationId?',
    // The `?` lets one route serve `/team/messages` and `/team/messages/abc`, so the screen stays
    // mounted when a conversation is opened.
    lazy: async () => ({
      Component: (await import('../../team/messages/team-messages-screen')).TeamMessagesScreen,
    }),
  },
  {
    path: 'agentic-team',
    lazy: async () => ({
      Component: (await import('../../agentic-team/agentic-team-screen')).AgenticTeamScreen,
    }),
  },
  {
    path: 'notifications',
    lazy: async () => ({
      Component: (await import('../../notifications/notifications-inbox-screen')).NotificationsInboxScreen,
    }),
  },
  {
    path: 'settings',
    lazy: async () => ({ Component: (await import('../../settings/settings-screen')).SettingsScreen }),
    children: SETTINGS,
  },
  { path: '*', element: redirectTo('/projects') },
]

/**
 * React Router needs this fallback just for the first load. On later navigations the old screen
 * stays until the new one's module is there.
 */
const Nothing = () => null
/**
 * `useRouteError` works within a route's error boundary. Reading the error here and passing it on
 * lets the same failure screen serve `WindowFailure`, which stands outside the routes.
 */
const FrameError = () => <WholeWindowFailure error={useRouteError()} />
/**
 * Takes the place of `Screen` too, and so of the `FirstScreen` in it. When a screen fails after
 * 400 ms, the timer of 1000 ms is cleared before it can report success.
 */
const ScreenError = () => <ScreenFailure error={useRouteError()} />
/**
 * A route without a path, around all screens. It stays mounted from one address to the next, so
 * the timer doesn't begin again with each navigation.
 */
const Screen = () => (
  <FirstScreen>
    <Outlet />
  </FirstScreen>
)

/** There is one router for the window's life: the gates lead to addresses with it while no screen is shown yet. */
export const router = createHashRouter([
  {
    Component: AppShell,
    ErrorBoundary: FrameError,
    // The frame is there while its first screen still loads, and stays when a screen fails.
    children: [
      { Component: Screen, HydrateFallback: Nothing, ErrorBoundary: ScreenError, children: SCREENS },
    ],
  },
])
