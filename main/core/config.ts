// The settings that the main process takes from its environment, read once into one record. Those of updates are in
// `main/updates/config.ts`, and those of the services in `services/settings.ts`.

import { ACCOUNT_PORTAL } from '../../common/account-portal'
import { type Env, type Family, OS } from './platform'

export interface Config {
  testMode: boolean
  /** The accounts service: sign-in, workspaces, the model gateway and remote support hang off it. */
  accountsUrl: string
  pipelineApiUrl: string
  /** What the connectivity monitor asks. */
  healthUrl: string
  identityUrl: string
  tokenUrl: string
  /** Mails people who have forgotten their password a link to set a new one. */
  passwordResetUrl: string
  signInLibraryUrl: string
  githubApiUrl: string
  githubLoginUrl: string
  githubMcpUrl: string
  /** The OAuth app that users sign in to GitHub with; null: GitHub can't be connected. */
  githubClientId: string | null
  plovinMcpUrl: string
  cloudflareMcpUrl: string
  vercelMcpUrl: string
  slackApiUrl: string
  sonarCloudUrl: string
  sonarCloudMcpUrl: string
  sonarCloudUsUrl: string
  sonarCloudUsMcpUrl: string
  linearMcpUrl: string
  docsUrl: string
  /** Where the screens' other links lead; null: to the documentation. */
  changelogUrl: string | null
  statusUrl: string | null
  /** The address that people write to when they can't sign in. */
  supportEmail: string
  /** The account portal, where the passkey sign-in page lives. */
  accountPageUrl: string
  /** Null: the shell's own folder. */
  userDataDir: string | null
  /** Tools get the environment of this process as it is, and not that of the user's login shell. */
  inheritShellEnv: boolean
  /** The program that opens applications and addresses on macOS. */
  openCommand: string
  /** Where desktop applications are installed. */
  appsDir: string
  /** Desktop applications are also looked for in the system's own folders, not in `appsDir` alone. */
  systemApps: boolean
  figmaMcpUrl: string
  ollamaUrl: string
  /** The servers that the deployment checks ask for names. Empty: the operating system looks them up. */
  dnsServers: string[]
  /** A program that tests use in place of the system's ssh. */
  sshCommand: string | null
  agentTurnTimeoutMs: number | null
  testTimeoutMinutes: number | null
  /** How long to wait before an agent's turn is tried again. The wait doubles with each try. */
  retryBaseMs: number | null
  /** The local proxy that stands in front of deployed sites in test mode. */
  testProxyPort: number | null
  /**
   * Whether the service is asked regularly how people and AI teammates get on. Not in test mode, unless a test is about
   * that.
   */
  watchesTeam: boolean
  /** The port through which tests drive the window. Null outside test mode. */
  testDebugPort: number | null
  singleInstance: boolean
  /** The program that shows the window; null: the shell looks for one. */
  browser: string | null
}

const OLLAMA_DEFAULT = 'http://127.0.0.1:11434'
/** Nobody answers here. It stands in for services whose address a test hasn't set. */
const NOWHERE = 'http://127.0.0.1:9'
const PUBLIC_DNS = ['1.1.1.1', '8.8.8.8']
const LOOPBACK = ['localhost', '127.0.0.1', '::1', '[::1]']

let current: Config | null = null

/**
 * The settings of this process. They are read from the environment when first asked for, unless `main/index.ts` has set
 * them before. So ask where a setting is used, and not while a module loads.
 */
export function config(): Config {
  current ??= loadConfig()
  return current
}

export function setConfig(record: Config): void {
  current = record
}

