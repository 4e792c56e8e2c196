/** What the welcome says of a tool on this computer, and the one thing that brings it further. */
import { Check, CircleDashed, LoaderCircle, TriangleAlert } from 'lucide-react'
import type { ConnectorKind, ConnectorStatus, GitHubStatus } from '../../../common/connections'
import { needsAttention, type ServiceId } from '../../../common/tools'
import type { ToolHere } from '../../../common/who-can'
import type { IntegrationStatus } from '../../../main/integrations/records'
import type { Step2, ToolStatus } from '../../../main/integrations/tool-adapter'
import { type IntegrationRow, STATUS_META } from '../../integrations/catalog'
import { withoutScheme } from '../../integrations/setup/pieces/addresses'
import { counted, OS } from '../../ui/format'
import type { KitIcon, StatusTone } from '../../ui/kit'

/** What was found of a tool on this computer. */
export type Scan =
  'checking' | { error: string } | { github: GitHubStatus } | { local: ToolStatus } | { mcp: ConnectorStatus }

export interface ToolAction {
  label: string
  /** Connecting it to the workspace, the welcome's first step, the tool's setup panel, or another scan. */
  kind: 'connect' | 'repository' | 'drawer' | 'scan'
}

export interface ToolView {
  tone: StatusTone
  icon: KitIcon
  spin?: boolean
  label: string
  detail: string
  ready: boolean
  action?: ToolAction
  /** Whether nobody can set the tool up yet, so that it doesn't wait for the user. */
  later?: boolean
}

export const CHECKING: ToolView = {
  tone: 'ghost',
  icon: LoaderCircle,
  spin: true,
  label: 'Checking',
  detail: 'scanning…',
  ready: false,
}

const READY = { tone: 'success', icon: Check, label: 'Ready', ready: true } as const
const NOT_HERE = { tone: 'ghost', icon: CircleDashed, ready: false } as const

const openDrawer = (label: string): ToolAction => ({ label, kind: 'drawer' })
const warning = (label: string, detail: string, action: ToolAction): ToolView => ({
  tone: 'warning',
  icon: TriangleAlert,
  ready: false,
  label,
  detail,
  action,
})
const notInstalled = (detail: string, buttonLabel = 'Install'): ToolView => ({
  ...NOT_HERE,
  label: 'Not installed',
  detail,
  action: openDrawer(buttonLabel),
})

const notSetUp = (detail: string): ToolView => ({
  ...NOT_HERE,
  label: 'Not set up',
  detail,
  later: true,
})

export interface KnownTool extends Pick<IntegrationRow, 'toolId' | 'setup' | 'config'> {
  /** Null until the workspace has answered. */
  status: IntegrationStatus | null
  /** For the Plovin Platform: what it serves whoever is signed in to Plovin. */
  models?: ToolHere['models']
}

export function viewOf(
  { toolId, setup, status, config, models }: KnownTool,
  scan: Scan | undefined,
): ToolView {
  // Such a tool can't be set up here yet, but the workspace may have one that runs elsewhere.
  if (!setup) {
    if (!status) return CHECKING
    if (status === 'connected') {
      return { ...READY, detail: config.url ?? config.instance ?? config.server ?? 'connected' }
    }
    return notSetUp(`not available on ${OS.thisDevice} yet`)
  }
  // The user's Plovin account gives them the platform's models without the workspace having connected it.
  if (toolId === 'plovin_platform' && (!status || status === 'disconnected')) {
    // Nobody has to sign in for them. The server may only need longer for its answer.
    if (!models) return { ...CHECKING, detail: 'asking the server for its models', later: true }
    if (models.chat) return { ...READY, detail: 'with your Plovin account' }
    return notSetUp('no models on this server')
  }

  if (!scan || scan === 'checking') return CHECKING
  if ('error' in scan) {
    // GitHub is connected in the repository step, and its panel would say no more about the failure.
    const action: ToolAction =
      toolId === 'github' ? { label: 'Try again', kind: 'scan' } : openDrawer('Details')
    return warning('Couldn’t check', scan.error, action)
  }
  if ('github' in scan) return githubView(scan.github)

  const worksHere: WorksHere = detail => workspaceView(status, detail)
  if ('local' in scan) return programView(scan.local, worksHere)
  return serviceView(scan.mcp, worksHere)
}

/** Gives the view of a tool that works on this computer: what is left to do depends on its status in the workspace. */
type WorksHere = (detail: string) => ToolView

function workspaceView(status: IntegrationStatus | null, detail: string): ToolView {
  if (!status) return CHECKING
  if (status === 'connected') return { ...READY, detail }
  if (needsAttention(status)) {
    return warning(STATUS_META[status].label, detail, { label: 'Re-check', kind: 'connect' })
  }
  return {
    tone: 'neutral',
    icon: CircleDashed,
    label: 'Not connected',
    detail,
    ready: false,
    action: { label: 'Connect', kind: 'connect' },
  }
}

function githubView({ connected, valid, login, error }: GitHubStatus): ToolView {
  if (valid) return { ...READY, detail: `@${login}` }
  if (connected) {
    return warning('Needs sign-in', error ?? 'sign-in expired', { label: 'Reconnect', kind: 'repository' })
  }
  return {
    ...NOT_HERE,
    label: 'Not connected',
    detail: 'repository provider',
    action: { label: 'Connect', kind: 'repository' },
  }
}

