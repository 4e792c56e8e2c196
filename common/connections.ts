// How the tools under Integrations stand, as their connectors tell it: what the screens show of each.

export type ConnectorKind =
  'oauth' | 'app' | 'cli' | 'token' | 'login' | 'plugin' | 'bot' | 'repo' | 'ssh' | 'provider' | 'docker'

export interface ConnectorStatus extends Partial<ConnectorParts> {
  toolId: string
  product: string
  /** How the tool lets the user in. */
  kind: ConnectorKind
  transport: 'http' | 'stdio'
  /** The address or the program; empty when there is none yet. */
  serverUrl: string
  /** The tool can be used now. */
  authorized: boolean
  app: ConnectorApp | null
  server: { name: string; version: string } | null
  tools: ConnectorTool[]
  /** Why the tool can't be used. */
  error: string | null
  checkedAt: string
  /** How long the check took; the screens don't get it. */
  latencyMs?: number
}

/** What only one connector tells. Each adds its own part here. */
interface ConnectorParts {
  github: GitHubStatus
  proxyManager: ProxyManager
  sonar: SonarFacts | null
  docker: DockerFacts
  slack: SlackFacts
  ssh: SshFacts
  ollama: OllamaAccess
  obsidian: ObsidianAccess
}

export interface ConnectorTool {
  name: string
  description: string | null
}

export interface ConnectorApp {
  name: string
  installed: boolean
  version: string | null
  /** The home folder is written as "~". */
  path: string | null
  running: boolean
  account: string | null
  /** The document that is open. */
  document: string | null
  downloadUrl: string
  /** How to switch the application's MCP server on, where that has to be done. */
  serverSwitch?: string | null
}

export interface DockerFacts {
  engine: DockerEngine
  remote: RemoteView | null
  /** The maker's MCP server for remote hosts, where it is installed. */
  program: DockerServerProgram | null
  /** Private keys in the user's home folder. */
  sshKeys: string[]
  sshAgent: boolean
}

export interface DockerEngine {
  /** Null: there is no docker command. */
  cli: { path: string; version: string | null } | null
  context: string | null
  running: boolean
  /** "Docker Desktop 4.37.1 (178610)"; null for an engine without a name. */
  product: string | null
  version: string | null
  /** "linux/arm64" */
  platform: string | null
  buildx: string | null
  compose: string | null
  /** Why the engine doesn't answer. */
  error: string | null
  /** Docker says that the engine isn't running. It says the same when the engine runs and doesn't let this user in. */
  isOff?: boolean
}

export interface RemoteHost extends SshHost {
  /** The maker's MCP server may start, stop and restart containers there. */
  lifecycle: boolean
}

export interface RemoteCheck {
  /** Null: not checked yet. */
  reachable: boolean | null
  version: string | null
  platform: string | null
  error: string | null
  /** What the error is likely to come from, as sentences for the user. */
  causes: string[]
}

/** The host as the screens get it: without the passphrase. */
export interface RemoteView extends Omit<RemoteHost, 'passphrase'>, RemoteCheck {
  passphrase: boolean
  /** Another check is running. */
  checking: boolean
}

export interface DockerServerProgram {
  path: string
  /** Why the program doesn't work. Null also while there is no host to try it with. */
  error: string | null
}

export interface ServerCheck {
  /** Null: not checked yet. */
  reachable: boolean | null
  /** "Linux 6.1.0 x86_64" */
  system: string | null
  latencyMs: number | null
  error: string | null
  /** What the error is likely to come from, as sentences for the user. */
  causes: string[]
  checkedAt: string | null
}

/** A server as the screens get it: with the last check, and without the passphrase. */
export interface SshServerView extends Omit<SshServer, 'passphrase'>, ServerCheck {
  passphrase: boolean
  /** Another check is running. */
  checking: boolean
}

export interface SshFacts {
  client: SshClient | null
  servers: SshServerView[]
  /** Private keys in the user's home folder. */
  sshKeys: string[]
  sshAgent: boolean
}

export interface SshClient {
  /** Ready to be shown: the home folder is written as "~". */
  path: string
  version: string
}

export interface SshServer extends SshHost {
  id: string
  name: string
}

export interface SshHost {
  /** A name or an address, without brackets. */
  host: string
  port: number
  user: string
  auth: 'key' | 'agent'
  /** Null without a login by key; may begin with "~". */
  keyPath: string | null
  passphrase: string | null
}

export interface SonarFacts {
  platform: SonarPlatform
  url: string
  organization: string | null
  /** Null while the token doesn't work. */
  user: string | null
  tokenExpiry: string | null
  /** "SonarQube Server 2025.1 · Enterprise Edition"; null while the token doesn't work. */
  instance: string | null
  via: SonarQubeConfig['via']
  /** The image of the MCP server, where that runs in a container. */
  image: { name: string; present: boolean; damaged: boolean } | null
  /** How many projects the user sees. */
  projects: number | null
}

