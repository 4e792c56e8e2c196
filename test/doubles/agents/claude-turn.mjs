// A turn of Claude Code, also one that hears messages while it works.

import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative, sep } from 'node:path'
import { optionOf, readAll, readLines } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

const MODEL = 'claude-sonnet-5'

const TRIES = 10

const COST_USD = 0.0123

const USAGE = {
  input_tokens: 1200,
  cache_creation_input_tokens: 30,
  cache_read_input_tokens: 4,
  output_tokens: 6,
}

export async function claudeTurn({ args, folder, state, version, commands }) {
  const option = name => optionOf(args, name)
  const resumed = option('--resume')
  const { sessions = [] } = state.get()
  if (resumed && !sessions.includes(resumed)) {
    const errors = [`No conversation found with session ID: ${resumed}`]
    printEvent({
      type: 'result',
      subtype: 'error_during_execution',
      is_error: true,
      errors,
      session_id: randomUUID(),
    })
    return 1
  }
  const session_id = resumed ?? randomUUID()
  if (!resumed) state.set({ sessions: [...sessions, session_id] })
  const systemFile = option('--append-system-prompt-file')
  const system = systemFile ? readFileSync(systemFile, 'utf8') : option('--append-system-prompt')
  const settingsFile = option('--settings')
  const settings = settingsFile && JSON.parse(readFileSync(settingsFile, 'utf8'))
  const mcpConfig = option('--mcp-config')
  const turn = { name: 'claude', folder, system, sessionId: resumed, settings, mcpConfig }
  const init = {
    type: 'system',
    subtype: 'init',
    session_id,
    model: option('--model') ?? MODEL,
    claude_code_version: version,
    slash_commands: commands,
  }
  if (option('--input-format') !== 'stream-json') {
    const prompt = args.includes('--no-session-persistence') ? args.at(-1) : await readAll()
    printEvent(init)
    return runTurn({ ...turn, prompt }, face(session_id, state, settings))
  }
  const lines = readLines()
  const next = async () => {
    const { value } = await lines.next()
    return value && JSON.parse(value).message
  }
  const heard = message => printEvent({ type: 'user', isReplay: true, message, session_id })
  let code = 0
  for (let message = await next(); message; message = await next()) {
    printEvent(init)
    heard(message)
    const hear = async () => heard(await next())
    code = await runTurn({ ...turn, prompt: message.content }, { ...face(session_id, state, settings), hear })
  }
  return code
}

/** Files that steer other programs. */
const ASKED_FOR = /[\\/](?:\.npmrc|\.gitmodules|\.gitattributes|\.mcp\.json|\.husky[\\/].*|\.vscode[\\/].*)$/

const ownSettings = () => {
  const file = join(homedir(), '.claude', 'settings.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}

/** "Bash" names every command, "Bash(git push:*)" those that begin so. */
const isNamed = (rules, tool, command = '') =>
  (rules ?? []).some(rule => {
    const start = /^Bash\((.*?)(?::?\*)?\)$/.exec(rule)?.[1]
    return start === undefined ? rule === tool : tool === 'Bash' && `${command} `.startsWith(`${start} `)
  })

const isElsewhere = file => relative(process.cwd(), file).split(sep)[0] === '..'

/**
 * Claude Code asks before it writes some files, and outside the working folder, and before whatever the user's own settings
 * name: a hook of the turn may answer.
 */
function refuses(tool, tool_input, settings) {
  const { file_path = '', command = '' } = tool_input
  if (isNamed(settings?.permissions?.deny, tool, command)) return `Permission to use ${tool} has been denied.`
  const { ask, allow } = ownSettings().permissions ?? {}
  const isAllowed = !isElsewhere(file_path) || isNamed(allow, tool, command)
  if (isAllowed && !isNamed(ask, tool, command) && !ASKED_FOR.test(file_path)) return null
  const input = JSON.stringify({ tool_name: tool, tool_input })
  const [hook] = settings?.hooks?.PermissionRequest?.flatMap(({ hooks }) => hooks) ?? []
  const answer = hook && execFileSync('/bin/sh', ['-c', hook.command], { input, encoding: 'utf8' })
  if (answer && JSON.parse(answer).hookSpecificOutput.decision.behavior === 'allow') return null
  return `Claude requested permissions to use ${tool}, but you haven't granted it yet.`
}

function face(session_id, state, settings) {
  let count = 0
  let last = ''
  const said = (content, model = MODEL) => {
    const message = {
      id: `msg_${session_id.slice(0, 4)}_${++count}`,
      model,
      content: [content],
      usage: USAGE,
    }
    printEvent({ type: 'assistant', parent_tool_use_id: null, message, session_id })
  }
  return {
    refusesToWrite: file_path => refuses('Write', { file_path }, settings),
    refusesToRun: command => refuses('Bash', { command }, settings),
    text(text) {
      last = text
      said({ type: 'text', text })
    },
    tool({ name, input, output, failed = false }) {
      const id = `toolu_${session_id.slice(0, 4)}_${count + 1}`
      said({ type: 'tool_use', id, name, input })
      const result = { type: 'tool_result', tool_use_id: id, content: output, is_error: failed }
      const tool_use_result = name === 'Bash' ? { stdout: output, stderr: '' } : output
      printEvent({ type: 'user', message: { role: 'user', content: [result] }, session_id, tool_use_result })
    },
    background(commands) {
      const tasks = commands.map(description => ({ task_id: 'b1', task_type: 'local_bash', description }))
      printEvent({ type: 'system', subtype: 'background_tasks_changed', tasks, session_id })
      if (!tasks.length) printEvent({ type: 'system', subtype: 'init', session_id, model: MODEL })
    },
    /** With a status it is the model's error: the program has asked for minutes. */
    end({ error, status }) {
      if (error !== null && (status === 401 || status === 429 || status >= 500)) {
        const event = { type: 'system', subtype: 'api_retry', max_retries: TRIES, session_id }
        for (let attempt = 1; attempt <= TRIES; attempt++) {
          printEvent({ ...event, attempt, retry_delay_ms: 600 * attempt, error_status: status })
        }
      }
      if (error !== null) said({ type: 'text', text: error }, '<synthetic>')
      const result = { type: 'result', subtype: 'success', is_error: error !== null, result: error ?? last }
      // The sum is the whole conversation's.
      const { spent = {} } = state.get()
      const total_cost_usd = (spent[session_id] ?? 0) + COST_USD
      state.set({ spent: { ...spent, [session_id]: total_cost_usd } })
      const model_usage_since_last_result = { [MODEL]: { costUSD: COST_USD } }
      const costs = { total_cost_usd, model_usage_since_last_result }
      printEvent({ ...result, duration_ms: 9, ...costs, session_id, usage: USAGE })
      return error === null ? 0 : 1
    },
  }
}
