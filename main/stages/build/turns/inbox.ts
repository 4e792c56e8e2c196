// Hands the user's waiting messages to the agents of their tasks, one task after the other.

import type { Drive } from '../../common/drive'
import { isStopped } from '../../common/work'
import { isRework } from '../agent/talk-prompt'
import type { Stage06Memory } from '../phases/memory'
import { waitingOf } from '../phases/progress'
import type { PhaseRow, TaskMessage, TaskRow } from '../phases/records'
import { store } from '../phases/store'
import { nextTalk, queued } from '../phases/threads'
import { onPhaseBranch } from './place'
import { talkTurn } from './talk'
import { runTask } from './task'

export interface Handled {
  /** An agent had something to read. */
  ran: boolean
  /** A task that had stopped was brought to its end. */
  finished: boolean
}

export async function handleInbox(record: Stage06Memory, drive: Drive): Promise<Handled> {
  const handled: Handled = { ran: false, finished: false }
  while (!isStopped(drive)) {
    // Colleagues may have written something on other computers.
    await store.readOn(record, drive.run)
    const next = nextTalk(record)
    if (!next) break
    const { row, task } = next
    const messages = queued(task)
    handled.ran = true

    // A finished task is changed in the turn that answers. One that isn't finished goes on when the user
    // wants changes, or has answered its question.
    if (task.status === 'done' || !isRework(messages)) {
      await answerMessages(record, drive, next, messages)
      continue
    }

    // The messages help a task on that had stopped.
    if (record.recovery?.kind === 'task' && record.recovery.task === task.vaskId) {
      record.error = null
      record.recovery = null
    }
    const outcome = await onPhaseBranch(record, drive, row, tree =>
      runTask(record, drive, tree, row, task, messages),
    )
    if (outcome !== 'done') break
    handled.finished = true
    // The user wants to look at the task, or has to answer, before anything else is done.
    if (waitingOf(record)) break
  }
  return handled
}

async function answerMessages(
  record: Stage06Memory,
  drive: Drive,
  { row, task }: { row: PhaseRow; task: TaskRow },
  messages: readonly TaskMessage[],
): Promise<void> {
  for (const message of messages) message.status = 'sent'
  try {
    await onPhaseBranch(record, drive, row, tree => talkTurn(record, drive, tree, row, task, messages))
  } finally {
    // Messages without an answer are for the next agent.
    for (const message of messages) {
      if (message.status === 'sent') message.status = 'queued'
    }
  }
}
