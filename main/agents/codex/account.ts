// Whether the Codex CLI is there, signed in, and which model its user has chosen.

import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { run, which } from '../../core/process'

const STATUS_MS = 15_000

export const codexAvailable = (env: Env): Promise<string | null> => which('codex', env)

export async function codexSignedIn(bin: string, env: Env): Promise<boolean> {
  const { stdout, stderr } = await run(bin, ['login', 'status'], { env, timeoutMs: STATUS_MS })
  return /logged in using/i.test(`${stderr}\n${stdout}`)
}

/** The default of the user's configuration; what follows a table's header belongs to that table. */
export async function configuredModel(env: Env): Promise<string | null> {
  const file = join(env.CODEX_HOME || join(homedir(), '.codex'), 'config.toml')
  const text = await readFile(file, 'utf8').catch(() => '')
  const [top = ''] = text.split(/^\s*\[/m)
  return /^\s*model\s*=\s*"([^"]*)"/m.exec(top)?.[1] || null
}