export type SonarPlatform = 'cloud' | 'cloud_us' | 'server'

/** What somebody can sign in to SonarQube with. */
export interface SonarLogin {
  platform: SonarPlatform
  /** Without an end slash. */
  url: string
  /** Null for SonarQube Server, which has none. */
  organization: string | null
  /** A user's token, not a project's. */
  token: string
}

export interface SonarQubeConfig extends SonarLogin {
  /** Where the MCP server runs: at SonarQube's, or in a container on this machine. */
  via: 'hosted' | 'docker'
  mcpUrl: string | null
}

export interface SlackFacts {
  /** A token is kept on this computer. */
  token: boolean
  /** Null while the token doesn't work. */
  access: SlackAccess | null
  tokenError: string | null
  channel: SlackChannel | null
  channelError: string | null
  events: SlackEvents
  /** What Slack asks for when the user creates an app for their workspace. */
  manifest: string
  createAppUrl: string
}

export interface SlackAccess {
  team: { id: string; name: string; url: string | null }
  bot: { id: string; name: string }
  scopes: string[]
}

export interface SlackEvents {
  approvals: boolean
  completions: boolean
  failures: boolean
}

export interface ProxyManager {
  url: string | null
  email: string | null
  /** Null while the login doesn't work. */
  access: ProxyAccess | null
  loginError: string | null
  /** The maker's MCP server, where it is installed. */
  program: ProxyServerProgram | null
}

export interface ProxyAccess {
  /** "2.13.5" */
  version: string
  user: string
  admin: boolean
  /** What the user may do with them: "manage", "view" or "hidden" */
  proxyHosts: string | null
  certificates: string | null
  /** This user isn't shown the proxy hosts and certificates of others. That is how new users are set up there. */
  seesOnlyOwn: boolean
  /** What the user may not manage, although deployments need it: "Proxy Hosts", "SSL Certificates". */
  missing: string[]
}

export interface ProxyServerProgram {
  path: string
  error: string | null
  hosts: { proxy: number; redirection: number } | null
}

export interface OllamaAccess {
  url: string
  /** Ollama has been set up. */
  saved: boolean
  /** The server runs on this machine. */
  local: boolean
  /** A key is kept for this address. */
  key: boolean
  reachable: boolean
  version: string | null
  error: string | null
  models: OllamaModel[]
  /** The model that the user has chosen. Null: the newest that calls tools is used. */
  chosen: string | null
  /** What OpenCode's turns would use. */
  effective: string | null
  /** The context that Ollama gives this model now, in tokens; null while the model isn't loaded, and from older servers, which don't tell. */
  loadedContext: number | null
  /** What OpenCode runs on first. */
  primary: ModelProvider
  /** The other provider takes the turns that the first can't. */
  fallback: boolean
}

export interface OllamaModel {
  name: string
  family: string | null
  /** "7B" */
  parameterSize: string | null
  /** "Q4_K_M" */
  quantization: string | null
  /** Null for a model that runs in Ollama's cloud. */
  sizeBytes: number | null
  /** In tokens. */
  contextWindow: number | null
  toolUse: boolean
  cloud: boolean
  modifiedAt: string | null
}

export interface ObsidianAccess {
  /** The vaults that are open, where the system tells. */
  vaults: string[]
  plugin: Pick<FoundPlugin, 'url' | 'version' | 'mcp'> | null
  /** A key is saved. */
  key: boolean
  keyError: string | null
  /** How many files and folders lie at the vault's root. */
  entries: number | null
  export: ExportSettings
}

export interface FoundPlugin {
  url: string
  version: string | null
  /** This version serves MCP. */
  mcp: boolean
  /** The certificate isn't from the authority that was trusted. */
  changed: boolean
}

export interface ExportSettings {
  enabled: boolean
  /** The folder in the vault that documents are exported to. */
  folder: string
}

export type ModelProvider = 'plovin_platform' | 'ollama'

export interface SlackChannel {
  id: string
  name: string
  private: boolean
  /** Whether the bot is in it. */
  member: boolean
}

export interface GitHubStatus {
  /** A token is stored. */
  connected: boolean
  /** GitHub has just accepted the token. */
  valid: boolean
  login: string | null
  name: string | null
  scopes: string[]
  orgs: string[]
  repoCount: number | null
  connectedAt: string | null
  /** A whole sentence. While the token is valid: what it doesn't allow, and a new connection would. */
  error: string | null
  manageUrl: string
}
