/**
 * Which screen each address shows. Screens are loaded when they are first opened:
 * `lazy: async () => ({ Component: (await import('../../projects')).ProjectsScreen })`.
 */
import { Cable, ChartColumn, Cpu, FileStack, History, LayoutTemplate, LifeBuoy } from 'lucide-react'
import { createHashRouter, Navigate, type RouteObject } from 'react-router'
import { AppShell } from '../frame/app-shell'
import type { KitIcon } from '../kit'
import { ComingPage, ComingScreen } from './coming-screen'
import { ScreenFailure } from './screen-failure'

const coming = (path: string, name: string, icon: KitIcon, purpose: string): RouteObject => ({
  path,
  element: <ComingScreen name={name} icon={icon} purpose={purpose} />,
})

const comingPage = (path: string, name: string, icon: KitIcon, purpose: string): RouteObject => ({
  path,
  element: <ComingPage name={name} icon={icon} purpose={purpose} />,
})

const to = (path: string) => <Navigate to={path} replace />

const SETTINGS: RouteObject[] = [
  { index: true, element: to('workspace') },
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
  comingPage('mcp-server', 'MCP server', Cable, 'How other programs work with your projects.'),
  comingPage('models', 'AI models', Cpu, 'The model that agents work with.'),
  comingPage('support', 'Support', LifeBuoy, 'Help from the people who make Plovin.'),
]

const SCREENS: RouteObject[] = [
  { index: true, element: to('/projects') },
  {
    path: 'projects',
    lazy: async () => ({ Component: (await import('../../projects/list/projects-screen')).ProjectsScreen }),
  },
  coming('templates', 'Templates', LayoutTemplate, 'The stages that new projects go through.'),
  {
    path: 'pipeline',
    lazy: async () => ({
      Component: (await import('../../projects/pipeline/pipeline-screen')).PipelineScreen,
    }),
  },
  {
    path: 'pipeline/stage/:stageNumber',
    lazy: async () => ({ Component: (await import('../../stage-screens/stage-screen')).StageScreen }),
  },
  coming('artifacts', 'Artifacts', FileStack, 'What the project’s stages have produced.'),
  {
    path: 'integrations',
    lazy: async () => ({
      Component: (await import('../../integrations/integrations-screen')).IntegrationsScreen,
    }),
  },
  coming('metrics', 'Diviz Uzaduza', ChartColumn, 'What the project’s agents did, and what it cost.'),
  coming('runs', 'Runs', History, 'Every run of every stage.'),
  {
    path: 'team',
    lazy: async () => ({ Component: (await import('../../team/people/team-screen')).TeamScreen }),
  },
  {
    path: 'team/messages/:conversationId?',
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
  { path: '*', element: to('/projects') },
]

const Nothing = () => null

/** One for the window's life: the gates move the user with it while no screen is shown. */
export const router = createHashRouter([
  {
    Component: AppShell,
    ErrorBoundary: ScreenFailure,
    // The frame is there while its first screen still loads, and stays when a screen fails.
    children: [{ HydrateFallback: Nothing, ErrorBoundary: ScreenFailure, children: SCREENS }],
  },
])
