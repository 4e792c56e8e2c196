// Gemini CLI gives its newer models no list of steps, unless its tracker is switched on. That is a setting, so the turn has it
// among those that stand below the user's own.

import { readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parse } from 'jsonc-parser'
import type { Env } from '../../core/platform'
import { geminiSystemSettings } from '../../integrations'
import { fieldsOf } from '../program/json'

const PATH = 'GEMINI_CLI_SYSTEM_DEFAULTS_PATH'

/** What the computer's administrator has set there goes on to count. */
export async function withStepTools(env: Env, folder: string): Promise<Env> {
  const file = env[PATH] || join(dirname(geminiSystemSettings(env)), 'system-defaults.json')
  const before = fieldsOf(parse(await readFile(file, 'utf8').catch(() => '{}')))
  const experimental = { ...fieldsOf(before.experimental), taskTracker: true }
  const own = join(folder, 'defaults.json')
  await writeFile(own, JSON.stringify({ ...before, experimental }), { mode: 0o600 })
  return { [PATH]: own }
}
