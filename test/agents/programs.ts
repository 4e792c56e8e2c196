// The real agents, and how a model has them do something.

import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import type { Reply } from '../doubles/model'

export const AGENTS = ['claude', 'codex', 'gemini', 'opencode'] as const
export type Agent = (typeof AGENTS)[number]

/** How the model asks each agent to do something. */
export const CALLS: Record<
  Agent,
  Record<'write' | 'run', (what: string, content?: string) => Reply['call']>
> = {
  claude: {
    write: (file_path, content) => ({ tool: 'Write', input: { file_path, content } }),
    run: command => ({ tool: 'Bash', input: { command, description: 'A step' } }),
  },
  codex: {
    write: (path, content) => ({
      tool: 'exec_command',
      input: {
        cmd: `apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: ${path}\n+${content}\n*** End Patch\nEOF`,
      },
    }),
    run: cmd => ({ tool: 'exec_command', input: { cmd } }),
  },
  gemini: {
    write: (file_path, content) => ({ tool: 'write_file', input: { file_path, content } }),
    run: command => ({ tool: 'run_shell_command', input: { command, description: 'A step' } }),
  },
  opencode: {
    write: (filePath, content) => ({ tool: 'write', input: { filePath, content } }),
    run: command => ({ tool: 'bash', input: { command, description: 'A step' } }),
  },
}

interface Machine {
  env: Record<string, string>
  home: string
  /** Where the model answers. */
  platform: string
}

/** The programs themselves, signed in to the model on this machine. */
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
