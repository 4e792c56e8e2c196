// A turn of Gemini CLI, whose texts come in pieces.

import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { optionOf, readAll } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

const MODEL = 'gemini-3-pro'

const OWN_NAME = { Write: 'write_file', Read: 'read_file', Edit: 'replace', Bash: 'run_shell_command' }

/** Files that Gemini changes only when a person confirms it. */
const BUILD_FILE =
  /(?:^|[\\/])(?:(?:package(?:-lock)?|Dockerfile|Containerfile|[Mm]akefile|go|pyproject|Cargo)(?:\.[\w.]+)?|pom\.xml|yarn\.lock|pnpm-lock\.yaml)$/

/** For a tool of an MCP server that this turn doesn't allow, or that no extension of it names. */
function lacks(tool, args) {
  const [, server] = /^mcp_([^_]+)_/.exec(tool) ?? []
  if (!server) return false
  if (!args.some((name, at) => name === server && args[at - 1] === '--allowed-mcp-server-names')) return true
  const home = process.env.GEMINI_CLI_HOME || homedir()
  const extension = join(home, '.gemini/extensions', optionOf(args, '--extensions'), 'gemini-extension.json')
  return !existsSync(extension) || !JSON.parse(readFileSync(extension, 'utf8')).mcpServers[server]
}

export async function geminiTurn({ args, folder, state }) {
  const input = await readAll()
  const resumed = optionOf(args, '--resume')
  const { sessions = [] } = state.get()
  if (resumed && !sessions.includes(resumed)) {
    console.error(`Error resuming session: Invalid session identifier "${resumed}".`)
    return 42
  }
  const session_id = resumed ?? randomUUID()
  if (!resumed) state.set({ sessions: [...sessions, session_id] })
  printEvent({ type: 'init', session_id, model: 'auto' })
  const [, system, prompt = input] =
    /^<plovin_instructions>\n([\s\S]*?)\n<\/plovin_instructions>\n\n([\s\S]*)$/.exec(input) ?? []
  const message = (role, content) => printEvent({ type: 'message', role, content, delta: true })
  let count = 0
  return runTurn(
    { name: 'gemini', folder, prompt, system, sessionId: resumed },
    {
      refusesToWrite: file =>
        BUILD_FILE.test(file) && 'Modifying build configuration files requires explicit user confirmation',
      writesByShell: /refuse build files[\s\S]*run_shell_command/.test(system),
      text(text) {
        const half = Math.ceil(text.length / 2)
        message('assistant', text.slice(0, half))
        message('assistant', text.slice(half))
      },
      tool({ name, input: parameters, output, failed }) {
        const tool_id = `tool_${++count}`
        printEvent({ type: 'tool_use', tool_name: OWN_NAME[name] ?? name, tool_id, parameters })
        if (lacks(name, args)) throw new Error(`Tool "${name}" not found.`)
        const result = failed
          ? { status: 'error', output, error: { type: 'shell_execute_error', message: output } }
          : { status: 'success', output }
        printEvent({ type: 'tool_result', tool_id, ...result })
      },
      end({ error, status = 400 }) {
        const tokens = { total_tokens: 136, input_tokens: 120, output_tokens: 16, cached: 40, input: 80 }
        const stats = { ...tokens, models: { [MODEL]: tokens } }
        if (error === null) {
          printEvent({ type: 'result', status: 'success', stats })
          return 0
        }
        const wrapped = `[API Error: ${JSON.stringify({ error: { message: error, code: status } })}]`
        printEvent({ type: 'result', status: 'error', error: { type: 'Error', message: wrapped }, stats })
        return status % 256
      },
    },
  )
}
