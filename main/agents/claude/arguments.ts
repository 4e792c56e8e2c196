// The command line of a Claude Code turn. What may be secret or long stands in files: other users can read the arguments
// of a program, systems limit their length, and on Windows everything behind a line break would be lost.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import type { TurnOptions } from '../turn'
import { DEFAULT_TOOLS } from '../turn'
import { permissionSettings } from './permissions'

const OUTPUT_ARGS = ['--output-format', 'stream-json', '--verbose', '--permission-mode', 'acceptEdits']
const LIVE_INPUT_ARGS = ['--input-format', 'stream-json', '--replay-user-messages']

/**
 * Set to "off", it lets a conversation that goes on follow new instructions rather than those that it began with. Older versions
 * of Claude Code don't know the option, and always follow the new ones.
 */
const SNAPSHOT_OPTION = '--system-prompt-snapshot'

export const rejectsSnapshotOption = (output: string): boolean =>
  output.includes(`unknown option '${SNAPSHOT_OPTION}'`)

/** The repository's own settings don't count: they could run programs and send the user's account to any server. */
const ONLY_USER_SETTINGS = ['--setting-sources', 'user']

/** The repository's CLAUDE.md does count. Without its settings, it is read only where `--add-dir` names the folder once more. */
export const READ_INSTRUCTIONS = { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1' }

/** Settings for this turn, which stand above the user's own: what the agent mustn't touch, and who answers its questions. */
async function settingsOf(options: ClaudeOptions, folder: string): Promise<object> {
  const { linksOut = [], settings } = options
  const inCheckout = (path: string) => `./${path.replace(/[\\*?[\]!#]/g, '\\$&')}`
  const outsidePaths = linksOut.map(inCheckout).flatMap(path => [path, `${path}/**`])
  const { hooks, deny: deniedCommands } = await permissionSettings(options, folder)
  const deny = [
    ...deniedCommands,
    ...['.git', '.git/**', '**/.git', '**/.git/**', ...outsidePaths].map(path => `Edit(${path})`),
    ...outsidePaths.map(path => `Read(${path})`),
  ]
  return { ...settings, permissions: { deny }, hooks }
}

export async function claudeArgs(
  options: ClaudeOptions,
  folder: string,
  lacksSnapshotOption: boolean,
): Promise<string[]> {
  const { model, tools = DEFAULT_TOOLS, mcpConfig, appendSystemPrompt: prompt, sessionId, onSay } = options
  const writeSecret = async (name: string, text: string) => {
    const file = join(folder, name)
    await writeFile(file, text, { mode: 0o600 })
    return file
  }
  const ruleArgs = (flag: string, list: readonly string[] = []) => (list.length ? [flag, list.join(',')] : [])
  return [
    '-p',
    ...OUTPUT_ARGS,
    ...ONLY_USER_SETTINGS,
    '--add-dir',
    options.cwd,
    '--settings',
    await writeSecret('settings.json', JSON.stringify(await settingsOf(options, folder))),
    ...(model ? ['--model', model] : []),
    '--tools',
    tools,
    ...(mcpConfig ? ['--mcp-config', await writeSecret('mcp.json', mcpConfig)] : []),
    '--strict-mcp-config',
    ...ruleArgs('--allowedTools', options.allowedTools),
    ...ruleArgs('--disallowedTools', options.disallowedTools),
    ...(prompt ? ['--append-system-prompt-file', await writeSecret('system-prompt.md', prompt)] : []),
    ...(prompt && sessionId && !lacksSnapshotOption ? [SNAPSHOT_OPTION, 'off'] : []),
    ...(sessionId ? ['--resume', sessionId] : []),
    ...(onSay ? LIVE_INPUT_ARGS : []),
  ]
}

export interface ClaudeOptions extends TurnOptions {
  /** Set for a turn on the platform's models: variables that lead there in place of the user's own account. */
  settings?: { env: Env }
}
