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

/** What was found on this computer. */
export type Scan =
  'checking' | { error: string } | { github: GitHubStatus } | { local: ToolStatus } | { mcp: ConnectorStatus }

export interface ToolAction {
  label: string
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
  /** The tool can't be set up yet. */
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
const AWAY = { tone: 'ghost', icon: CircleDashed, ready: false } as const

const inDrawer = (label: string): ToolAction => ({ label, kind: 'drawer' })
const lacks = (label: string, detail: string, action: ToolAction): ToolView => ({
  tone: 'warning',
  icon: TriangleAlert,
  ready: false,
  label,
  detail,
  action,
})
const notInstalled = (detail: string, action = 'Install'): ToolView => ({
  ...AWAY,
  label: 'Not installed',
  detail,
  action: inDrawer(action),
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
  if (!setup) {
    if (!status) return CHECKING
    return status === 'connected'
      ? { ...READY, detail: config.url ?? config.instance ?? config.server ?? 'connected' }
      : { ...AWAY, label: 'Not set up', detail: `not available on ${OS.thisDevice} yet`, later: true }
  }
  // No stage needs more of it than that.
  if (toolId === 'plovin_platform' && models && (!status || status === 'disconnected')) {
    return models.chat
      ? { ...READY, detail: 'with your Plovin account' }
      : { ...AWAY, label: 'Not set up', detail: 'no models on this server', later: true }
  }
  if (!scan || scan === 'checking') return CHECKING
  if ('error' in scan) {
    // GitHub belongs to the repository step, which says no more of it.
    const again = toolId === 'github'
    return lacks(
      'Couldn’t check',
      scan.error,
      again ? { label: 'Try again', kind: 'scan' } : inDrawer('Details'),
    )
  }
  if ('github' in scan) return githubView(scan.github)
  const usable: Usable = detail => standing(status, detail)
  if ('local' in scan) return programView(scan.local, usable)
  return serviceView(scan.mcp, usable)
}

/** The view of a tool that works here: the rest is up to the workspace. */
type Usable = (detail: string) => ToolView

function standing(status: IntegrationStatus | null, detail: string): ToolView {
  if (!status) return CHECKING
  if (status === 'connected') return { ...READY, detail }
  if (needsAttention(status)) {
    return lacks(STATUS_META[status].label, detail, { label: 'Re-check', kind: 'connect' })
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
    return lacks('Needs sign-in', error ?? 'sign-in expired', { label: 'Reconnect', kind: 'repository' })
  }
  return {
    ...AWAY,
    label: 'Not connected',
    detail: 'repository provider',
    action: { label: 'Connect', kind: 'repository' },
  }
}

const SECOND_STEP: Record<Exclude<Step2, 'account'>, [label: string, action: string]> = {
  sign_in: ['Needs sign-in', 'Sign in'],
  agents: ['Needs commands', 'Install'],
  browser: ['Needs a browser', 'Install'],
  provider: ['Provider not ready', 'Details'],
}

function programView({ state, binary, auth, step2 }: ToolStatus, usable: Usable): ToolView {
  if (state === 'not_installed') return notInstalled('not found on this device')
  if (state === 'broken') return lacks('Broken install', binary?.error ?? 'doesn’t start', inDrawer('Repair'))
  const version = binary?.version ? `v${binary.version}` : 'installed'
  if (auth.state !== 'signed_in' && step2 !== 'account') {
    const [label, action] = SECOND_STEP[step2]
    return lacks(label, version, inDrawer(action))
  }
  return usable(auth.label ? `${version} · ${auth.label}` : version)
}

type Judge = (status: ConnectorStatus, usable: Usable) => ToolView

/** What only one service tells decides on it. */
const SERVICES: Partial<Record<ServiceId, Judge>> = {
  docker({ app, docker }, usable) {
    if (!app?.installed || !docker) return notInstalled('Docker not found')
    const { running, version, error, isOff } = docker.engine
    if (running) return usable(version ? `engine ${version}` : 'engine running')
    return !error || isOff
      ? lacks('Not running', 'Docker is stopped', inDrawer('Start'))
      : lacks('Needs attention', error, inDrawer('Details'))
  },
  ssh({ ssh, authorized, error }, usable) {
    if (!ssh?.client) return notInstalled('ssh not found', 'Details')
    const { length } = ssh.servers
    if (!length) return lacks('Needs a server', `no server on ${OS.thisDevice}`, inDrawer('Add server'))
    return authorized
      ? usable(counted(length, 'server'))
      : lacks('Needs attention', error ?? 'a server didn’t answer', inDrawer('Details'))
  },
  slack({ slack }, usable) {
    if (!slack?.access) {
      const detail = slack?.token ? 'token needs attention' : `no bot token on ${OS.thisDevice}`
      return lacks('Needs token', detail, inDrawer('Add token'))
    }
    const { channel, channelError } = slack
    return channel && !channelError
      ? usable(`#${channel.name}`)
      : lacks('Needs a channel', channelError ?? 'no channel picked', inDrawer('Pick channel'))
  },
  nginx_proxy_manager({ proxyManager, authorized, error }, usable) {
    const { url = null, loginError = null } = proxyManager ?? {}
    if (!url || loginError) {
      return lacks('Needs login', loginError ?? `no login on ${OS.thisDevice}`, inDrawer('Add login'))
    }
    return authorized && !error
      ? usable(withoutScheme(url))
      : lacks('Needs attention', error ?? 'MCP server didn’t answer', inDrawer('Details'))
  },
  sonarqube({ sonar, authorized, error }, usable) {
    if (!sonar?.user) {
      return lacks('Needs key', error ?? `no token on ${OS.thisDevice}`, inDrawer('Add token'))
    }
    // The token is fine; its server may still want Docker, or an image.
    return authorized
      ? usable(withoutScheme(sonar.url))
      : lacks('Needs attention', error ?? 'MCP server didn’t answer', inDrawer('Details'))
  },
}

const KINDS: Partial<Record<ConnectorKind, Judge>> = { app: appView, oauth: accountView, repo: accountView }

const serviceView: Judge = (status, usable) =>
  (SERVICES[status.toolId as ServiceId] ?? KINDS[status.kind] ?? reachableView)(status, usable)

function appView({ app, authorized }: ConnectorStatus, usable: Usable): ToolView {
  if (!app?.installed) return notInstalled('app not found')
  if (!app.running) return lacks('Not running', `${app.name} is closed`, inDrawer('Open'))
  return authorized
    ? usable('MCP · running')
    : lacks('Server off', `${app.name} · MCP off`, inDrawer('Turn on'))
}

/** Nobody signs in to it: it has to run, and to answer. */
function reachableView({ authorized, error, serverUrl }: ConnectorStatus, usable: Usable): ToolView {
  return authorized && !error
    ? usable(withoutScheme(serverUrl))
    : lacks('Needs attention', error ?? 'not set up yet', inDrawer('Details'))
}

function accountView({ authorized, error }: ConnectorStatus, usable: Usable): ToolView {
  if (!authorized) {
    return lacks('Needs sign-in', error ? 'sign-in expired' : 'not signed in', inDrawer('Sign in'))
  }
  // Whoever is offline is still signed in.
  return error ? lacks('Couldn’t check', error, inDrawer('Details')) : usable('signed in')
}
