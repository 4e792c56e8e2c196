// A turn of the Codex CLI.

import { randomUUID } from 'node:crypto'
import { readAll } from './input.mjs'
import { printEvent, runTurn } from './turn.mjs'

export async function codexTurn({ folder }) {
  const prompt = await readAll()
  printEvent({ type: 'thread.started', thread_id: randomUUID() })
  printEvent({ type: 'turn.started' })
  let count = 0
  const item = (type, fields) => ({ id: `item_${++count}`, type, ...fields })
  return runTurn(
    { name: 'codex', folder, prompt },
    {
      text: text => printEvent({ type: 'item.completed', item: item('agent_message', { text }) }),
      tool({ name, input, output, failed }) {
        const done =
          name === 'Bash'
            ? item('command_execution', { command: `/bin/bash -lc '${input.command}'` })
            : item('file_change', { changes: [{ path: input.file_path, kind: 'add' }] })
        printEvent({ type: 'item.started', item: { ...done, status: 'in_progress' } })
        const status = failed ? 'failed' : 'completed'
        printEvent({ type: 'item.completed', item: { ...done, aggregated_output: output, status } })
      },
      end({ error }) {
        if (error === null) {
          const usage = { input_tokens: 40, cached_input_tokens: 10, output_tokens: 12 }
          printEvent({ type: 'turn.completed', usage })
          return 0
        }
        printEvent({ type: 'error', message: error })
        printEvent({ type: 'turn.failed', error: { message: error } })
        return 1
      },
    },
  )
}
