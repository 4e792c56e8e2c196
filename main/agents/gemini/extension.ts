// Gemini CLI takes MCP servers only from its settings and extensions. So each turn has an extension with its servers, which is
// removed when the turn ends.

import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { geminiFolder } from '../../integrations'
import type { McpServer } from '../program/mcp-servers'
import { geminiServer } from './policy'

const EXTENSION_PREFIX = 'plovin-turn-'
/** No turn takes so long, so an older extension is left over from one that couldn't remove it. */
const STALE_MS = 24 * 60 * 60_000

interface TurnExtension {
  name: string
  remove(): Promise<void>
}

export async function writeExtension(env: Env, servers: Record<string, McpServer>): Promise<TurnExtension> {
  const extensions = join(geminiFolder(env), 'extensions')
  await mkdir(extensions, { recursive: true, mode: 0o700 })
  await removeStale(extensions)

  const name = EXTENSION_PREFIX + randomUUID().slice(0, 8)
  const folder = join(extensions, name)
  const remove = () => rm(folder, { recursive: true, force: true }).catch(() => {})
  const extension = {
    name,
    version: '1.0.0',
    description: 'Plovin: the MCP servers of one headless stage turn (removed when the turn ends).',
    mcpServers: Object.fromEntries(
      Object.entries(servers).map(([server, settings]) => [geminiServer(server), extensionServer(settings)]),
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

function extensionServer(server: McpServer): object {
  if (server.type === 'http') {
    const { url, headers } = server
    return { httpUrl: url, ...(headers && { headers }) }
  }
  const { command, args, env } = server
  return { command, args, ...(env && { env }) }
}

/** Removes what is left of turns that the computer's end has cut short. */
async function removeStale(extensions: string): Promise<void> {
  for (const name of await readdir(extensions)) {
    if (!name.startsWith(EXTENSION_PREFIX)) continue
    const folder = join(extensions, name)
    const changedAt = await stat(folder).then(
      stats => stats.mtimeMs,
      () => Date.now(),
    )
    if (changedAt < Date.now() - STALE_MS) await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}
