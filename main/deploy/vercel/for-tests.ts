// A Vercel account that the user has let the application into, with a product to deploy there.

import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startHostedMcp } from '../../../test/doubles/hosted-mcp'
import { vercelAccount } from '../../../test/doubles/hosted-mcp/vercel'
import { config, setConfig } from '../../core/config'
import { gitProject } from '../../git/for-tests'
import { writeSealed } from '../../integrations'
import { cloudflare } from '../dns/for-tests'
import { testStep } from '../steps/for-tests'

/**
 * Starts a hosted MCP server with the tools of a doubled account, points the configuration at it
 * and stores tokens which that same server issued, so that code under test finds Vercel already
 * authorized. The server closes by itself when the test ends.
 */
export async function vercelShop(...teams: string[]) {
  const dns = await cloudflare('example.com')
  const account = vercelAccount(...teams)
  const shop = gitProject()
  const server = await startHostedMcp({
    log: join(shop.checkout.path, '../calls.jsonl'),
    tools: account.tools,
  })
  onTestFinished(() => server.close())
  setConfig({ ...config(), vercelMcpUrl: server.url })
  await writeSealed('vercel', 'oauth', { tokens: server.issueTokens() })
  // HEAD is read at each call, so a commit made after the setup counts. `given` comes last and
  // overrides the defaults.
  const step = (given: Partial<Parameters<typeof testStep>[0]> = {}) =>
    testStep({ host: null, checkout: shop.checkout, sha: shop.git('rev-parse', 'HEAD'), ...given })
  return { account, dns: dns.account, shop, server, step }
}
