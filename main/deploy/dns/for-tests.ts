/*
 * Gives a test a Cloudflare account that is already authorized, played by a local double of its
 * MCP server. The tokens are issued by that same server and written sealed, so code under test
 * finds a grant as it would after a real authorization.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startHostedMcp } from '../../../test/doubles/hosted-mcp'
import { cloudflareAccount } from '../../../test/doubles/hosted-mcp/cloudflare'
import { loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { writeSealed } from '../../integrations'

/** The user has let the application into an account with these zones. */
export async function cloudflare(...zones: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'dns-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  setShell(fakeShell(folder))
  const account = cloudflareAccount(...zones)
  const server = await startHostedMcp({ log: join(folder, 'calls.jsonl'), tools: account.tools })
  onTestFinished(() => server.close())
  // The server has to be running by now, since its URL goes into the configuration.
  setConfig(loadConfig({ PLOVIN_CLOUDFLARE_MCP_URL: server.url }))
  await writeSealed('cloudflare', 'oauth', { tokens: server.issueTokens() })
  return { account, server }
}
