// Collects the keys that the user has given to their agents, from the agents' settings and the environment. They may have got into
// logs and files that support reads, so they are hidden there.

import { open } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { getShellEnv } from '../../core/process'
import { geminiFolder, opencodeFolder } from '../../integrations'

const MAX_BYTES = 2 * 1024 * 1024
const MOST_KEYS = 200

/** Finds a value behind a key's name, in JSON, in TOML and in an environment: `"api_key": "…"`, `API_TOKEN=…` */
const ASSIGNED_KEY =
  /(?:key|token|secret|passw|credential|auth|access|refresh)[\w.-]{0,48}["']?\s*[:=]\s*["']?(?:bearer\s+)?([^\s"',}\]]{16,4096})/gi

export async function agentKeys(): Promise<string[]> {
  const env = await getShellEnv()
  const settings = await Promise.all(filesOf(env).map(beginningOf))
  const lines = Object.entries(env).map(([name, value]) => `${name}=${value}`)
  return [...new Set([...settings, ...lines].flatMap(keysIn))].slice(0, MOST_KEYS)
}

function filesOf(env: Env): string[] {
  const home = env.HOME || homedir()
  const claude = env.CLAUDE_CONFIG_DIR || join(home, '.claude')
  const codex = env.CODEX_HOME || join(home, '.codex')
  const opencode = join(env.XDG_DATA_HOME || join(home, '.local', 'share'), 'opencode')
  return [
    join(claude, '.credentials.json'),
    join(claude, 'settings.json'),
    join(env.CLAUDE_CONFIG_DIR || home, '.claude.json'),
    join(codex, 'auth.json'),
    join(codex, 'config.toml'),
    ...['.env', 'settings.json', 'oauth_creds.json'].map(name => join(geminiFolder(env), name)),
    join(opencode, 'auth.json'),
    join(opencodeFolder(env), 'opencode.json'),
  ]
}

/** The first 2 MB of a file. Empty when it can't be read. */
async function beginningOf(path: string): Promise<string> {
  try {
    await using file = await open(path)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_BYTES), 0, MAX_BYTES, 0)
    return buffer.toString('utf8', 0, bytesRead)
  } catch {
    return ''
  }
}

/** The keys in a text. Values without a digit, paths and addresses are no keys. */
const keysIn = (text: string): string[] =>
  [...text.matchAll(ASSIGNED_KEY)]
    .map(([, value = '']) => value)
    .filter(value => /\d/.test(value) && !/^[.~]?\/|:\/\/|^[A-Z]:\\/i.test(value))
