// @ts-check
// Where each coding agent looks for commands, and how people call them there.

import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * @typedef {object} Agent
 * @property {string} name
 * @property {string} folder its own folder, in which everything below lies
 * @property {(command: string) => string[]} commandFiles
 * @property {string | null} references where programs look for the pack's templates
 * @property {string} call what people write before a command's name
 * @property {boolean} fillsArguments puts what they write behind it in the place of `$ARGUMENTS`
 */

const WINDOWS = process.platform === 'win32'

/**
 * Gemini CLI has no files of its own here: whoever starts it hands it Claude Code's.
 * @type {Record<'claude' | 'opencode' | 'codex', Agent>}
 */
export const AGENTS = {
  claude: {
    name: 'Claude Code',
    folder: join(homedir(), '.claude'),
    // Windows allows no colon in a file name. There a folder gives the command its first half, and a copy has
    // the name under which other programs look for it.
    commandFiles: command =>
      WINDOWS
        ? [`commands/vask/${command}.md`, `skills/vask/commands/vask-${command}.md`]
        : [`commands/vask:${command}.md`],
    references: 'skills/vask/references',
    call: '/vask:',
    fillsArguments: true,
  },
  opencode: {
    name: 'OpenCode',
    folder: process.env.OPENCODE_HOME || join(homedir(), '.config', 'opencode'),
    commandFiles: command => [`commands/vask-${command}.md`],
    references: 'vask/references',
    call: '/vask-',
    fillsArguments: true,
  },
  codex: {
    name: 'Codex',
    folder: process.env.CODEX_HOME || join(homedir(), '.codex'),
    commandFiles: command => [`skills/vask-${command}/SKILL.md`],
    references: null,
    call: '$vask-',
    fillsArguments: false,
  },
}
