// Whether the Codex CLI is there, signed in, and which model its user has chosen.

import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { DEFAULT_MCP_PREFS } from '../../core/bridge/mcp-server'
import type { Env } from '../../core/platform'
import { run, which } from '../../core/process'
import { settingsFile } from '../../core/settings-file'

const STATUS_MS = 15_000

export const codexAvailable = (env: Env): Promise<string | null> => which('codex', env)

export async function codexSignedIn(bin: string, env: Env): Promise<boolean> {
  const { stdout, stderr } = await run(bin, ['login', 'status'], { env, timeoutMs: STATUS_MS })
  return /logged in using/i.test(`${stderr}\n${stdout}`)
}

/** The user's configuration file, split at its tables. The first text is what stands in front of them. */
async function configTables(env: Env): Promise<string[]> {
  const file = join(env.CODEX_HOME || join(homedir(), '.codex'), 'config.toml')
  return (await readFile(file, 'utf8').catch(() => '')).split(/^\s*\[/m)
}

export async function configuredModel(env: Env): Promise<string | null> {
  const [top = ''] = await configTables(env)
  return /^\s*model\s*=\s*"([^"]*)"/m.exec(top)?.[1] || null
}

/**
 * Whether a table connects Codex to this application's own MCP server. It may have the name that the settings page proposes, start
 * the bridge program, or lead to the address where the server listens.
 */
function isPlovinServer(table: string): boolean {
  const { port = DEFAULT_MCP_PREFS.port } = settingsFile<{ port: number }>('mcp-server.json').read()
  const [, address] = /^\s*url\s*=\s*["'](.+?)["']/m.exec(table) ?? []
  return (
    /^mcp_servers\."?plovin-sdlc\b|\bmcp-bridge\b/.test(table) ||
    [`http://127.0.0.1:${port}/mcp`, `http://localhost:${port}/mcp`].includes(address ?? '')
  )
}

/**
 * The user's Codex may drive the application from outside. An agent that the application itself has started must not: it would
 * give work to agents, and read what its stage has nothing to do with.
 */
export async function withoutPlovinServer(env: Env): Promise<string[]> {
  const [, ...tables] = await configTables(env)
  return tables.flatMap(table => {
    const [, name] = /^mcp_servers\."?([\w-]+)"?\]/.exec(table) ?? []
    return name && isPlovinServer(table) ? ['--config', `mcp_servers.${name}.enabled=false`] : []
  })
}
