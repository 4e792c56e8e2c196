// Ends a task's turn as the agent's last word says: its work is committed, waits for an answer, or can't go on.

import { isAbsolute } from 'node:path'
import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type TurnTracker } from '../../../agents'
import { messageOf, newFailure, type WayOn } from '../../../core/result'
import { isSecret, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import type { Answer } from '../../common/turn'
import type { Ending } from '../agent/ending'
import { replyText } from '../agent/outcome'
import { commitSubject } from '../agent/subjects'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow, StepChip, TaskMessage, TaskOutcome, TaskRow } from '../phases/records'
import { patchCost, syncTask } from '../phases/service'
import { log, ofPhase, updateWorking } from '../phases/store'
import { commitInfo, isMeta, replyKind } from '../phases/threads'
import { updatePrBody } from '../pull-request/open'
import { writeTaskStatus } from '../tasks/status'
import { commitWork } from './commit'
import { logReply, type replyCollector } from './reply'

/** Those of the files that belong to the product: no documents of the stages, and nothing outside the checkout. */
export const filesOfProduct = (files: Iterable<string>): string[] =>
  [...files].filter(path => !isMeta(path) && !isAbsolute(path))

/** What every step of a task's turn needs. */
export interface TaskTurn {
  record: Stage06Memory
  drive: Drive
  tree: Tree
  row: PhaseRow
  task: TaskRow
  tracker: TurnTracker
  /** "VASK-7" */
  label: string
  /** The last commit before the turn. */
  head: string | null
  /** Files that were changed in the folder before the task's first attempt. */
  others: readonly string[]
  /** Collects what the agent answers to the user's messages. */
  replies: ReturnType<typeof replyCollector>
  /** The messages that the agent has got in this turn. */
  heardMessages: Set<TaskMessage>
  /** Shows the agent's steps, and behind them the commit with this status. */
  showSteps(commitStatus: StepChip['status']): void
}

/** What came of the agent's turns. */
export interface Work {
  /** That of the last turn. */
  answer: Answer
  /** Of all turns together. */
  costUsd: number
  /** All that the agent has said. */
  text: string
}

type TaskResult = Work & Ending & Required<Pick<TaskEnd, 'outside' | 'durationMs'>>

/** Whether the agent has changed nothing that could be committed. `others` are files that were changed before it began. */
export async function isUntouched(
  tree: Pick<Tree, 'changedFiles' | 'contentAt'>,
  head: string | null,
  others: readonly string[],
): Promise<boolean> {
  const changedBefore = new Set(others)
  for (const path of await tree.changedFiles(head)) {
    if (isMeta(path) || changedBefore.has(path)) continue
    // A file with secrets is only committed when the repository has it already.
    if (isSecret(path) && !(head && (await tree.contentAt(path, head)))) continue
    return false
  }
  return true
}

/** Outcomes that stop the build, in words. */
const PROBLEM: Partial<Record<TaskOutcome, string>> = { blocked: 'is blocked', failed: 'failed' }

/** Ends a turn after which the task isn't done. */
export function stopTask(turn: TaskTurn, { answer, ...end }: TaskResult): TaskOutcome {
  const { record, drive, row, task, tracker, label, replies, heardMessages } = turn
  const { outcome, reason } = end
  const messages = [...heardMessages]
  const isQuestion = outcome === 'question'

  task.steps = task.steps.map(step => (step.status === 'active' ? { ...step, status: 'pending' } : step))
  if (isQuestion) tracker.info(`? ${label} · ${AGENT_PRODUCT[answer.engine]} asks: ${reason}`)
  logEnd(record, drive, row, task, {
    ...answer,
    ...end,
    files: filesOfProduct(tracker.files),
    tracker,
  })

  if (outcome === 'stopped') {
    // Nobody has answered them: the task's next turn gets them again.
    for (const message of messages) message.status = 'queued'
  } else if (isQuestion || messages.length) {
    const reply = outcome === 'failed' ? '' : replies.reply()
    // The reason may be taken from the agent's last words: then it isn't repeated.
    const text = reply.endsWith(`${reason}`) ? reply : [reply, reason].filter(Boolean).join('\n\n')
    logReply(record, drive.run, row, task, {
      to: messages,
      kind: outcome === 'question' || outcome === 'blocked' ? outcome : 'failed',
      text,
      question: isQuestion ? reason : null,
      sessionId: answer.sessionId,
    })
  }

  syncTask(record, task, { filesChanged: task.files })
  const problem = PROBLEM[outcome]
  if (problem) {
    record.error = newFailure(outcome, `${label} ${problem}: ${reason}`, end.way)
    record.recovery = { kind: 'task', phase: row.api.number, task: task.vaskId }
  }
  updatePrBody(record, row)
  return outcome
}

