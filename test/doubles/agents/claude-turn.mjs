// A turn of Claude Code, with the events that the real one prints as lines of JSON. It keeps its sessions from one call
// to the next, asks for permissions as the real one does, and can hear further messages while it works. Its text comes
// whole, never in pieces, and each message and each turn costs the same.

import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative, sep } from 'node:path'
import { optionOf, readAll, readLines } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

const MODEL = 'claude-sonnet-5'

/** How often it asks a model that answers with an error. */
const TRIES = 10

const TURN_COST_USD = 0.0123

const MESSAGE_USAGE = {
  input_tokens: 1200,
  cache_creation_input_tokens: 30,
  cache_read_input_tokens: 4,
  output_tokens: 6,
}

/** `commands`: those that it lists at its start. Answers the exit code. */
export async function claudeTurn({ args, folder, state, version, commands }) {
  const option = name => optionOf(args, name)
  const resumedId = option('--resume')
  const { sessions = [] } = state.get()
  if (resumedId && !sessions.includes(resumedId)) {
    printUnknownSession(resumedId)
    return 1
  }
  const sessionId = resumedId ?? randomUUID()
  if (!resumedId) state.set({ sessions: [...sessions, sessionId] })

  const instructionsFile = option('--append-system-prompt-file')
  const system = instructionsFile ? readFileSync(instructionsFile, 'utf8') : option('--append-system-prompt')
  const settingsFile = option('--settings')
  const settings = settingsFile && JSON.parse(readFileSync(settingsFile, 'utf8'))
  const mcpConfig = option('--mcp-config')
  const turn = { name: 'claude', folder, system, sessionId: resumedId, settings, mcpConfig }

  const printStart = () =>
    printEvent({
      type: 'system',
      subtype: 'init',
      session_id: sessionId,
      model: option('--model') ?? MODEL,
      claude_code_version: version,
      slash_commands: commands,
    })

  const run = (prompt, more = {}) =>
    runTurn({ ...turn, prompt }, { ...claudeAgent(sessionId, state, settings), ...more })

  if (option('--input-format') !== 'stream-json') {
    const prompt = args.includes('--no-session-persistence') ? args.at(-1) : await readAll()
    printStart()
    return run(prompt)
  }

  // Messages come as lines of JSON, until the input ends. Each begins a turn, unless one is waiting for it.
  const lines = readLines()
  const nextMessage = async () => {
    const { value: line } = await lines.next()
    return line && JSON.parse(line).message
  }
  const printHeard = message => printEvent({ type: 'user', isReplay: true, message, session_id: sessionId })
  const awaitMessage = async () => printHeard(await nextMessage())
  let exitCode = 0
  for (let message = await nextMessage(); message; message = await nextMessage()) {
    printStart()
    printHeard(message)
    exitCode = await run(message.content, { awaitMessage })
  }
  return exitCode
}

function printUnknownSession(resumedId) {
  const errors = [`No conversation found with session ID: ${resumedId}`]
  printEvent({
    type: 'result',
    subtype: 'error_during_execution',
    is_error: true,
    errors,
    session_id: randomUUID(),
  })
}

// ── What it doesn't let its model do ─────────────────────────────────────────────────────────────────────────────────

/** Files that steer other programs: it asks before it writes them, wherever they are. */
const STEERING_FILES =
  /[\\/](?:\.npmrc|\.gitmodules|\.gitattributes|\.mcp\.json|\.husky[\\/].*|\.vscode[\\/].*)$/