/** What a program says that is installed, but lacks the step that follows on it. An account is optional. */
const WITHOUT_SECOND_STEP: Record<Exclude<Step2, 'account'>, { label: string; buttonLabel: string }> = {
  sign_in: { label: 'Needs sign-in', buttonLabel: 'Sign in' },
  agents: { label: 'Needs commands', buttonLabel: 'Install' },
  browser: { label: 'Needs a browser', buttonLabel: 'Install' },
  provider: { label: 'Provider not ready', buttonLabel: 'Details' },
}

function programView({ state, binary, auth, step2 }: ToolStatus, worksHere: WorksHere): ToolView {
  if (state === 'not_installed') return notInstalled('not found on this device')
  if (state === 'broken') {
    return warning('Broken install', binary?.error ?? 'doesn’t start', openDrawer('Repair'))
  }

  const version = binary?.version ? `v${binary.version}` : 'installed'
  if (auth.state !== 'signed_in' && step2 !== 'account') {
    const { label, buttonLabel } = WITHOUT_SECOND_STEP[step2]
    return warning(label, version, openDrawer(buttonLabel))
  }
  return worksHere(auth.label ? `${version} · ${auth.label}` : version)
}

type ServiceView = (status: ConnectorStatus, worksHere: WorksHere) => ToolView

/** Services whose connector tells more than whether they let the user in. */
const VIEWS_BY_SERVICE: Partial<Record<ServiceId, ServiceView>> = {
  docker({ app, docker }, worksHere) {
    if (!app?.installed || !docker) return notInstalled('Docker not found')
    const { running, version, error, isOff } = docker.engine
    if (running) return worksHere(version ? `engine ${version}` : 'engine running')
    return !error || isOff
      ? warning('Not running', 'Docker is stopped', openDrawer('Start'))
      : warning('Needs attention', error, openDrawer('Details'))
  },
  ssh({ ssh, authorized, error }, worksHere) {
    if (!ssh?.client) return notInstalled('ssh not found', 'Details')
    const serverCount = ssh.servers.length
    if (serverCount === 0) {
      return warning('Needs a server', `no server on ${OS.thisDevice}`, openDrawer('Add server'))
    }
    return authorized
      ? worksHere(counted(serverCount, 'server'))
      : warning('Needs attention', error ?? 'a server didn’t answer', openDrawer('Details'))
  },
  slack({ slack }, worksHere) {
    if (!slack?.access) {
      const detail = slack?.token ? 'token needs attention' : `no bot token on ${OS.thisDevice}`
      return warning('Needs token', detail, openDrawer('Add token'))
    }
    const { channel, channelError } = slack
    return channel && !channelError
      ? worksHere(`#${channel.name}`)
      : warning('Needs a channel', channelError ?? 'no channel picked', openDrawer('Pick channel'))
  },
  nginx_proxy_manager({ proxyManager, authorized, error }, worksHere) {
    const { url = null, loginError = null } = proxyManager ?? {}
    if (!url || loginError) {
      return warning('Needs login', loginError ?? `no login on ${OS.thisDevice}`, openDrawer('Add login'))
    }
    return authorized && !error
      ? worksHere(withoutScheme(url))
      : warning('Needs attention', error ?? 'MCP server didn’t answer', openDrawer('Details'))
  },
  sonarqube({ sonar, authorized, error }, worksHere) {
    if (!sonar?.user) {
      return warning('Needs key', error ?? `no token on ${OS.thisDevice}`, openDrawer('Add token'))
    }
    // The token is fine; its server may still want Docker, or an image.
    return authorized
      ? worksHere(withoutScheme(sonar.url))
      : warning('Needs attention', error ?? 'MCP server didn’t answer', openDrawer('Details'))
  },
}

/** All others, by how they let the user in. */
const VIEWS_BY_KIND: Partial<Record<ConnectorKind, ServiceView>> = {
  app: appView,
  oauth: accountView,
  repo: accountView,
}

function serviceView(status: ConnectorStatus, worksHere: WorksHere): ToolView {
  const view = VIEWS_BY_SERVICE[status.toolId as ServiceId] ?? VIEWS_BY_KIND[status.kind] ?? serverView
  return view(status, worksHere)
}

function appView({ app, authorized }: ConnectorStatus, worksHere: WorksHere): ToolView {
  if (!app?.installed) return notInstalled('app not found')
  if (!app.running) return warning('Not running', `${app.name} is closed`, openDrawer('Open'))
  return authorized
    ? worksHere('MCP · running')
    : warning('Server off', `${app.name} · MCP off`, openDrawer('Turn on'))
}

/** For a server that nobody signs in to: it only has to answer. */
function serverView({ authorized, error, serverUrl }: ConnectorStatus, worksHere: WorksHere): ToolView {
  return authorized && !error
    ? worksHere(withoutScheme(serverUrl))
    : warning('Needs attention', error ?? 'not set up yet', openDrawer('Details'))
}

function accountView({ authorized, error }: ConnectorStatus, worksHere: WorksHere): ToolView {
  if (!authorized) {
    return warning('Needs sign-in', error ? 'sign-in expired' : 'not signed in', openDrawer('Sign in'))
  }
  // Whoever is offline is still signed in.
  return error ? warning('Couldn’t check', error, openDrawer('Details')) : worksHere('signed in')
}
