// A turn of Gemini CLI, with the events that the real one prints as lines of JSON. It keeps its sessions from one call
// to the next, sends each text in two pieces, doesn't let its model write build files, and knows only the MCP servers
// that the turn allows.

import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { optionOf, readAll } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

const MODEL = 'gemini-3-pro'

/** Its names for tools, by Claude Code's. */
const TOOL_NAMES = { Write: 'write_file', Read: 'read_file', Edit: 'replace', Bash: 'run_shell_command' }

/** Files that Gemini changes only when a person confirms it. */
const BUILD_FILE =
  /(?:^|[\\/])(?:(?:package(?:-lock)?|Dockerfile|Containerfile|[Mm]akefile|go|pyproject|Cargo)(?:\.[\w.]+)?|pom\.xml|yarn\.lock|pnpm-lock\.yaml)$/

/** Our application puts an agent's instructions before the prompt, since this one has no option for them. */
const INSTRUCTIONS = /^<plovin_instructions>\n([\s\S]*?)\n<\/plovin_instructions>\n\n([\s\S]*)$/

const NO_SUCH_SESSION = 42

/** Answers the exit code. */
export async function geminiTurn({ args, folder, state }) {
  const input = await readAll()
  const resumedId = optionOf(args, '--resume')
  const { sessions = [] } = state.get()
  if (resumedId && !sessions.includes(resumedId)) {
    console.error(`Error resuming session: Invalid session identifier "${resumedId}".`)
    return NO_SUCH_SESSION
  }
  const sessionId = resumedId ?? randomUUID()
  if (!resumedId) state.set({ sessions: [...sessions, sessionId] })

  printEvent({ type: 'init', session_id: sessionId, model: 'auto' })
  const [, system, prompt = input] = INSTRUCTIONS.exec(input) ?? []
  const turn = { name: 'gemini', folder, prompt, system, sessionId: resumedId }
  return runTurn(turn, geminiAgent(args, system))
}

/**
 * Whether a tool belongs to an MCP server that isn't there for this turn: the command line has to allow it, and an
 * extension has to name it.
 */
function isUnknownServersTool(tool, args) {
  const [, server] = /^mcp_([^_]+)_/.exec(tool) ?? []
  if (!server) return false
  const isAllowed = args.some((name, at) => name === server && args[at - 1] === '--allowed-mcp-server-names')
  if (!isAllowed) return true
  const home = process.env.GEMINI_CLI_HOME || homedir()
  const extension = join(home, '.gemini/extensions', optionOf(args, '--extensions'), 'gemini-extension.json')
  return !existsSync(extension) || !JSON.parse(readFileSync(extension, 'utf8')).mcpServers[server]
}

/** What `runTurn` needs of an agent. */
function geminiAgent(args, system) {
  const printPiece = content => printEvent({ type: 'message', role: 'assistant', content, delta: true })
  let toolCount = 0

  return {
    refusalToWrite: file =>
      BUILD_FILE.test(file) && 'Modifying build configuration files requires explicit user confirmation',
    // The instructions tell the model of this way.
    canWriteByShell: /refuse build files[\s\S]*run_shell_command/.test(system),

    reportText(text) {
      const half = Math.ceil(text.length / 2)
      printPiece(text.slice(0, half))
      printPiece(text.slice(half))
    },

    reportTool({ name, input: parameters, output, failed }) {
      const tool_id = `tool_${++toolCount}`
      printEvent({ type: 'tool_use', tool_name: TOOL_NAMES[name] ?? name, tool_id, parameters })
      if (isUnknownServersTool(name, args)) throw new Error(`Tool "${name}" not found.`)
      const result = failed
        ? { status: 'error', output, error: { type: 'shell_execute_error', message: output } }
        : { status: 'success', output }
      printEvent({ type: 'tool_result', tool_id, ...result })
    },

    /** The exit code has a single byte for the status. */
    reportEnd({ error, status = 400 }) {
      const tokens = { total_tokens: 136, input_tokens: 120, output_tokens: 16, cached: 40, input: 80 }
      const stats = { ...tokens, models: { [MODEL]: tokens } }
      if (error === null) {
        printEvent({ type: 'result', status: 'success', stats })
        return 0
      }
      const message = `[API Error: ${JSON.stringify({ error: { message: error, code: status } })}]`
      printEvent({ type: 'result', status: 'error', error: { type: 'Error', message }, stats })
      return status % 256
    },
  }
}