export function loadConfig(env: Env = process.env, family: Family = OS.family): Config {
  const read = (name: string) => env[name]?.trim() || null
  const plain = (name: string, fallback: string) => read(name) ?? fallback
  /** An address that paths are put behind. */
  const base = (name: string, fallback: string) => withoutEndSlashes(plain(name, fallback))
  /** Null: the variable is missing, or isn't a whole number within the limits. */
  const wholeNumber = (name: string, least: number, most: number) => {
    const number = Number(read(name) ?? Number.NaN)
    return Number.isInteger(number) && number >= least && number <= most ? number : null
  }

  const testMode = env.PLOVIN_ENV === 'test'
  const unlessTesting = (address: string) => (testMode ? NOWHERE : address)
  const testPort = (name: string) => (testMode ? wholeNumber(name, 1, 65535) : null)
  const accountsUrl = base('PLOVIN_B2C_URL', 'https://accounts.plovin.invalid')
  const pipelineApiUrl = base('PLOVIN_PIPELINE_API_URL', 'https://pipeline.plovin.invalid/v1')
  const ollamaUrl = read('PLOVIN_OLLAMA_URL')
  const appsDirs: Record<Family, string> = {
    mac: '/Applications',
    windows: env.ProgramFiles || 'C:\\Program Files',
    linux: '/opt',
  }

  return {
    testMode,
    accountsUrl,
    pipelineApiUrl,
    healthUrl: plain('PLOVIN_HEALTH_URL', `${pipelineApiUrl}/health`),
    identityUrl: base('PLOVIN_FIREBASE_IDENTITY_URL', 'https://identitytoolkit.googleapis.com/v1'),
    passwordResetUrl: plain('PLOVIN_PASSWORD_RESET_URL', `${accountsUrl}/api/auth/forgot-password`),
    tokenUrl: base('PLOVIN_FIREBASE_SECURETOKEN_URL', 'https://securetoken.googleapis.com/v1'),
    signInLibraryUrl: base('PLOVIN_FIREBASE_SDK_URL', 'https://www.gstatic.com/firebasejs/11.7.1'),
    githubApiUrl: base('PLOVIN_GITHUB_API_URL', 'https://api.github.com'),
    githubLoginUrl: base('PLOVIN_GITHUB_LOGIN_URL', 'https://github.com/login'),
    githubMcpUrl: plain('PLOVIN_GITHUB_MCP_URL', 'https://api.githubcopilot.com/mcp/'),
    githubClientId: read('PLOVIN_GITHUB_CLIENT_ID'),
    plovinMcpUrl: `${accountsUrl}/mcp`,
    cloudflareMcpUrl: plain('PLOVIN_CLOUDFLARE_MCP_URL', 'https://mcp.cloudflare.com/mcp'),
    vercelMcpUrl: plain('PLOVIN_VERCEL_MCP_URL', 'https://mcp.vercel.com'),
    slackApiUrl: base('PLOVIN_SLACK_API_URL', 'https://slack.com/api'),
    sonarCloudUrl: base('PLOVIN_SONAR_CLOUD_URL', unlessTesting('https://sonarcloud.io')),
    sonarCloudMcpUrl: plain('PLOVIN_SONAR_CLOUD_MCP_URL', unlessTesting('https://api.sonarcloud.io/mcp')),
    sonarCloudUsUrl: base('PLOVIN_SONAR_CLOUD_US_URL', unlessTesting('https://sonarqube.us')),
    sonarCloudUsMcpUrl: plain('PLOVIN_SONAR_CLOUD_US_MCP_URL', unlessTesting('https://api.sonarqube.us/mcp')),
    linearMcpUrl: plain('PLOVIN_LINEAR_MCP_URL', 'https://mcp.linear.app/mcp'),
    docsUrl: plain('PLOVIN_DOCS_URL', 'https://docs.plovin.invalid/'),
    changelogUrl: read('PLOVIN_CHANGELOG_URL'),
    statusUrl: read('PLOVIN_STATUS_URL'),
    supportEmail: plain('PLOVIN_SUPPORT_EMAIL', 'support@plovin.invalid'),
    accountPageUrl: base('PLOVIN_ACCOUNT_URL', ACCOUNT_PORTAL),
    userDataDir: read('PLOVIN_USER_DATA_DIR'),
    inheritShellEnv: env.PLOVIN_SHELL_ENV === 'inherit',
    openCommand: plain('PLOVIN_OPEN_COMMAND', '/usr/bin/open'),
    appsDir: base('PLOVIN_APPS_DIR', appsDirs[family]),
    systemApps: !read('PLOVIN_APPS_DIR'),
    figmaMcpUrl: plain('PLOVIN_FIGMA_MCP_URL', 'http://127.0.0.1:3845/mcp'),
    ollamaUrl: ollamaUrl ? withoutEndSlashes(ollamaUrl) : ollamaHostUrl(env.OLLAMA_HOST ?? ''),
    dnsServers: env.PLOVIN_DNS_SERVERS?.split(/[\s,]+/).filter(Boolean) ?? [...PUBLIC_DNS],
    sshCommand: read('PLOVIN_SSH_COMMAND'),
    agentTurnTimeoutMs: wholeNumber('PLOVIN_AGENT_TURN_TIMEOUT_MS', 1, Number.MAX_SAFE_INTEGER),
    testTimeoutMinutes: wholeNumber('PLOVIN_TEST_TIMEOUT_MINUTES', 5, 360),
    retryBaseMs: wholeNumber('PLOVIN_RETRY_BASE_MS', 1, Number.MAX_SAFE_INTEGER),
    testProxyPort: testPort('PLOVIN_TEST_PROXY_PORT'),
    watchesTeam: !testMode || read('PLOVIN_TEAM_WATCH') === '1',
    testDebugPort: testMode ? wholeNumber('PLOVIN_TEST_DEBUG_PORT', 0, 65535) : null, // 0: the browser picks one
    singleInstance: read('PLOVIN_SINGLE_INSTANCE') !== 'off',
    browser: read('PLOVIN_BROWSER'),
  }
}

