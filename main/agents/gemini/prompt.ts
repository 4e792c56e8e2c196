// What Gemini CLI is told in a turn. It takes no system prompt, so the instructions go in front of the prompt.

import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { commandText, vaskCommandFile, vaskPrompt } from '../program/vask-commands'
import type { TurnOptions } from '../turn'
import { geminiServer, mayRunAnyCommand } from './policy'
import { STEPS_TOOL } from './steps-server'

const TOOL_NOTE = `You run as Gemini CLI inside Plovin, headless: no tool can ask the user, and nobody approves anything. Where the instructions below say how to ask, that reaches them. Where these instructions name Claude Code tools, use yours: Read → read_file, Write → write_file, Edit → replace, Glob → glob, Grep → grep_search, Bash → run_shell_command, WebFetch → web_fetch, WebSearch → google_web_search, TodoWrite / TaskCreate / TaskUpdate → ${STEPS_TOOL} (send the whole list each time, with statuses), and MCP tools named mcp__<server>__<tool> → mcp_plovin-<server>_<tool>. A tool or command that is denied stays denied: work without it.`

/** Gemini CLI wants a person to confirm each change of a build file, and in a turn nobody is there. */
const BUILD_FILES_NOTE =
  'write_file and replace refuse build files: package.json, lock files, Dockerfile, Makefile, go.mod, pyproject.toml and the like. Write and change those with run_shell_command, for example with a here-document.'

/** `vaskBundle` is the folder with VASK's own files, for a prompt that is one of its commands. Null for any other prompt. */
export function geminiPrompt(
  options: Pick<TurnOptions, 'prompt' | 'tools' | 'allowedTools' | 'appendSystemPrompt'>,
  servers: readonly string[],
  vaskBundle: string | null,
): string {
  const { prompt, tools, appendSystemPrompt } = options
  const system = appendSystemPrompt?.trim()
  // An empty text of tools is none at all, so there is nothing to explain.
  if (tools === '' && !system && !servers.length) return prompt

  // TOOL_NOTE says how the tools of servers are called. Only servers whose names Gemini CLI can't take are called otherwise.
  const renamedServers = servers.filter(server => geminiServer(server) !== `plovin-${server}`)
  const names = renamedServers.map(server => `${server} → mcp_${geminiServer(server)}_<tool>`)
  const instructions = [
    TOOL_NOTE,
    mayRunAnyCommand(options) && BUILD_FILES_NOTE,
    names.length && `MCP servers here: ${names.join(', ')}.`,
    vaskBundle &&
      `VASK’s own files (references/, agents/, templates) are in ${vaskBundle}: read them from there.`,
    system,
  ]
  return `<plovin_instructions>\n${instructions.filter(Boolean).join('\n\n')}\n</plovin_instructions>\n\n${prompt}`
}

/** For a prompt such as "/vask:spec": puts the command's instructions in its place. Null when the prompt is no VASK command. */
export async function expandVaskCommand(
  prompt: string,
): Promise<{ prompt: string } | { missing: Failure } | null> {
  const vaskCall = vaskPrompt(prompt)
  if (!vaskCall) return null
  const { command, args } = vaskCall
  const commandFile = await vaskCommandFile(command)
  if (!commandFile) {
    const message = `This stage runs on Gemini CLI, which runs VASK from its Claude Code copy — /vask:${command} isn’t installed. Set up VASK in Integrations.`
    return { missing: newFailure('missing', message, inIntegrations('vask')) }
  }
  const call = `/vask:${command}${args && ` ${args}`}`
  const text = commandText(commandFile.text, args)
  return {
    prompt: `The person ran the VASK command \`${call}\`. Follow its instructions:\n\n<vask_command>\n${text}\n</vask_command>`,
  }
}
