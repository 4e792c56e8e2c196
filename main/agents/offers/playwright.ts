// A browser in which agents look at the screens that they change.

import { OS } from '../../core/platform'
import { which } from '../../core/process'
import { fail } from '../../core/result'
import { ensureBrowser, serverArgs } from '../../integrations'
import { type OfferContext, type Offered, offer } from './offer'

export async function playwright({ env, scratch }: Pick<OfferContext, 'env' | 'scratch'>): Offered {
  const command = await which('playwright-mcp', env)
  if (!command) return fail('not_installed', `Playwright MCP isn’t installed on ${OS.thisDevice}`)
  // Takes the command found above, so it has to come second. Its message is passed on as the
  // reason why the browser is left out.
  const browser = await ensureBrowser(command, env)
  if (!browser.ok) return fail('no_browser', browser.message)
  // The temporary folder is asked for only here, after both checks, so a browser that can't be
  // used doesn't cause one to be created.
  return offer('playwright', 'Playwright', {
    server: { type: 'stdio', command, args: serverArgs(browser.channel, await scratch()) },
    allowed: ['mcp__playwright'],
    blocked: [],
    instructions: [
      'Playwright — a headless browser with a fresh profile (MCP server playwright, tools mcp__playwright__browser_*):',
      '- Use it to check the UI you change: start the app with the project’s dev script in the background (Bash), open it with browser_navigate, and read it with browser_snapshot (browser_take_screenshot to compare with the design).',
      '- Before you finish, call browser_close and stop the server you started.',
    ],
  })
}
