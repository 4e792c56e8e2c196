// Playwright's MCP server. It is the real one, which comes with the installed library, under the name that its own
// package gives it. Only its version and the download of a browser are played: the real download leaves a file that
// marks it as complete, and this one writes nothing else.

import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** State: `version`, `downloads` (false: a download goes on until a test sets it to true). */
export default function playwrightMcp({ args, state }) {
  const { version = '0.0.86' } = state.get()
  if (args[0] === '--version') return void console.log(`Version ${version}`)
  if (args[0] === 'install-browser') return installBrowser(state, { dryRun: args.includes('--dry-run') })

  const cli = join(createRequire(import.meta.url).resolve('playwright/package.json'), '..', 'cli.js')
  const server = spawn(process.execPath, [cli, 'mcp', ...args], { stdio: 'inherit' })
  for (const signal of ['SIGTERM', 'SIGINT']) process.on(signal, () => server.kill(signal))
  return new Promise(resolve => server.once('exit', code => resolve(code ?? 1)))
}

/** With `dryRun` it only says where the browser would go. */
async function installBrowser(state, { dryRun }) {
  const cache = process.env.PLAYWRIGHT_BROWSERS_PATH || join(homedir(), '.cache', 'ms-playwright')
  const folder = join(cache, 'chromium-1260')
  if (dryRun) {
    console.log('Chrome for Testing 161.0.8219.4 (playwright chromium v1260)')
    return void console.log(`  Install location:    ${folder}`)
  }

  while (state.get().downloads === false) await wait(50)
  for (const percent of [3, 10, 26, 27, 80, 100]) console.log(`|■■■■■■■■    | ${percent}% of 170 MiB`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'INSTALLATION_COMPLETE'), '')
}