/** The settings that lead to a service, with their variables. */
const ADDRESSES = [
  ['PLOVIN_B2C_URL', 'accountsUrl'],
  ['PLOVIN_PIPELINE_API_URL', 'pipelineApiUrl'],
  ['PLOVIN_HEALTH_URL', 'healthUrl'],
  ['PLOVIN_FIREBASE_IDENTITY_URL', 'identityUrl'],
  ['PLOVIN_FIREBASE_SECURETOKEN_URL', 'tokenUrl'],
  ['PLOVIN_PASSWORD_RESET_URL', 'passwordResetUrl'],
  ['PLOVIN_FIREBASE_SDK_URL', 'signInLibraryUrl'],
  ['PLOVIN_GITHUB_API_URL', 'githubApiUrl'],
  ['PLOVIN_GITHUB_LOGIN_URL', 'githubLoginUrl'],
  ['PLOVIN_GITHUB_MCP_URL', 'githubMcpUrl'],
  ['PLOVIN_CLOUDFLARE_MCP_URL', 'cloudflareMcpUrl'],
  ['PLOVIN_VERCEL_MCP_URL', 'vercelMcpUrl'],
  ['PLOVIN_SLACK_API_URL', 'slackApiUrl'],
  ['PLOVIN_SONAR_CLOUD_URL', 'sonarCloudUrl'],
  ['PLOVIN_SONAR_CLOUD_MCP_URL', 'sonarCloudMcpUrl'],
  ['PLOVIN_SONAR_CLOUD_US_URL', 'sonarCloudUsUrl'],
  ['PLOVIN_SONAR_CLOUD_US_MCP_URL', 'sonarCloudUsMcpUrl'],
  ['PLOVIN_LINEAR_MCP_URL', 'linearMcpUrl'],
  ['PLOVIN_DOCS_URL', 'docsUrl'],
  ['PLOVIN_ACCOUNT_URL', 'accountPageUrl'],
  ['PLOVIN_FIGMA_MCP_URL', 'figmaMcpUrl'],
  ['PLOVIN_OLLAMA_URL', 'ollamaUrl'],
] as const satisfies [string, keyof Config][]

/** What would let a test reach real services or the user's own machine. Empty outside test mode. */
export function testModeProblems(settings: Config = config()): string[] {
  if (!settings.testMode) return []
  const problems: string[] = []
  for (const [name, field] of ADDRESSES) {
    if (!isLoopback(settings[field])) {
      problems.push(`${name} must point to ${OS.thisDevice} in test mode (got ${settings[field]}).`)
    }
  }

  if (!settings.userDataDir) problems.push('PLOVIN_USER_DATA_DIR must be set in test mode.')
  if (!settings.inheritShellEnv) problems.push('PLOVIN_SHELL_ENV=inherit must be set in test mode.')
  if (settings.systemApps) {
    problems.push(`PLOVIN_APPS_DIR must be set in test mode (never the ${OS.device}'s own apps).`)
  }
  const farServers = settings.dnsServers.filter(server => !isLoopback(serverHost(server)))
  if (farServers.length) {
    problems.push(
      `PLOVIN_DNS_SERVERS must be blank or list only resolvers on ${OS.thisDevice} in test mode (got ${farServers.join(', ')}).`,
    )
  }
  if (!settings.sshCommand) {
    problems.push(
      'PLOVIN_SSH_COMMAND must be set in test mode (the test host is reached through a double, never the system ssh).',
    )
  }
  return problems
}

/** The address that Ollama's own variable `OLLAMA_HOST` stands for: "host", "host:port", ":port" or a whole address. */
export function ollamaHostUrl(value: string): string {
  const text = value.trim()
  if (!text) return OLLAMA_DEFAULT
  const hostAndPort = text.startsWith(':') ? `127.0.0.1${text}` : text
  const address = hasScheme(text) ? text : `http://${hostAndPort}`
  const url = URL.canParse(address) ? new URL(address) : null
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return OLLAMA_DEFAULT
  if (['0.0.0.0', '[::]'].includes(url.hostname)) url.hostname = '127.0.0.1'
  if (url.protocol === 'http:' && !url.port) url.port = '11434'
  return withoutEndSlashes(`${url.protocol}//${url.host}${url.pathname}`)
}

/** Whether an address, or a host without a port, is this machine itself. */
export function isLoopback(addressOrHost: string): boolean {
  if (!hasScheme(addressOrHost)) return LOOPBACK.includes(addressOrHost.toLowerCase())
  return URL.canParse(addressOrHost) && LOOPBACK.includes(new URL(addressOrHost).hostname.toLowerCase())
}

/** The host of "host", "host:port", "[address]" or "[address]:port"; a bare IPv6 address stays whole. */
export const serverHost = (server: string): string =>
  /^\[([^\]]*)\](?::\d+)?$/.exec(server)?.[1] ?? /^([^:]+):\d+$/.exec(server)?.[1] ?? server

/** The address of a deployed site. In test mode a local proxy stands in front of it, with a port of its own. */
export function siteOrigin(host: string, { https }: { https: boolean }, settings: Config = config()): string {
  if (https) return `https://${host}`
  const port = settings.testMode ? settings.testProxyPort : null
  return port && port !== 80 ? `http://${host}:${port}` : `http://${host}`
}

const hasScheme = (text: string) => /^[a-z][a-z\d+.-]*:\/\//i.test(text)

const withoutEndSlashes = (text: string) => text.replace(/\/+$/, '')
