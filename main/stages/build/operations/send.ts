// Sends the agent of a task what the user writes about it. An agent that is at work gets the message at once, any other as soon
// as possible.

import { randomUUID } from 'node:crypto'
import { OS } from '../../../core/platform'
import { fail, ok } from '../../../core/result'
import { ownMemberId } from '../../../session'
import { whoCanHere } from '../../common/ready'
import { elsewhereOf, isBusy, newestRun } from '../../common/record'
import { no } from '../../common/work'
import { talkDrive } from '../drives'
import type { Stage06Memory } from '../phases/memory'
import { currentRow, phaseTitle } from '../phases/progress'
import {
  type MessageMode,
  MODES,
  type PhaseRow,
  type TaskMessageInput,
  type TaskRow,
} from '../phases/records'
import { logNow, ofPhase, store } from '../phases/store'
import { answerable, nextTalk, queued } from '../phases/threads'
import { normalizeId, taskLabel } from '../tasks/ids'
import { noteIntervention, type StageAnswer } from './control'

/** In characters. */
const MAX_MESSAGE = 8000

/** As what the service counts the message among the interventions of people. */
const INTERVENTION_KIND = {
  answer: 'answer',
  change: 'change_request',
  ask: 'message',
  comment: 'message',
} as const
const INTERVENTION_NOTE = {
  answer: 'Answered',
  change: 'Asked for a change on',
  ask: 'Asked about',
  comment: 'Commented on',
} as const

export async function send(projectId: string, input: Partial<TaskMessageInput> | undefined): StageAnswer {
  const invalid = (message: string) => fail('invalid_input', message)
  const text = typeof input?.text === 'string' ? input.text.trim() : ''
  const mode = MODES.find(known => known === input?.mode)
  if (!text) return invalid('Write a message first.')
  if (text.length > MAX_MESSAGE) return invalid('Keep the message under 8,000 characters.')
  if (!mode) return invalid('Pick what the message is: a change, a comment or a question.')

  return store.use(projectId, async record => {
    const row = record.phases.find(({ api }) => api.number === Number(input?.phase))
    const id = normalizeId(input?.task) ?? input?.task
    const task = row?.tasks.find(({ vaskId }) => vaskId === id)
    if (!row || !task) return fail('not_found', 'That task isn’t in the phase.')
    const run = newestRun(record)
    const refused = refusal(record, row, task, mode)
    if (refused) return no(refused)
    if (!run) return no('This stage has no run.')

    // The agent would begin to answer now, so there has to be one here that can.
    const isAnsweredNow = answerable(task) && !isBusy(record) && !elsewhereOf(record)
    const agentReady = isAnsweredNow ? await whoCanHere(record.stage) : ok(null)
    if (!agentReady.ok) return agentReady

    const message = { id: randomUUID(), by: await ownMemberId(), mode, text }
    const logged = await logNow(record, run, {
      type: 'message',
      task: task.vaskId,
      ...message,
      ...ofPhase(row),
    })
    if (!logged.ok) return fail('log_failed', `Couldn’t save to the run log: ${logged.error.message}`)
    const note = `${INTERVENTION_NOTE[mode]} ${taskLabel(task)}`
    noteIntervention(record, task.apiId, INTERVENTION_KIND[mode], note)
    deliver(record, row, task, message.id)
    store.emit(record)
    return store.reply(record)
  })
}

/** Why the task takes no such message. Null: it does. */
function refusal(record: Stage06Memory, row: PhaseRow, task: TaskRow, mode: MessageMode): string | null {
  const { status, question } = task
  if (row.api.status === 'merged') return `${phaseTitle(row)} is merged: its tasks can’t change anymore.`
  if (row !== currentRow(record)) return 'Only the tasks of the phase being built take messages.'
  if (status === 'canceled') return `${taskLabel(task)} was skipped.`
  if (mode === 'answer' && question === null && status !== 'blocked' && status !== 'failed') {
    return `The agent isn’t waiting for an answer on ${taskLabel(task)}.`
  }
  // A computer that works on the stage now has a checkout, and hands the message to its agent.
  if (record.checkout || elsewhereOf(record)) return null
  return `${OS.ThisDevice} has no checkout of the project for the agent to work in.`
}

/**
 * Hands the message to the task's agent while it works, or has it answered when nothing else is going on. Otherwise it waits in
 * the task's conversation, and is read before the next step of the work.
 */
function deliver(record: Stage06Memory, { api }: PhaseRow, task: TaskRow, messageId: string): void {
  const message = queued(task).find(({ id }) => id === messageId)
  const { live } = record
  const isWorkedOn = live?.phase === api.number && live.task === task.vaskId
  if (message && isWorkedOn && live.say?.(message)) return
  if (!isBusy(record) && !elsewhereOf(record) && nextTalk(record)) talkDrive(record)
}
