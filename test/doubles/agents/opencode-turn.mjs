// A turn of OpenCode.

import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { optionOf, readAll } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

const OWN_INPUT = {
  Write: ({ file_path, content }) => ({ filePath: file_path, content }),
  Read: ({ file_path }) => ({ filePath: file_path }),
}

/** The user's own, which it mixes into those of the turn. */
function ownSettings() {
  const { XDG_CONFIG_HOME, OPENCODE_TEST_HOME, OPENCODE_PERMISSION } = process.env
  const folders = [
    join(XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode'),
    join(OPENCODE_TEST_HOME ?? homedir(), '.opencode'),
  ]
  const files = folders.map(folder => join(folder, 'opencode.json')).filter(file => existsSync(file))
  const permission = OPENCODE_PERMISSION && { permission: JSON.parse(OPENCODE_PERMISSION) }
  return Object.assign({}, ...files.map(file => JSON.parse(readFileSync(file, 'utf8'))), permission)
}

/** Where it finds its commands; a turn with one that isn't there fails. */
const commandFile = name =>
  join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode', 'commands', `${name}.md`)

export async function openCodeTurn({ args, folder, state }) {
  const message = await readAll()
  const { instructions = [] } = JSON.parse(process.env.OPENCODE_CONFIG_CONTENT ?? '{}')
  const system = instructions.map(file => readFileSync(file, 'utf8')).join('\n\n')
  const command = optionOf(args, '--command')
  if (command && !existsSync(commandFile(command))) {
    console.error(`Error: Command not found: "${command}"`)
    return 1
  }
  const prompt = command ? `/${command} ${message}` : message
  const resumed = optionOf(args, '--session')
  const { sessions = [] } = state.get()
  if (resumed && !sessions.includes(resumed)) {
    console.error('Error: Session not found')
    return 1
  }
  const sessionID = resumed ?? `ses_${randomUUID().replaceAll('-', '').slice(0, 26)}`
  if (!resumed) state.set({ sessions: [...sessions, sessionID] })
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
  return runTurn(
    { name: 'opencode', folder, prompt, system, sessionId: resumed, settings: ownSettings() },
    {
      text: text => print('text', { id: `prt_${++count}`, text }),
      tool({ name, input, output, failed }) {
        const state = {
          input: OWN_INPUT[name]?.(input) ?? input,
          ...(failed ? { status: 'error', error: output } : { status: 'completed', output }),
        }
        print('tool_use', { tool: name.toLowerCase(), callID: `call_${++count}`, state })
        finishStep('tool-calls')
      },
      end({ error, status }) {
        if (error === null) {
          finishStep('stop')
          return 0
        }
        const data = { message: error, ...(status && { statusCode: status }) }
        printEvent({ type: 'error', timestamp: Date.now(), sessionID, error: { name: 'APIError', data } })
        return 1
      },
    },
  )
}
