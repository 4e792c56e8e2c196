// Checks whether this computer may change DNS records in the user's Cloudflare account.

import { OS } from '../../../core/platform'
import { resolveName } from '../../../deploy/dns/lookup'
import { hostedServer, hostedStatus } from '../../../integrations'
import type { LocalCheck } from '../records'

const toolId = 'cloudflare'

/** With a `hostname`, a missing grant is fine as long as that name leads somewhere: then its record was made by hand. */
export async function cloudflareItem(hostname: string | null = null): Promise<LocalCheck> {
  const { authorized, error } = await hostedStatus(hostedServer('cloudflare')).catch((error: Error) => ({
    authorized: false,
    error: error.message,
  }))
  if (error) {
    const detail = `${error.replace(/\.$/, '')}.`.replace(
      'Authorize again.',
      'Authorize again in Integrations.',
    )
    return { passed: false, detail, toolId }
  }
  if (!authorized) {
    const [address] = (hostname && (await resolveName(hostname))) || []
    if (address) {
      const detail = `Cloudflare isn’t connected: ${hostname} already leads to ${address}`
      return { passed: true, detail, toolId: null }
    }
    const detail = `Plovin isn’t authorized for your Cloudflare account on ${OS.thisDevice}: authorize it in Integrations.`
    return { passed: false, detail, toolId }
  }
  return { passed: true, detail: `Cloudflare answers with the grant on ${OS.thisDevice}`, toolId: null }
}
