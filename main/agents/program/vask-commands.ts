// The commands of the VASK pack, for the agents that have no slash commands of their own.

import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { readVaskManifest } from '../../integrations'

interface VaskPrompt {
  /** "plan:phase" */
  command: string
  args: string
}

/** Reads a prompt such as "/vask:plan:phase 2". Null when it is no VASK command. */
export function vaskPrompt(prompt: string): VaskPrompt | null {
  const [, command, args = ''] = /^\/vask:([\w:-]+)(?:\s+([\s\S]*))?$/.exec(prompt.trim()) ?? []
  return command ? { command, args } : null
}

/** The command as it is installed for Claude Code. Null when there is no such file, or only an empty one. */
export async function vaskCommandFile(command: string): Promise<{ file: string; text: string } | null> {
  // Windows allows no colon in a file's name.
  const names = [`vask:${command}.md`, `vask-${command.replaceAll(':', '-')}.md`]
  const installed = (await readVaskManifest())?.targets.claude ?? []
  const files = [
    ...installed.filter(file => names.includes(basename(file))),
    ...names.map(name => join(homedir(), '.claude', 'commands', name)),
  ]
  for (const file of files) {
    const text = await readFile(file, 'utf8').catch(() => '')
    if (text.trim()) return { file, text }
  }
  return null
}

/** What the command tells the agent: its file without the header, and with the arguments filled in. */
export const commandText = (file: string, args: string): string =>
  file
    .replace(/^\uFEFF?---\r?\n[\s\S]*?\r?\n---[^\S\n]*(?:\r?\n|$)/, '')
    .replaceAll('$ARGUMENTS', () => args)
    .trim()
