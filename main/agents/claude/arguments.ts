// The command line of a Claude Code turn. What may be secret or long stands in files: other users can read the arguments
// of a program, systems limit their length, and on Windows everything behind a line break would be lost.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import type { TurnOptions } from '../turn'
import { DEFAULT_TOOLS } from '../turn'
import { permissionSettings } from './permissions'

const SPOKEN = ['--output-format', 'stream-json', '--verbose', '--permission-mode', 'acceptEdits']
const LIVE = ['--input-format', 'stream-json', '--replay-user-messages']

/** Without this, a conversation that goes on keeps the instructions that it began with. Older programs always listen. */
const NEW_INSTRUCTIONS = '--system-prompt-snapshot'

export const knowsNoSnapshot = (said: string): boolean =>
  said.includes(`unknown option '${NEW_INSTRUCTIONS}'`)

/**
 * The repository's own settings could run programs and send the user's account to any server, so that they don't count.
 * The instructions in it still do: CLAUDE.md is read because the folder is named once more.
 */
const OWN_SETTINGS = ['--setting-sources', 'user']
export const READ_INSTRUCTIONS = { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1' }

/** These settings stand above the user's own. */
async function settingsOf(options: ClaudeOptions, folder: string): Promise<object> {
  const { linksOut = [], settings } = options
  const within = (path: string) => `./${path.replace(/[\\*?[\]!#]/g, '\\$&')}`
  const closed = linksOut.map(within).flatMap(path => [path, `${path}/**`])
  const { hooks, deny: asked } = await permissionSettings(options, folder)
  const deny = [
    ...asked,
    ...['.git', '.git/**', '**/.git', '**/.git/**', ...closed].map(path => `Edit(${path})`),
    ...closed.map(path => `Read(${path})`),
  ]
  return { ...settings, permissions: { deny }, hooks }
}

export async function claudeArgs(options: ClaudeOptions, folder: string, isOld: boolean): Promise<string[]> {
  const { model, tools = DEFAULT_TOOLS, mcpConfig, appendSystemPrompt: prompt, sessionId, onSay } = options
  const write = async (name: string, text: string) => {
    const file = join(folder, name)
    await writeFile(file, text, { mode: 0o600 })
    return file
  }
  const rules = (flag: string, list: readonly string[] = []) => (list.length ? [flag, list.join(',')] : [])
  return [
    '-p',
    ...SPOKEN,
    ...OWN_SETTINGS,
    '--add-dir',
    options.cwd,
    '--settings',
    await write('settings.json', JSON.stringify(await settingsOf(options, folder))),
    ...(model ? ['--model', model] : []),
    '--tools',
    tools,
    ...(mcpConfig ? ['--mcp-config', await write('mcp.json', mcpConfig)] : []),
    '--strict-mcp-config',
    ...rules('--allowedTools', options.allowedTools),
    ...rules('--disallowedTools', options.disallowedTools),
    ...(prompt ? ['--append-system-prompt-file', await write('system-prompt.md', prompt)] : []),
    ...(prompt && sessionId && !isOld ? [NEW_INSTRUCTIONS, 'off'] : []),
    ...(sessionId ? ['--resume', sessionId] : []),
    ...(onSay ? LIVE : []),
  ]
}

export interface ClaudeOptions extends TurnOptions {
  /** The platform's, in place of the user's own account. They stand above the user's settings. */
  settings?: { env: Env }
}
