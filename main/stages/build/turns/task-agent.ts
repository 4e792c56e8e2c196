// What the agent of a task is told, at its beginning and while it works.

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

const NEXT_TASKS = 6
const MOST_OTHERS = 200

/** One turn, and another one for as long as there are messages that it couldn't hear while it was at work. */
export async function askForTask(
  turn: TaskTurn,
  resumed: Conversation | null,
  asked: readonly TaskMessage[],
  heard: Map<string, TaskMessage>,
): Promise<Work> {
  const { record, drive, tree, row, task, tracker, label, replies: said, heardMessages: handled } = turn
  const promptOf = await taskPrompts(turn, task.startedAt ? { reason: task.reason } : undefined)
  let messages = asked.length ? asked : queued(task)
  const { others } = turn
  log(record, drive.run, {
    type: 'task-start',
    ...ofPhase(row),
    task: task.vaskId,
    ...(others.length > 0 && { others: others.slice(0, MOST_OTHERS) }),
  })
  turn.showSteps('pending')
  syncTask(record, task)

  const live: LiveTurn = { phase: row.api.number, task: task.vaskId, say: null }
  const take = (message: TaskMessage) => {
    message.status = 'sent'
    handled.add(message)
  }
  const onSay: Ask['onSay'] = say => {
    live.say =
      say &&
      (message => {
        const text = liveMessage(message)
        if (!say(text)) return false
        heard.set(text, message)
        take(message)
        return true
      })
    updateWorking(record, { liveInput: say !== null })
  }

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
  let leaked: Leak[] | null = null
  try {
    for (;;) {
      for (const message of messages) take(message)
      if (messages.length) said.startNow()
      const word = conversation === resumed ? 'reply' : 'message'
      const doing = conversation ? `reading your ${word}` : 'reading the task'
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
          ...(leaked && { prompt: leakPrompt(leaked) }),
          question: [row.api.id, task.vaskId, task.finishedAt, messages.map(({ id }) => id), leaked],
          appendSystemPrompt: TASK_PROTOCOL,
          activity: ({ name }) => `${label} · ${name} is ${doing}…`,
          onEvent: said.feed,
          onSay,
        }),
        { label, conversation, onSteps: () => turn.showSteps('pending') },
      )
      costUsd += answer.costUsd
      texts.push(answer.text)
      for (const message of heard.values()) {
        if (!said.read.has(message)) {
          message.status = 'queued'
          handled.delete(message)
        }
      }
      heard.clear()
      const sessionId = answer.sessionId ?? conversation?.id
      const work = { answer: { ...answer, sessionId: sessionId ?? null }, costUsd, text: texts.join('\n\n') }
      if (!answer.ok || !sessionId || isStopped(drive)) return work
      await store.readOn(record, drive.run)
      messages = queued(task)
      const isTold: boolean = leaked !== null
      leaked = null
      if (!messages.length) {
        const leaks: Leak[] =
          isTold || !parseOutcome(answer.text).subject ? [] : await leaksIn(tree, drive, turn.head)
        if (!leaks.length) return work
        leaked = leaks
        tracker.info(`✗ ${leakReason(leaks)}`)
      }
      conversation = { id: sessionId, model: answer.model }
      said.again()
    }
  } finally {
    if (record.live === live) record.live = null
  }
}

/** Each turn has the whole task at hand too, in case that the agent's session is gone. */
async function taskPrompts({ record, tree, row, task }: TaskTurn, stopped: TaskRequest['stopped']) {
  const documents = await documentsIn(tree.path, record.project)
  const at = row.tasks.indexOf(task)
  const request = {
    project: record.project.name,
    phase: row.api,
    task,
    done: row.tasks.filter(({ status }) => status === 'done').map(taskName),
    next: row.tasks
      .slice(at + 1)
      .filter(({ status }) => !closed(status))
      .slice(0, NEXT_TASKS)
      .map(taskName),
    notes: phaseNotes(row, task),
    ...productFactsOf(documents, record.project),
  }
  return (
    written: readonly TaskMessage[],
    conversation: Conversation | null,
  ): Pick<Ask, 'prompt' | 'anew'> => {
    const messages = asInput(written)
    const whole: Ask['prompt'] = kit =>
      taskPrompt({
        ...request,
        design: designOf(documents, kit),
        messages,
        stopped: stopped ?? (conversation ? { reason: null } : undefined),
      })
    return conversation ? { prompt: resumePrompt(task, messages), anew: whole } : { prompt: whole }
  }
}
