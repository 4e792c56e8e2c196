// Describes the MCP servers that their makers host. The user opens them to this application with their account there.

import { TOOLS, type ToolService } from '../../../common/tools'
import { config, isLoopback } from '../../core/config'
import { onDomains } from '../trusted-hosts'

export interface HostedServer extends Pick<ToolService, 'product' | 'account'> {
  toolId: HostedServerId
  readonly url: string
  scope: string
  /** Whether pages of that host may be opened to ask the user for their approval. */
  isTrustedAuthHost(host: string): boolean
  /** After how many days an authorization ends that nobody renews, where that is known. */
  refreshTokenDays?: number
  /** The tools that the pipeline can't do without, and what the user can do when the server lacks them or refuses the application. */
  needs?: { tools: readonly string[]; otherwise: string }
}

export type HostedServerId = 'plovin_platform' | 'cloudflare' | 'vercel' | 'linear'

const HOSTED_SERVERS: readonly HostedServer[] = [
  {
    toolId: 'plovin_platform',
    ...TOOLS.plovin_platform.service,
    get url() {
      return config().plovinMcpUrl
    },
    scope: 'b2c',
    // The pages of this application's own services, wherever they run.
    isTrustedAuthHost: host =>
      [config().accountsUrl, config().accountPageUrl].some(url => new URL(url).hostname === host),
    refreshTokenDays: 30,
  },
  {
    toolId: 'cloudflare',
    ...TOOLS.cloudflare.service,
    get url() {
      return config().cloudflareMcpUrl
    },
    scope: 'offline_access user:read account:read zone.read dns.read dns.write',
    isTrustedAuthHost: onDomains('cloudflare.com'),
  },
  {
    toolId: 'vercel',
    ...TOOLS.vercel.service,
    get url() {
      return config().vercelMcpUrl
    },
    scope: 'openid offline_access',
    isTrustedAuthHost: onDomains('vercel.com'),
    needs: {
      tools: [
        'list_teams',
        'get_project',
        'create_project',
        'upload_file',
        'create_deployment',
        'get_deployment',
      ],
      otherwise:
        'Deploy with Docker to a server of yours in its place, or by a GitHub Actions workflow that deploys to Vercel.',
    },
  },
  {
    toolId: 'linear',
    ...TOOLS.linear.service,
    get url() {
      return config().linearMcpUrl
    },
    scope: 'read write',
    isTrustedAuthHost: onDomains('linear.app'),
  },
]

export const hostedServer = (toolId: HostedServerId): HostedServer =>
  HOSTED_SERVERS.find(server => server.toolId === toolId)!

/** Names the needed tools that aren't among the offered ones. Null when the server offers all of them. */
export function missingToolsMessage(
  { product, needs }: HostedServer,
  offered: readonly string[],
): string | null {
  const missing = needs?.tools.filter(tool => !offered.includes(tool)) ?? []
  if (!missing.length) return null
  const names = new Intl.ListFormat('en-GB').format(missing)
  return `${product.replace(/ MCP$/, '’s MCP server')} doesn’t offer ${names}: Plovin can’t deploy through it.`
}

/** Whether the page may be opened for the user. A server on this computer may have its pages there, without https. */
export function isTrustedPage(server: HostedServer, address: string): boolean {
  const url = URL.canParse(address) ? new URL(address) : null
  if (url?.protocol === 'http:' || url?.protocol === 'https:') {
    if (isLoopback(server.url) && isLoopback(url.href)) return true
    return url.protocol === 'https:' && server.isTrustedAuthHost(url.hostname)
  }
  return false
}
