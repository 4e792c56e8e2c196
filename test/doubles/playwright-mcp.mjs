// The real MCP server of Playwright, as the installed library has it, under the name and with the commands of its own
// package. Only a download is played: the file that marks one as complete is written.

import { spawn, spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'

const cli = join(createRequire(import.meta.url).resolve('playwright/package.json'), '..', 'cli.js')

/** State: `version`. */
export default async function playwrightMcp({ args, state }) {
  const { version = '0.0.86' } = state.get()
  if (args[0] === '--version') return void console.log(`Version ${version}`)
  if (args[0] === 'install-browser') {
    const { stdout } = spawnSync(process.execPath, [cli, 'install', ...args.slice(1), '--dry-run'], {
      encoding: 'utf8',
    })
    if (args.includes('--dry-run')) return void console.log(stdout)
    for (const done of [3, 10, 26, 27, 80, 100]) console.log(`|■■■■■■■■    | ${done}% of 170 MiB`)
    const folder = /Install location:\s*(.+)/.exec(stdout)[1]
    mkdirSync(folder, { recursive: true })
    return writeFileSync(join(folder, 'INSTALLATION_COMPLETE'), '')
  }
  const server = spawn(process.execPath, [cli, 'mcp', ...args], { stdio: 'inherit' })
  for (const signal of ['SIGTERM', 'SIGINT']) process.on(signal, () => server.kill(signal))
  return new Promise(resolve => server.once('exit', code => resolve(code ?? 1)))
}
