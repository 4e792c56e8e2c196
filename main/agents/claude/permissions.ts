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

interface Limits {
  checkout: string
  /** Where it may write. */
  writes: string
  /** Tools that it may use for whatever it likes, and MCP servers. */
  tools: string[]
  /** How the commands begin that it may run. */
  commands: string[]
}

/**
 * Runs by itself, once for each question. What is denied never comes here. Where the user wants to be asked about every
 * command, Claude Code doesn't say which of them it would have asked about anyway: those that delete folders as a whole, and
 * those that go on unseen.
 */
const answer = (limits: Limits) => `
const { readFileSync, realpathSync } = require('node:fs')
const { basename, dirname, join, relative, resolve, isAbsolute } = require('node:path')
const { checkout, writes, tools, commands } = ${JSON.stringify(limits)}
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
  /^(?:Write|Edit|MultiEdit|NotebookEdit)$/.test(tool) ? within(writes, path).way
  : /^(?:Read|Glob|Grep)$/.test(tool) ? within(checkout, path)
  : tool === 'Bash' ? mayRun(input.command)
  : tools.some(name => tool === name || tool.startsWith(\`\${name}__\`))
if (isAllowed) console.log(JSON.stringify({
  hookSpecificOutput: { hookEventName: 'PermissionRequest', decision: { behavior: 'allow' } },
}))
`

const ANY_COMMAND = ''

/** "Bash", "Bash(*)": not a certain command. */
const isWhole = (rule: string) => /^Bash(?:\((?::?\*)?\))?$/.test(rule)

/** The commands that the user's own settings have them asked about. */
async function askedCommands(env: Env): Promise<string[]> {
  const folder = env.CLAUDE_CONFIG_DIR || join(env.HOME || homedir(), '.claude')
  const settings = objectIn((await readFile(join(folder, 'settings.json'), 'utf8').catch(() => '')).trim())
  const asked = listOf(fieldsOf(settings?.permissions).ask).map(String)
  return asked.filter(rule => /^Bash\b/.test(rule))
}

/** An agent that may run any command may write any file of the checkout; others write documents. */
export async function permissionSettings(
  { cwd, env, allowedTools = [] }: Pick<TurnOptions, 'cwd' | 'env' | 'allowedTools'>,
  folder: string,
): Promise<{ hooks: object; deny: string[] }> {
  const asked = await askedCommands(env)
  const builds = allowedTools.includes('Bash')
  const commands = builds ? [ANY_COMMAND] : commandPrefixes(parseRules(allowedTools))
  const limits: Limits = {
    checkout: cwd,
    writes: builds ? cwd : join(cwd, '.vask'),
    tools: allowedTools.filter(name => name !== 'Bash'),
    commands: asked.some(isWhole) ? commands : [],
  }
  const program = join(folder, 'answer.cjs')
  await writeFile(program, answer(limits), { mode: 0o600 })
  const command = [process.execPath, program].map(shellQuoted).join(' ')
  return {
    hooks: { PermissionRequest: [{ matcher: '*', hooks: [{ type: 'command', command, timeout: 30 }] }] },
    // A certain command is one that they don't want to be run without them.
    deny: asked.filter(rule => !isWhole(rule)),
  }
}
