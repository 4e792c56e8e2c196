// Runs the agent that builds a task, and hands it what the user writes meanwhile.

import type { Ask, Conversation } from '../../common/turn'
import { isStopped } from '../../common/work'
import { type Leak, leakPrompt, leakReason, leaksIn } from '../agent/leaks'
import { liveMessage } from '../agent/messages'
import { parseOutcome } from '../agent/outcome'
import { resumePrompt, TASK_PROTOCOL, type TaskRequest, taskPrompt } from '../agent/task-prompt'
import { TASK_TURN } from '../agent/tools'
import type { LiveTurn } from '../phases/memory'
import { closed } from '../phases/progress'
import type { TaskMessage } from '../phases/records'
import { syncTask } from '../phases/service'
import { log, ofPhase, store, updateWorking } from '../phases/store'
import { asInput, phaseNotes, queued } from '../phases/threads'
import { taskName } from '../tasks/ids'
import { designOf, documentsIn, productFactsOf } from './documents'
import { askToTheEnd } from './frame'
import type { TaskTurn, Work } from './task-end'

/** How many of the tasks that come later the agent is told of. */
const NEXT_TASKS = 6

/** How many files that were changed before the task the log keeps. */
const MOST_OTHERS = 200

/**
 * Runs the agent's turn, and another one for as long as there are messages that it couldn't hear while it was at work.
 * `resumed` is the conversation that it goes on with, or null for a new one. `firstMessages` are those with which it goes on after
 * it had stopped. `liveMessages` gets those that it is handed while it works, by the text that it gets.
 */
export async function askForTask(
  turn: TaskTurn,
  resumed: Conversation | null,
  firstMessages: readonly TaskMessage[],
  liveMessages: Map<string, TaskMessage>,
): Promise<Work> {
  const { record, drive, tree, row, task, tracker, label, others, replies } = turn
  // When the task was begun before, that attempt has stopped, and the agent is told why.
  const promptOf = await taskPrompts(turn, task.startedAt ? { reason: task.reason } : undefined)
  let messages = firstMessages.length ? firstMessages : queued(task)

  log(record, drive.run, {
    type: 'task-start',
    ...ofPhase(row),
    task: task.vaskId,
    ...(others.length > 0 && { others: others.slice(0, MOST_OTHERS) }),
  })
  turn.showSteps('pending')
  syncTask(record, task)

  const live: LiveTurn = { phase: row.api.number, task: task.vaskId, say: null }
  record.live = live
  updateWorking(record, {
    phase: live.phase,
    task: live.task,
    planning: false,
    talking: false,
    liveInput: false,
  })

  let conversation = resumed
  let costUsd = 0
  const texts: string[] = []
  /** The secrets that the last turn has written into files. The next one takes them out. */
  let leaks: Leak[] | null = null
  try {
    for (;;) {
      for (const message of messages) markAsSent(turn, message)
      // What the agent says from here on is its reply to them.
      if (messages.length) replies.startNow()

      const whatIsRead = conversation === resumed ? 'reply' : 'message'
      const activity = conversation ? `reading your ${whatIsRead}` : 'reading the task'
      const answer = await askToTheEnd(
        record,
        drive,
        tree,
        tracker,
        () => ({
          ...TASK_TURN,
          purpose: 'task',
          taskId: task.apiId,
          integrations: 'task',
          ...promptOf(messages, conversation),
          ...(leaks && { prompt: leakPrompt(leaks) }),
          // All that the answer depends on. When the application is killed, the same question isn't paid for twice.
          question: [row.api.id, task.vaskId, task.finishedAt, messages.map(({ id }) => id), leaks],
          appendSystemPrompt: TASK_PROTOCOL,
          activity: ({ name }) => `${label} · ${name} is ${activity}…`,
          onEvent: replies.feed,
          onSay: takeLiveMessages(turn, live, liveMessages),
        }),
        { label, conversation, onSteps: () => turn.showSteps('pending') },
      )

      costUsd += answer.costUsd
      texts.push(answer.text)
      queueUnread(turn, liveMessages)

      const sessionId = answer.sessionId ?? conversation?.id
      const work = { answer: { ...answer, sessionId: sessionId ?? null }, costUsd, text: texts.join('\n\n') }
      if (!answer.ok || !sessionId || isStopped(drive)) return work

      // Colleagues may have written something on other computers.
      await store.readOn(record, drive.run)
      messages = queued(task)
      // An agent that has just been told of leaks isn't told again: if any are left, the task ends with them.
      const wasToldOfLeaks: boolean = leaks !== null
      leaks = null
      if (!messages.length) {
        const isFinished = parseOutcome(answer.text).subject !== null
        const newLeaks: Leak[] = isFinished && !wasToldOfLeaks ? await leaksIn(tree, drive, turn.head) : []
        if (!newLeaks.length) return work
        leaks = newLeaks
        tracker.info(`✗ ${leakReason(newLeaks)}`)
      }

      conversation = { id: sessionId, model: answer.model }
      // The session may begin by repeating what was said in it. That isn't collected a second time.
      replies.again()
    }
  } finally {
    if (record.live === live) record.live = null
  }
}

function markAsSent({ heardMessages }: TaskTurn, message: TaskMessage): void {
  message.status = 'sent'
  heardMessages.add(message)
}

/** While the agent can hear, lets it have what the user writes. */
function takeLiveMessages(
  turn: TaskTurn,
  live: LiveTurn,
  liveMessages: Map<string, TaskMessage>,
): Ask['onSay'] {
  return say => {
    const hand = (message: TaskMessage) => {
      const text = liveMessage(message)
      if (!say?.(text)) return false
      liveMessages.set(text, message)
      markAsSent(turn, message)
      return true
    }
    live.say = say && hand
    updateWorking(turn.record, { liveInput: say !== null })
  }
}

/** Messages that the agent was handed, but hasn't read before its turn ended, wait for the next one. */
function queueUnread({ replies, heardMessages }: TaskTurn, liveMessages: Map<string, TaskMessage>): void {
  for (const message of liveMessages.values()) {
    if (replies.read.has(message)) continue
    message.status = 'queued'
    heardMessages.delete(message)
  }
  liveMessages.clear()
}

/**
 * Makes the prompts of the task's turns. A turn that goes on with a session has the whole task at hand as well, in case that
 * the session is gone. `stopped` is there when an earlier attempt at the task has stopped.
 */
async function taskPrompts({ record, tree, row, task }: TaskTurn, stopped: TaskRequest['stopped']) {
  const documents = await documentsIn(tree.path, record.project)
  const nextTasks = row.tasks.slice(row.tasks.indexOf(task) + 1).filter(({ status }) => !closed(status))
  const request = {
    project: record.project.name,
    phase: row.api,
    task,
    done: row.tasks.filter(({ status }) => status === 'done').map(taskName),
    next: nextTasks.slice(0, NEXT_TASKS).map(taskName),
    notes: phaseNotes(row, task),
    ...(await productFactsOf(documents, record.project)),
  }
  return (
    newMessages: readonly TaskMessage[],
    conversation: Conversation | null,
  ): Pick<Ask, 'prompt' | 'anew'> => {
    const messages = asInput(newMessages)
    const wholePrompt: Ask['prompt'] = kit =>
      taskPrompt({
        ...request,
        design: designOf(documents, kit),
        messages,
        stopped: stopped ?? (conversation ? { reason: null } : undefined),
      })
    return conversation
      ? { prompt: resumePrompt(task, messages), anew: wholePrompt }
      : { prompt: wholePrompt }
  }
}
