// Claude Code asks before it writes files that steer other programs (.npmrc, .husky, .gitmodules), and before whatever the
// user's own settings name, and in a turn nobody is there to answer. So a hook does, within the limits of the stage.

import { readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { fieldsOf, listOf, objectIn } from '../../../common/json'
import type { Env } from '../../core/platform'
import { shellQuoted } from '../../core/process'
import { commandPrefixes, parseRules } from '../program/rules'
import type { TurnOptions } from '../turn'

/** What the stage allows its agent. */
interface Limits {
  checkout: string
  /** The agent may write files in this folder alone. */
  writeFolder: string
  /** Tools and MCP servers that the agent may use without further conditions. */
  tools: string[]
  /** How the commands begin that the agent may run. An empty text stands for any command. */
  commands: string[]
}

/**
 * The program that answers Claude Code's questions. It runs by itself, once for each question, so it can't use any other code of
 * ours. What is denied never gets here. RISKY is for users who want to be asked about every command: their questions include
 * those that Claude Code asks everybody, about commands that delete whole folders or go on in the background. These stay refused.
 */
const hookProgram = (limits: Limits) => `
const { readFileSync, realpathSync } = require('node:fs')
const { basename, dirname, join, relative, resolve, isAbsolute } = require('node:path')
const { checkout, writeFolder, tools, commands } = ${JSON.stringify(limits)}
const real = path => {
  try { return realpathSync(path) } catch { return join(real(dirname(path)), basename(path)) }
}
const within = (folder, path) => {
  const way = relative(real(folder), real(resolve(checkout, path)))
  return !isAbsolute(way) && !way.split(/[\\\\/]/).some(part => part === '..' || /^\\.git$/i.test(part)) && { way }
}
const RISKY = /(?<![&>|<])&(?![&>])|\\brm(?:dir)?\\b[^;&|\\n]*\\s["']?(?:[~$*/]|\\.\\.|\\.\\/?(?:["'\\s]|$))/
const mayRun = command => commands.some(start =>
  start === '' ? !RISKY.test(command) : !/[;&|<>$\`()\\n\\\\]/.test(command) && \`\${command} \`.startsWith(\`\${start} \`))
const { tool_name: tool, tool_input: input } = JSON.parse(readFileSync(0, 'utf8'))
const path = input.file_path ?? input.notebook_path ?? input.path ?? checkout
const isAllowed =
  /^(?:Write|Edit|MultiEdit|NotebookEdit)$/.test(tool) ? within(writeFolder, path).way
  : /^(?:Read|Glob|Grep)$/.test(tool) ? within(checkout, path)
  : tool === 'Bash' ? mayRun(input.command)
  : tools.some(name => tool === name || tool.startsWith(\`\${name}__\`))
if (isAllowed) console.log(JSON.stringify({
  hookSpecificOutput: { hookEventName: 'PermissionRequest', decision: { behavior: 'allow' } },
}))
`

const ANY_COMMAND = ''

/** Whether the rule is for every command, as "Bash" and "Bash(*)" are. */
const isAnyCommand = (rule: string) => /^Bash(?:\((?::?\*)?\))?$/.test(rule)

/** The rules in the user's own settings that have Claude Code ask before it runs a command, as "Bash(git push:*)". */
async function commandRulesToAskAbout(env: Env): Promise<string[]> {
  const folder = env.CLAUDE_CONFIG_DIR || join(env.HOME || homedir(), '.claude')
  const settings = objectIn((await readFile(join(folder, 'settings.json'), 'utf8').catch(() => '')).trim())
  const asked = listOf(fieldsOf(settings?.permissions).ask).map(String)
  return asked.filter(rule => /^Bash\b/.test(rule))
}

/** An agent that may run any command may write any file of the checkout. Others may only write documents, below .vask. */
export async function permissionSettings(
  { cwd, env, allowedTools = [] }: Pick<TurnOptions, 'cwd' | 'env' | 'allowedTools'>,
  folder: string,
): Promise<{ hooks: object; deny: string[] }> {
  const askRules = await commandRulesToAskAbout(env)
  const mayRunAnything = allowedTools.includes('Bash')
  const commands = mayRunAnything ? [ANY_COMMAND] : commandPrefixes(parseRules(allowedTools))
  const limits: Limits = {
    checkout: cwd,
    writeFolder: mayRunAnything ? cwd : join(cwd, '.vask'),
    tools: allowedTools.filter(name => name !== 'Bash'),
    // Without such a rule, Claude Code only asks about commands that the stage doesn't allow, or that it asks everybody about. They
    // stay refused.
    commands: askRules.some(isAnyCommand) ? commands : [],
  }
  const program = join(folder, 'answer.cjs')
  await writeFile(program, hookProgram(limits), { mode: 0o600 })
  const command = [process.execPath, program].map(shellQuoted).join(' ')
  return {
    hooks: { PermissionRequest: [{ matcher: '*', hooks: [{ type: 'command', command, timeout: 30 }] }] },
    // Nobody is there to be asked, so commands that the user has singled out aren't run at all.
    deny: askRules.filter(rule => !isAnyCommand(rule)),
  }
}
