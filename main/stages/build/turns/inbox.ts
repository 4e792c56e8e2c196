// Hands the messages that wait to the agents of their tasks.

import type { Drive } from '../../common/drive'
import { isStopped } from '../../common/work'
import { isRework } from '../agent/talk-prompt'
import type { Stage06Memory } from '../phases/memory'
import { waitingOf } from '../phases/progress'
import { store } from '../phases/store'
import { nextTalk, queued } from '../phases/threads'
import { onPhaseBranch } from './place'
import { talkTurn } from './talk'
import { runTask } from './task'

export interface Handled {
  /** An agent had something to read. */
  ran: boolean
  /** A task was brought to its end that had stopped. */
  finished: boolean
}

export async function handleInbox(record: Stage06Memory, drive: Drive): Promise<Handled> {
  const handled: Handled = { ran: false, finished: false }
  while (!isStopped(drive)) {
    // What a colleague has written on another computer.
    await store.readOn(record, drive.run)
    const next = nextTalk(record)
    if (!next) break
    const { row, task } = next
    const messages = queued(task)
    handled.ran = true
    if (task.status === 'done' || !isRework(messages)) {
      for (const message of messages) message.status = 'sent'
      try {
        await onPhaseBranch(record, drive, row, tree => talkTurn(record, drive, tree, row, task, messages))
      } finally {
        // Nobody has answered: they are for the next agent.
        for (const message of messages) {
          if (message.status === 'sent') message.status = 'queued'
        }
      }
      continue
    }
    if (record.recovery?.kind === 'task' && record.recovery.task === task.vaskId) {
      record.error = null
      record.recovery = null
    }
    const outcome = await onPhaseBranch(record, drive, row, tree =>
      runTask(record, drive, tree, row, task, messages),
    )
    if (outcome !== 'done') break
    handled.finished = true
    if (waitingOf(record)) break
  }
  return handled
}