const userSettings = () => {
  const file = join(homedir(), '.claude', 'settings.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}

/** In rules, "Bash" names every command, and "Bash(git push:*)" those that begin so. */
const isNamed = (rules, tool, command = '') =>
  (rules ?? []).some(rule => {
    const start = /^Bash\((.*?)(?::?\*)?\)$/.exec(rule)?.[1]
    return start === undefined ? rule === tool : tool === 'Bash' && `${command} `.startsWith(`${start} `)
  })

const isOutsideWorkingFolder = file => relative(process.cwd(), file).split(sep)[0] === '..'

/**
 * Why the model may not use a tool; null when it may. What the turn's settings deny is never allowed. It asks before it
 * writes outside the working folder, or a file that steers other programs, and before whatever the user's own settings
 * name. Nobody is there to answer, except for a hook of the turn's settings.
 */
function refusalOf(tool, tool_input, settings) {
  const { file_path = '', command = '' } = tool_input
  if (isNamed(settings?.permissions?.deny, tool, command)) return `Permission to use ${tool} has been denied.`

  const { ask, allow } = userSettings().permissions ?? {}
  const isAllowed = !isOutsideWorkingFolder(file_path) || isNamed(allow, tool, command)
  if (isAllowed && !isNamed(ask, tool, command) && !STEERING_FILES.test(file_path)) return null

  const input = JSON.stringify({ tool_name: tool, tool_input })
  const [hook] = settings?.hooks?.PermissionRequest?.flatMap(({ hooks }) => hooks) ?? []
  const answer = hook && execFileSync('/bin/sh', ['-c', hook.command], { input, encoding: 'utf8' })
  if (answer && JSON.parse(answer).hookSpecificOutput.decision.behavior === 'allow') return null
  return `Claude requested permissions to use ${tool}, but you haven't granted it yet.`
}

// ── What it prints ───────────────────────────────────────────────────────────────────────────────────────────────────

/** What `runTurn` needs of an agent. */
function claudeAgent(session_id, state, settings) {
  let messageCount = 0
  /** The id of a tool that has begun to work. */
  let begunTool = null
  let lastText = ''

  const printMessage = (content, model = MODEL) => {
    const message = {
      id: `msg_${session_id.slice(0, 4)}_${++messageCount}`,
      model,
      content: [content],
      usage: MESSAGE_USAGE,
    }
    printEvent({ type: 'assistant', parent_tool_use_id: null, message, session_id })
  }

  const printRetries = status => {
    const event = { type: 'system', subtype: 'api_retry', max_retries: TRIES, session_id }
    for (let attempt = 1; attempt <= TRIES; attempt++) {
      printEvent({ ...event, attempt, retry_delay_ms: 600 * attempt, error_status: status })
    }
  }

  return {
    refusalToWrite: file_path => refusalOf('Write', { file_path }, settings),
    refusalToRun: command => refusalOf('Bash', { command }, settings),

    reportText(text) {
      lastText = text
      printMessage({ type: 'text', text })
    },

    beginTool({ name, input }) {
      begunTool = `toolu_${session_id.slice(0, 4)}_${messageCount + 1}`
      printMessage({ type: 'tool_use', id: begunTool, name, input })
    },

    reportTool({ name, input, output, failed = false }) {
      if (!begunTool) this.beginTool({ name, input })
      const id = begunTool
      begunTool = null
      const result = { type: 'tool_result', tool_use_id: id, content: output, is_error: failed }
      const tool_use_result = name === 'Bash' ? { stdout: output, stderr: '' } : output
      printEvent({ type: 'user', message: { role: 'user', content: [result] }, session_id, tool_use_result })
    },

    /** `commands`: those that still run. When none does any more, the model goes on by itself. */
    reportBackground(commands) {
      const tasks = commands.map(description => ({ task_id: 'b1', task_type: 'local_bash', description }))
      printEvent({ type: 'system', subtype: 'background_tasks_changed', tasks, session_id })
      if (!tasks.length) printEvent({ type: 'system', subtype: 'init', session_id, model: MODEL })
    },

    /** With such a status the model's server is at fault. The real program says that it tries again, for minutes. */
    reportEnd({ error, status }) {
      if (error !== null && (status === 401 || status === 429 || status >= 500)) printRetries(status)
      if (error !== null) printMessage({ type: 'text', text: error }, '<synthetic>')
      const result = {
        type: 'result',
        subtype: 'success',
        is_error: error !== null,
        result: error ?? lastText,
      }

      // The total is that of the whole session, also of turns that earlier calls have run.
      const { spent = {} } = state.get()
      const total_cost_usd = (spent[session_id] ?? 0) + TURN_COST_USD
      state.set({ spent: { ...spent, [session_id]: total_cost_usd } })
      const model_usage_since_last_result = { [MODEL]: { costUSD: TURN_COST_USD } }
      const costs = { total_cost_usd, model_usage_since_last_result }
      printEvent({ ...result, duration_ms: 9, ...costs, session_id, usage: MESSAGE_USAGE })
      return error === null ? 0 : 1
    },
  }
}