/** Commits a finished task. When that fails, the task has failed. */
export async function commitTask(turn: TaskTurn, result: TaskResult): Promise<TaskOutcome> {
  const { record, drive, tree, row, task, tracker, label, head, replies, heardMessages } = turn
  tracker.completeSteps()
  turn.showSteps('active')
  updateWorking(record, { activity: `${label} · Committing…` })

  await writeTaskStatus(tree.path, task, 'done').catch(() => {})
  const commitOrError = await commitWork(record, drive, tree, row, tracker, {
    subject: commitSubject(task, result.subject),
    body: [`VASK task ${task.vaskId} — ${task.title}`, task.file].filter(Boolean).join('\n'),
    task: { id: task.vaskId, label },
    since: head,
  }).catch((error: unknown) => messageOf(error))
  if (typeof commitOrError === 'string') {
    const reason = `Couldn’t commit: ${commitOrError}`
    stopTask(turn, { ...result, outcome: 'failed', reason })
    record.error = newFailure('not_committed', `${label}: ${reason}`)
    record.recovery = { kind: 'retry' }
    return 'failed'
  }

  const commit = commitOrError
  const files = filesOfProduct(commit ? await committedSince(tree, head) : tracker.files)
  const waitsForReview = record.options.stopAfterTask || record.pausing
  const facts = [
    `✓ ${label} done`,
    plural(files.length, 'file'),
    commit && `+${commit.additions} −${commit.deletions}`,
    waitsForReview && 'waiting for your review',
  ]
  tracker.info(facts.filter(Boolean).join(' · '))
  turn.showSteps('done')

  const { answer, text, costUsd, durationMs, outside } = result
  logEnd(record, drive, row, task, {
    ...answer,
    outcome: 'done',
    costUsd,
    durationMs,
    files,
    outside,
    commit: commit?.sha ?? null,
    tracker,
  })

  const messages = [...heardMessages]
  if (messages.length) {
    const kind = replyKind(messages, commit !== null)
    logReply(record, drive.run, row, task, {
      to: messages,
      kind,
      text: replies.reply() || replyText(text),
      commit: kind === 'changed' ? commitInfo(commit) : null,
      sessionId: answer.sessionId,
    })
  }

  if (waitsForReview) log(record, drive.run, { type: 'checkpoint', ...ofPhase(row), task: task.vaskId })
  const { pr } = row
  syncTask(record, task, {
    filesChanged: files,
    ...(pr && { pullRequest: { number: pr.number, url: pr.url, state: pr.state } }),
  })
  updatePrBody(record, row)
  return 'done'
}

/** Paths of all files in the commits since `head`, those of the agent's own commits included. */
async function committedSince(tree: Tree, head: string | null): Promise<string[]> {
  const uncommitted = new Set(await tree.changedFiles())
  return (await tree.changedFiles(head)).filter(path => !uncommitted.has(path))
}

interface TaskEnd {
  outcome: TaskOutcome
  reason?: string | null
  way?: WayOn | null
  costUsd?: number
  durationMs?: number
  files: string[]
  /** Files that the agent has written outside the checkout. */
  outside?: string[]
  commit?: string | null
  model?: string | null
  sessionId?: string | null
  tracker?: TurnTracker
}

/** Logs how the task's turn has ended, with all that it has cost. */
export function logEnd(
  record: Stage06Memory,
  { run }: Drive,
  row: PhaseRow,
  task: TaskRow,
  {
    outcome,
    reason = null,
    way = null,
    costUsd = 0,
    durationMs = 0,
    files,
    outside = [],
    commit = null,
    model = null,
    sessionId = null,
    tracker,
  }: TaskEnd,
): void {
  log(record, run, {
    type: 'task-end',
    ...ofPhase(row),
    task: task.vaskId,
    tokens: tracker?.tokens ?? 0,
    outcome,
    reason,
    way,
    costUsd,
    durationMs,
    files,
    commit,
    model,
    sessionId,
    ...(outside.length > 0 && { outside }),
  })
  // The screen adds the tracker's tokens to those of the log: without this, they would be counted twice.
  if (tracker) tracker.tokens = 0
  patchCost(record, run)
}
