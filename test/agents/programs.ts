// The real agents, and how a model has them do something. `npm run test:agents` installs them, and says in PLOVIN_REAL_AGENTS where.

import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import type { Reply } from '../doubles/model'

export const AGENTS = ['claude', 'codex', 'gemini', 'opencode'] as const
export type Agent = (typeof AGENTS)[number]

/** What the application calls them, but for Codex, whose turns have a function of their own. */
export const ENGINE = { claude: 'claude_code', gemini: 'gemini', opencode: 'opencode' } as const

interface Calls {
  write(path: string, content: string): Reply['call']
  command(line: string): Reply['call']
}

/** What the model says to have an agent write a file or run a command: each has tools of its own. */
export const CALLS: Record<Agent, Calls> = {
  claude: {
    write: (file_path, content) => ({ tool: 'Write', input: { file_path, content } }),
    command: command => ({ tool: 'Bash', input: { command, description: 'A step' } }),
  },
  codex: {
    write: (path, content) => ({
      tool: 'exec_command',
      input: {
        cmd: `apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: ${path}\n+${content}\n*** End Patch\nEOF`,
      },
    }),
    command: cmd => ({ tool: 'exec_command', input: { cmd } }),
  },
  gemini: {
    write: (file_path, content) => ({ tool: 'write_file', input: { file_path, content } }),
    command: command => ({ tool: 'run_shell_command', input: { command, description: 'A step' } }),
  },
  opencode: {
    write: (filePath, content) => ({ tool: 'write', input: { filePath, content } }),
    command: command => ({ tool: 'bash', input: { command, description: 'A step' } }),
  },
}

export const READ: Record<keyof typeof ENGINE, (path: string) => NonNullable<Reply['call']>> = {
  claude: file_path => ({ tool: 'Read', input: { file_path } }),
  gemini: file_path => ({ tool: 'read_file', input: { file_path } }),
  opencode: filePath => ({ tool: 'read', input: { filePath } }),
}

interface Machine {
  env: Record<string, string>
  home: string
  /** Where the model answers. */
  platform: string
}

/** The environment in which the real programs are found, and are signed in to the model on this machine. */
export function realEnv({ env, home, platform }: Machine): Record<string, string> {
  const settings = join(home, '.gemini/settings.json')
  mkdirSync(dirname(settings), { recursive: true })
  writeFileSync(settings, JSON.stringify({ security: { auth: { selectedType: 'gemini-api-key' } } }))
  return {
    ...env,
    PATH: [process.env.PLOVIN_REAL_AGENTS, dirname(process.execPath), '/usr/bin', '/bin'].join(delimiter),
    TERM: 'dumb',
    ANTHROPIC_BASE_URL: platform,
    ANTHROPIC_AUTH_TOKEN: 'key-of-claude',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    GOOGLE_GEMINI_BASE_URL: platform,
    GEMINI_API_KEY: 'key-of-gemini',
  }
}
