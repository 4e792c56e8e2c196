// Gemini CLI takes MCP servers from extensions alone: the ones of a turn are in an extension that lives as long as it.

import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { geminiFolder } from '../../integrations'
import type { McpServer } from '../program/mcp-servers'
import { geminiServer } from './policy'

const PREFIX = 'plovin-turn-'
const STALE_MS = 24 * 60 * 60_000

interface TurnExtension {
  name: string
  remove(): Promise<void>
}

export async function writeExtension(env: Env, servers: Record<string, McpServer>): Promise<TurnExtension> {
  const extensions = join(geminiFolder(env), 'extensions')
  await mkdir(extensions, { recursive: true, mode: 0o700 })
  await removeStale(extensions)
  const name = PREFIX + randomUUID().slice(0, 8)
  const folder = join(extensions, name)
  const remove = () => rm(folder, { recursive: true, force: true }).catch(() => {})
  const extension = {
    name,
    version: '1.0.0',
    description: 'Plovin: the MCP servers of one headless stage turn (removed when the turn ends).',
    mcpServers: Object.fromEntries(
      Object.entries(servers).map(([server, settings]) => [geminiServer(server), describe(settings)]),
    ),
  }
  try {
    await mkdir(folder, { mode: 0o700 })
    const text = `${JSON.stringify(extension, null, 2)}\n`
    await writeFile(join(folder, 'gemini-extension.json'), text, { mode: 0o600 })
  } catch (error) {
    await remove()
    throw error
  }
  return { name, remove }
}

function describe(server: McpServer): object {
  if (server.type === 'http') {
    const { url, headers } = server
    return { httpUrl: url, ...(headers && { headers }) }
  }
  const { command, args, env } = server
  return { command, args, ...(env && { env }) }
}

/** Folders of turns that ended with the whole computer. */
async function removeStale(extensions: string): Promise<void> {
  for (const name of await readdir(extensions)) {
    if (!name.startsWith(PREFIX)) continue
    const folder = join(extensions, name)
    const changed = await stat(folder).then(
      found => found.mtimeMs,
      () => Date.now(),
    )
    if (changed < Date.now() - STALE_MS) await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}
