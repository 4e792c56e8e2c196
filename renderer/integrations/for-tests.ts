/** Tools as the main process finds them, for the tests of their screens. */
import type { ConnectorStatus, DockerEngine, DockerFacts } from '../../common/connections'
import type { IntegrationRecord } from '../../main/integrations/records'
import type { InstallerOffer, ToolStatus } from '../../main/integrations/tool-adapter'

/**
 * Builds statuses and records of tools in working order, which a test changes only where its case
 * differs. Each builder spreads the given fields over its defaults last, so they win, but only at
 * the top level: a nested object such as `auth` or `config` is replaced whole. Docker's status is
 * built on top of the general service status. The constants are shared between calls and not
 * copied, so tests should spread them into new objects instead of changing them.
 */
const script: InstallerOffer = {
  method: 'script',
  label: 'Official installer',
  command: 'curl -fsSL https://claude.ai/install.sh | bash',
  available: true,
  recommended: true,
  note: null,
}

/**
 * Fields aren't derived from each other: `programOf({ auth: SIGNED_OUT })` still has the state
 * `ready` unless `state` is passed as well.
 */
export const programOf = (more: Partial<ToolStatus> = {}): ToolStatus => ({
  toolId: 'claude_code',
  cli: 'claude',
  product: 'Claude Code',
  binary: { path: '~/.local/bin/claude', version: '2.1.358', source: 'standalone', ok: true, error: null },
  others: [],
  state: 'ready',
  auth: { state: 'signed_in', label: 'Claude Max', detail: 'Logged in with Claude Max' },
  installers: [
    script,
    {
      ...script,
      method: 'npm',
      label: 'npm',
      command: 'npm install -g @anthropic-ai/claude-code@latest',
      recommended: false,
    },
    {
      ...script,
      method: 'brew',
      label: 'Homebrew',
      available: false,
      recommended: false,
      note: 'brew not found on this computer',
    },
  ],
  step2: 'sign_in',
  signInModes: [
    { mode: 'browser', label: 'Sign in with Claude' },
    { mode: 'console', label: 'Use an Anthropic Console account instead' },
  ],
  update: null,
  probeLabel: 'Run test prompt',
  checkedAt: '2026-03-05T14:07:00.000Z',
  ...more,
})

export const SIGNED_OUT: ToolStatus['auth'] = { state: 'signed_out', label: null, detail: 'Not logged in' }

export const serviceOf = (more: Partial<ConnectorStatus> = {}): ConnectorStatus => ({
  toolId: 'linear',
  product: 'Linear MCP',
  kind: 'oauth',
  transport: 'http',
  serverUrl: 'https://mcp.linear.example/mcp',
  authorized: true,
  app: null,
  server: { name: 'linear', version: '1.4.0' },
  tools: ['list_issues', 'get_issue', 'create_issue', 'update_issue', 'list_projects'].map(name => ({
    name,
    description: 'Works with the issues and projects of the workspace that you have picked.',
  })),
  error: null,
  checkedAt: '2026-03-05T14:07:00.000Z',
  ...more,
})

/**
 * The name is the id unless given, and the configuration is the same for every id. Calls stand
 * newest first, 14:07 before 14:06, as the drawer reads the first one as the latest.
 */
export const recordOf = (toolId: string, more: Partial<IntegrationRecord> = {}): IntegrationRecord => ({
  toolId,
  name: toolId,
  status: 'connected',
  connectionType: 'terminal',
  tokenExpiry: null,
  config: { version: '2.1.358', auth: 'Claude Max', binary: '~/.local/bin/claude' },
  lastUsedAt: '2026-03-05T14:07:00.000Z',
  recentCalls: [
    { operation: 'connection_check', ok: true, at: '2026-03-05T14:07:00.000Z' },
    { operation: 'upsert', ok: true, at: '2026-03-05T14:06:00.000Z' },
  ],
  ...more,
})

export const ENGINE: DockerEngine = {
  cli: { path: '/usr/bin/docker', version: '27.1.0' },
  context: 'default',
  running: true,
  product: null,
  version: '27.1.0',
  platform: 'linux/arm64',
  buildx: '0.16.1',
  compose: '2.29.1',
  error: null,
}

/** Docker on this computer, with or without a host elsewhere. */
export function dockerOf(
  engine: DockerEngine,
  { installed = true, ...more }: Partial<DockerFacts> & { installed?: boolean } = {},
) {
  // `installed` is taken out of the overrides above because it belongs to `app`, not to the Docker
  // facts.
  const docker: DockerFacts = { engine, remote: null, program: null, sshKeys: [], sshAgent: true, ...more }
  const app = {
    name: 'Docker',
    installed,
    version: engine.version,
    path: null,
    running: engine.running,
    account: null,
    document: null,
    downloadUrl: 'https://docker.example/desktop',
  }
  // A service counts as authorized here when its engine runs: `dockerOf({ ...ENGINE, running:
  // false })` gives `authorized: false`.
  const { running: authorized, error } = engine
  // `server` and `tools` are emptied explicitly, or the Linear defaults would show through.
  return serviceOf({
    toolId: 'docker',
    kind: 'docker',
    authorized,
    error,
    app,
    server: null,
    tools: [],
    docker,
  })
}
