// The agent's last word on a task decides: its work is committed, waits for an answer, or can't go on.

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

/** What an agent has written outside the checkout is told apart from the task's files. */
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
  label: string
  /** The last commit before the turn. */
  head: string | null
  /** What was changed in the folder before its first attempt. */
  others: readonly string[]
  /** In the agent's words. */
  replies: ReturnType<typeof replyCollector>
  /** The messages that the agent has got. */
  heardMessages: Set<TaskMessage>
  showSteps(committing: StepChip['status']): void
}

export interface Work {
  answer: Answer
  costUsd: number
  /** All that the agent has said. */
  text: string
}

type Result = Work & Ending & Required<Pick<TaskEnd, 'outside' | 'durationMs'>>

/** `others` are files that were changed before it began. */
export async function isUntouched(
  tree: Pick<Tree, 'changedFiles' | 'contentAt'>,
  head: string | null,
  others: readonly string[],
): Promise<boolean> {
  const before = new Set(others)
  for (const path of await tree.changedFiles(head)) {
    if (isMeta(path) || before.has(path)) continue
    // Without it in the repository, no commit takes it.
    if (isSecret(path) && !(head && (await tree.contentAt(path, head)))) continue
    return false
  }
  return true
}

const FAILED_WITH: Partial<Record<TaskOutcome, string>> = { blocked: 'is blocked', failed: 'failed' }

export function stopTask(turn: TaskTurn, { answer, ...end }: Result): TaskOutcome {
  const { record, drive, row, task, tracker, label, replies: said, heardMessages: handled } = turn
  const { outcome, reason } = end
  const to = [...handled]
  const { sessionId } = answer
  const isAsked = outcome === 'question'
  task.steps = task.steps.map(step => (step.status === 'active' ? { ...step, status: 'pending' } : step))
  if (isAsked) tracker.info(`? ${label} · ${AGENT_PRODUCT[answer.engine]} asks: ${reason}`)
  logEnd(record, drive, row, task, {
    ...answer,
    ...end,
    files: filesOfProduct(tracker.files),
    tracker,
  })
  if (outcome === 'stopped') {
    for (const message of to) message.status = 'queued'
  } else if (isAsked || to.length) {
    // The agent's last words may be the reason.
    const words = outcome === 'failed' ? '' : said.reply()
    const text = words.endsWith(`${reason}`) ? words : [words, reason].filter(Boolean).join('\n\n')
    const kind = isAsked ? 'question' : outcome === 'blocked' ? 'blocked' : 'failed'
    logReply(record, drive.run, row, task, { to, kind, text, question: isAsked ? reason : null, sessionId })
  }
  syncTask(record, task, { filesChanged: task.files })
  const what = FAILED_WITH[outcome]
  if (what) {
    record.error = newFailure(outcome, `${label} ${what}: ${reason}`, end.way)
    record.recovery = { kind: 'task', phase: row.api.number, task: task.vaskId }
  }
  updatePrBody(record, row)
  return outcome
}

export async function commitTask(turn: TaskTurn, result: Result): Promise<TaskOutcome> {
  const { record, drive, tree, row, task, tracker, label, head, replies: said, heardMessages: handled } = turn
  tracker.completeSteps()
  turn.showSteps('active')
  updateWorking(record, { activity: `${label} · Committing…` })
  await writeTaskStatus(tree.path, task, 'done').catch(() => {})
  const made = await commitWork(record, drive, tree, row, tracker, {
    subject: commitSubject(task, result.subject),
    body: [`VASK task ${task.vaskId} — ${task.title}`, task.file].filter(Boolean).join('\n'),
    task: { id: task.vaskId, label },
    since: head,
  }).catch((error: unknown) => messageOf(error))
  if (typeof made === 'string') {
    const reason = `Couldn’t commit: ${made}`
    stopTask(turn, { ...result, outcome: 'failed', reason })
    record.error = newFailure('not_committed', `${label}: ${reason}`)
    record.recovery = { kind: 'retry' }
    return 'failed'
  }

  const files = filesOfProduct(made ? await committedSince(tree, head) : tracker.files)
  const isReviewed = record.options.stopAfterTask || record.pausing
  const facts = [
    `✓ ${label} done`,
    plural(files.length, 'file'),
    made && `+${made.additions} −${made.deletions}`,
    isReviewed && 'waiting for your review',
  ]
  tracker.info(facts.filter(Boolean).join(' · '))
  turn.showSteps('done')
  const { answer, text, costUsd, durationMs, outside } = result
  const commit = made?.sha ?? null
  logEnd(record, drive, row, task, {
    ...answer,
    outcome: 'done',
    costUsd,
    durationMs,
    files,
    outside,
    commit,
    tracker,
  })
  const to = [...handled]
  if (to.length) {
    const kind = replyKind(to, made !== null)
    logReply(record, drive.run, row, task, {
      to,
      kind,
      text: said.reply() || replyText(text),
      commit: kind === 'changed' ? commitInfo(made) : null,
      sessionId: answer.sessionId,
    })
  }
  if (isReviewed) log(record, drive.run, { type: 'checkpoint', ...ofPhase(row), task: task.vaskId })
  const { pr } = row
  syncTask(record, task, {
    filesChanged: files,
    ...(pr && { pullRequest: { number: pr.number, url: pr.url, state: pr.state } }),
  })
  updatePrBody(record, row)
  return 'done'
}

/** Also by the agent itself. */
async function committedSince(tree: Tree, head: string | null): Promise<string[]> {
  const left = new Set(await tree.changedFiles())
  return (await tree.changedFiles(head)).filter(path => !left.has(path))
}

interface TaskEnd {
  outcome: TaskOutcome
  reason?: string | null
  way?: WayOn | null
  costUsd?: number
  durationMs?: number
  files: string[]
  /** Written elsewhere than in the checkout. */
  outside?: string[]
  commit?: string | null
  model?: string | null
  sessionId?: string | null
  tracker?: TurnTracker
}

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
    tracker,
    ...rest
  }: TaskEnd,
): void {
  const { model = null, sessionId = null } = rest
  const end = {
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
  }
  log(record, run, {
    type: 'task-end',
    ...ofPhase(row),
    task: task.vaskId,
    tokens: tracker?.tokens ?? 0,
    ...end,
  })
  // The screen adds those of the turn under way.
  if (tracker) tracker.tokens = 0
  patchCost(record, run)
}
