// Whether the user's Cloudflare account can be worked with from this computer.

import { OS } from '../../../core/platform'
import { hostedServer, hostedStatus } from '../../../integrations'
import type { LocalCheck } from '../records'

const toolId = 'cloudflare'

export async function cloudflareItem(): Promise<LocalCheck> {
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
    const detail = `Plovin isn’t authorized for your Cloudflare account on ${OS.thisDevice}: authorize it in Integrations.`
    return { passed: false, detail, toolId }
  }
  return { passed: true, detail: `Cloudflare answers with the grant on ${OS.thisDevice}`, toolId: null }
}
