// A turn of OpenCode, with the events that the real one prints as lines of JSON. It keeps its sessions from one call to
// the next, and reads its settings and commands where the real one does. Settings are only logged, for tests to see:
// nothing is refused because of them.

import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { optionOf, readAll } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

/** Its names for what tools are given, by Claude Code's tools. */
const TOOL_INPUTS = {
  Write: ({ file_path, content }) => ({ filePath: file_path, content }),
  Read: ({ file_path }) => ({ filePath: file_path }),
}

const userFolder = () => join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode')

/** The user's own, and above them the permissions that the environment gives. */
function effectiveSettings() {
  const { OPENCODE_TEST_HOME, OPENCODE_PERMISSION } = process.env
  const folders = [userFolder(), join(OPENCODE_TEST_HOME ?? homedir(), '.opencode')]
  const files = folders.map(folder => join(folder, 'opencode.json')).filter(file => existsSync(file))
  const permission = OPENCODE_PERMISSION && { permission: JSON.parse(OPENCODE_PERMISSION) }
  return Object.assign({}, ...files.map(file => JSON.parse(readFileSync(file, 'utf8'))), permission)
}

/** Answers the exit code. */
export async function openCodeTurn({ args, folder, state }) {
  const message = await readAll()
  const { instructions = [] } = JSON.parse(process.env.OPENCODE_CONFIG_CONTENT ?? '{}')
  const system = instructions.map(file => readFileSync(file, 'utf8')).join('\n\n')

  const command = optionOf(args, '--command')
  if (command && !existsSync(join(userFolder(), 'commands', `${command}.md`))) {
    console.error(`Error: Command not found: "${command}"`)
    return 1
  }
  const prompt = command ? `/${command} ${message}` : message

  const resumedId = optionOf(args, '--session')
  const { sessions = [] } = state.get()
  if (resumedId && !sessions.includes(resumedId)) {
    console.error('Error: Session not found')
    return 1
  }
  const sessionId = resumedId ?? `ses_${randomUUID().replaceAll('-', '').slice(0, 26)}`
  if (!resumedId) state.set({ sessions: [...sessions, sessionId] })

  const settings = effectiveSettings()
  const turn = { name: 'opencode', folder, prompt, system, sessionId: resumedId, settings }
  return runTurn(turn, openCodeAgent(sessionId))
}

/** What `runTurn` needs of an agent. */
function openCodeAgent(sessionID) {
  /** Of all that it has printed: messages, their parts and calls of tools are numbered together. */
  let count = 0
  const print = (type, part) =>
    printEvent({ type, timestamp: Date.now(), sessionID, part: { messageID: `msg_${count}`, ...part } })
  const finishStep = reason =>
    print('step_finish', {
      id: `prt_${++count}`,
      reason,
      tokens: { input: 11, output: 3, reasoning: 0, cache: { read: 0, write: 0 } },
      cost: 0.00002,
    })

  return {
    reportText: text => print('text', { id: `prt_${++count}`, text }),

    reportTool({ name, input, output, failed }) {
      const state = {
        input: TOOL_INPUTS[name]?.(input) ?? input,
        ...(failed ? { status: 'error', error: output } : { status: 'completed', output }),
      }
      print('tool_use', { tool: name.toLowerCase(), callID: `call_${++count}`, state })
      finishStep('tool-calls')
    },

    reportEnd({ error, status }) {
      if (error === null) {
        finishStep('stop')
        return 0
      }
      const data = { message: error, ...(status && { statusCode: status }) }
      printEvent({ type: 'error', timestamp: Date.now(), sessionID, error: { name: 'APIError', data } })
      return 1
    },
  }
}
