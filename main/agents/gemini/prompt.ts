// What Gemini CLI is told in a turn. It takes no system prompt, so the instructions go in front of the prompt.

import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { commandText, vaskCommandFile, vaskPrompt } from '../program/vask-commands'
import type { TurnOptions } from '../turn'
import { geminiServer, hasWholeShell } from './policy'
import { STEPS_TOOL } from './steps-server'

const TOOL_NOTE = `You run as Gemini CLI inside Plovin, headless: no tool can ask the user, and nobody approves anything. Where the instructions below say how to ask, that reaches them. Where these instructions name Claude Code tools, use yours: Read → read_file, Write → write_file, Edit → replace, Glob → glob, Grep → grep_search, Bash → run_shell_command, WebFetch → web_fetch, WebSearch → google_web_search, TodoWrite / TaskCreate / TaskUpdate → ${STEPS_TOOL} (send the whole list each time, with statuses), and MCP tools named mcp__<server>__<tool> → mcp_plovin-<server>_<tool>. A tool or command that is denied stays denied: work without it.`

/** Gemini CLI wants a person to confirm each of them, and there is none. */
const BUILD_FILES_NOTE =
  'write_file and replace refuse build files: package.json, lock files, Dockerfile, Makefile, go.mod, pyproject.toml and the like. Write and change those with run_shell_command, for example with a here-document.'

export function geminiPrompt(
  options: Pick<TurnOptions, 'prompt' | 'tools' | 'allowedTools' | 'appendSystemPrompt'>,
  servers: readonly string[],
  bundle: string | null,
): string {
  const { prompt, tools, appendSystemPrompt } = options
  const system = appendSystemPrompt?.trim()
  if (tools === '' && !system && !servers.length) return prompt
  const renamed = servers.filter(server => geminiServer(server) !== `plovin-${server}`)
  const names = renamed.map(server => `${server} → mcp_${geminiServer(server)}_<tool>`)
  const instructions = [
    TOOL_NOTE,
    hasWholeShell(options) && BUILD_FILES_NOTE,
    names.length && `MCP servers here: ${names.join(', ')}.`,
    bundle && `VASK’s own files (references/, agents/, templates) are in ${bundle}: read them from there.`,
    system,
  ]
  return `<plovin_instructions>\n${instructions.filter(Boolean).join('\n\n')}\n</plovin_instructions>\n\n${prompt}`
}

/** A VASK command with its instructions in place of its name; null when the prompt is none. */
export async function expandVaskCommand(
  prompt: string,
): Promise<{ prompt: string } | { missing: Failure } | null> {
  const asked = vaskPrompt(prompt)
  if (!asked) return null
  const { command, args } = asked
  const found = await vaskCommandFile(command)
  if (!found) {
    const message = `This stage runs on Gemini CLI, which runs VASK from its Claude Code copy — /vask:${command} isn’t installed. Set up VASK in Integrations.`
    return { missing: newFailure('missing', message, inIntegrations('vask')) }
  }
  const call = `/vask:${command}${args && ` ${args}`}`
  const text = commandText(found.text, args)
  return {
    prompt: `The person ran the VASK command \`${call}\`. Follow its instructions:\n\n<vask_command>\n${text}\n</vask_command>`,
  }
}
