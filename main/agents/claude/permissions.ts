// Claude Code asks before it writes files that steer other programs (.npmrc, .husky, .gitmodules), or whatever the user's own
// settings name, and in a turn nobody is there to answer. So a hook does, for files that the stage's agent may write.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { shellQuoted } from '../../core/process'
import type { TurnOptions } from '../turn'

const WRITING_TOOLS = 'Write|Edit|MultiEdit|NotebookEdit'

/** Runs by itself, once for each question. What is denied never comes here. */
const answer = (folder: string) => `
const { readFileSync, realpathSync } = require('node:fs')
const { basename, dirname, join, relative, resolve, isAbsolute } = require('node:path')
const real = path => {
  try { return realpathSync(path) } catch { return join(real(dirname(path)), basename(path)) }
}
const { tool_input: input } = JSON.parse(readFileSync(0, 'utf8'))
const folder = ${JSON.stringify(folder)}
const path = relative(real(folder), real(resolve(folder, input.file_path ?? input.notebook_path)))
if (path && !isAbsolute(path) && !path.split(/[\\\\/]/).some(part => part === '..' || /^\\.git$/i.test(part)))
  console.log(JSON.stringify({
    hookSpecificOutput: { hookEventName: 'PermissionRequest', decision: { behavior: 'allow' } },
  }))
`

/** Whoever may run any command may write any file of the checkout; others write documents. */
export async function permissionHooks(
  { cwd, allowedTools = [] }: Pick<TurnOptions, 'cwd' | 'allowedTools'>,
  folder: string,
): Promise<object> {
  const program = join(folder, 'answer.cjs')
  await writeFile(program, answer(allowedTools.includes('Bash') ? cwd : join(cwd, '.vask')), { mode: 0o600 })
  const command = [process.execPath, program].map(shellQuoted).join(' ')
  return {
    PermissionRequest: [{ matcher: WRITING_TOOLS, hooks: [{ type: 'command', command, timeout: 30 }] }],
  }
}
