// A turn of the Codex CLI, with the events that the real one prints as lines of JSON. It refuses nothing to its model,
// and keeps no sessions: every turn is a new thread.

import { randomUUID } from 'node:crypto'
import { readAll } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

export async function codexTurn({ folder }) {
  const prompt = await readAll()
  printEvent({ type: 'thread.started', thread_id: randomUUID() })
  printEvent({ type: 'turn.started' })
  return runTurn({ name: 'codex', folder, prompt }, codexAgent())
}

/** What `runTurn` needs of an agent. */
function codexAgent() {
  let itemCount = 0
  const newItem = (type, fields) => ({ id: `item_${++itemCount}`, type, ...fields })

  return {
    reportText: text => printEvent({ type: 'item.completed', item: newItem('agent_message', { text }) }),

    /** Codex knows commands and changes of files: every tool but "Bash" is shown as a new file. */
    reportTool({ name, input, output, failed }) {
      const item =
        name === 'Bash'
          ? newItem('command_execution', { command: `/bin/bash -lc '${input.command}'` })
          : newItem('file_change', { changes: [{ path: input.file_path, kind: 'add' }] })
      printEvent({ type: 'item.started', item: { ...item, status: 'in_progress' } })
      const status = failed ? 'failed' : 'completed'
      printEvent({ type: 'item.completed', item: { ...item, aggregated_output: output, status } })
    },

    reportEnd({ error }) {
      if (error === null) {
        const usage = { input_tokens: 40, cached_input_tokens: 10, output_tokens: 12 }
        printEvent({ type: 'turn.completed', usage })
        return 0
      }
      printEvent({ type: 'error', message: error })
      printEvent({ type: 'turn.failed', error: { message: error } })
      return 1
    },
  }
}
