// A turn of Claude Code, also one that hears messages while it works.

import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { optionOf, readAll, readLines } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

const MODEL = 'claude-sonnet-5'

const TRIES = 10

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
    return runTurn({ ...turn, prompt }, face(session_id))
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
    code = await runTurn({ ...turn, prompt: message.content }, { ...face(session_id), hear })
  }
  return code
}

function face(session_id) {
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
    /** With a status it is the model's error: the program has asked for minutes. */
    end({ error, status }) {
      if (error !== null && (status === 401 || status === 429 || status >= 500)) {
        const event = { type: 'system', subtype: 'api_retry', max_retries: TRIES, session_id }
        for (let attempt = 1; attempt <= TRIES; attempt++)
          printEvent({ ...event, attempt, retry_delay_ms: 600 * attempt, error_status: status })
      }
      if (error !== null) said({ type: 'text', text: error }, '<synthetic>')
      const result = { type: 'result', subtype: 'success', is_error: error !== null, result: error ?? last }
      printEvent({ ...result, duration_ms: 9, total_cost_usd: 0.0123, session_id, usage: USAGE })
      return error === null ? 0 : 1
    },
  }
}
