// Makes the phases, their tasks and their conversations out of the log's events. Turns change none of these themselves:
// they write an event, which is folded at once, and once more after a restart.

import type { Phase } from '../../../session/records'
import { eventOf, type LogLine } from '../../common/log'
import { isBusy } from '../../common/record'
import type { Stage06Memory } from './memory'
import type { PlannedPhase } from './plan-file'
import type {
  LoggedEvent,
  PhaseRow,
  PrFixRow,
  TaskOutcome,
  TaskReply,
  TaskRow,
  TaskStatus,
  Waiting,
} from './records'
import { phaseRow, tasksOf } from './rows'

type EventOf<Type> = Extract<LoggedEvent, { type: Type }>
type EventType = LoggedEvent['type']

export const COMMIT_STEP = { key: 'commit', label: 'Commit' } as const

/** Adds one line of the log to the record. */
export function fold(record: Stage06Memory, line: LogLine): void {
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const logged = { ...event, runNumber: line.run, ts: line.at }
  record.events.push(logged)
  apply(record, logged)

  // Nobody works here, so somebody has got further on another computer. What had failed here counts no more, nor what the user could do
  // about it (`recovery`).
  if (!isBusy(record) && GOES_ON.includes(event.type)) {
    record.error = null
    record.recovery = null
  }
}

/** Makes the phases anew from those of the service and of the plan, and folds all events into them again. */
export function rebuild(
  record: Stage06Memory,
  phases: readonly Phase[],
  planned: readonly PlannedPhase[],
): void {
  const oldRows = record.phases
  record.fixes = phases.find(({ kind }) => kind === 'fixes') ?? null
  record.phases = phases
    .filter(({ kind }) => kind !== 'fixes')
    .sort((one, other) => one.number - other.number)
    .map(phase => {
      const plannedPhase = planned.find(({ number }) => number === phase.number)
      const newRow = phaseRow(phase, plannedPhase)
      const oldRow = oldRows.find(({ api }) => api.id === phase.id)
      if (!oldRow) return newRow

      // Work under way holds the old row, so that one has to stay. How its pull request stands isn't in the log.
      const { report, checks } = oldRow
      return Object.assign(oldRow, newRow, { report, checks })
    })

  record.model = null
  record.returnCostUsd = 0
  record.focus = null
  record.waiting = null
  record.reviewAfterAnswer = null
  for (const event of record.events) apply(record, event)
}

/** Has one event change its phase, its task and the stage. Events of a phase that the plan no longer has count no more. */
function apply(record: Stage06Memory, event: LoggedEvent): void {
  const row = 'phaseId' in event ? record.phases.find(({ api }) => api.id === event.phaseId) : undefined
  if ('phaseId' in event && !row) return
  const task = 'task' in event ? row?.tasks.find(({ vaskId }) => vaskId === event.task) : undefined

  if (row) handlerIn(PHASE, event)?.(row, event, record)
  if (task) handlerIn(TASK, event)?.(task, event, record)
  handlerIn(STAGE, event)?.(record, event, record)
  updateWaiting(record, event, task)
}

/** What each type of event changes in a row. Types that change nothing there are missing. */
type Handlers<Row> = { [Type in EventType]?: (row: Row, event: EventOf<Type>, record: Stage06Memory) => void }

const handlerIn = <Row>(handlers: Handlers<Row>, { type }: LoggedEvent) =>
  handlers[type] as ((row: Row, event: LoggedEvent, record: Stage06Memory) => void) | undefined

// ── What events change in a phase ────────────────────────────────────────────────────────────────────────────────

const PHASE: Handlers<PhaseRow> = {
  'phase-start'(row, { branch, ts }) {
    row.startedAt ??= ts
    row.branch = branch
  },
  plan(row, { tasks, features, costUsd }) {
    row.planned = true
    if (features.length) row.features = features
    row.tasks = tasksOf(tasks, row.api)
    row.planCostUsd += costUsd
  },
  'plan-failed'(row, { costUsd }) {
    row.planCostUsd += costUsd
  },
  commit(row, { sha, subject, at, additions, deletions, files, pushed, task }) {
    if (pushed) markAllPushed(row)
    row.commits.push({ sha, subject, at, additions, deletions, files, pushed, url: null, task })
  },
  pushed: markAllPushed,
  pr(row, { number, url, draft, nodeId }) {
    row.pr = { number, url, draft, state: 'open', nodeId }
  },
  'pr-ready'(row) {
    if (row.pr) row.pr.draft = false
  },
  review(row, { ts }) {
    row.finishedAt = ts
  },
  merged(row, { sha, ts }) {
    row.finishedAt = ts
    row.mergeSha = sha ?? row.mergeSha
    if (row.pr) row.pr.state = 'merged'
  },
  'fix-start'(row, { fix, conflicts, failing, ts }) {
    row.fixes.push({ ...NEW_FIX, n: fix, conflicts, failing, startedAt: ts })
  },
  'fix-end'(row, { fix, outcome, reason, costUsd, tokens, commit, ts }) {
    const attempt = row.fixes.findLast(({ n }) => n === fix)
    if (!attempt) return
    attempt.status = outcome
    attempt.reason = reason
    attempt.finishedAt = ts
    attempt.costUsd = costUsd
    attempt.tokens = tokens
    attempt.commit = commit
    if (outcome === 'done') attempt.steps = [{ ...COMMIT_STEP, status: 'done' }]
  },
}

function markAllPushed({ commits }: PhaseRow): void {
  for (const commit of commits) commit.pushed = true
}

const NEW_FIX: Omit<PrFixRow, 'n' | 'conflicts' | 'failing'> = {
  status: 'running',
  steps: [],
  reason: null,
  startedAt: null,
  finishedAt: null,
  tokens: 0,
  costUsd: 0,
  commit: null,
}

// ── What events change in a task ─────────────────────────────────────────────────────────────────────────────────

const STATUS_AFTER: Record<TaskOutcome, TaskStatus> = {
  done: 'done',
  question: 'in_progress',
  stopped: 'in_progress',
  blocked: 'blocked',
  failed: 'failed',
  skipped: 'canceled',
}

const TASK: Handlers<TaskRow> = {
  'task-start'(task, { ts }) {
    task.status = 'in_progress'
    task.startedAt = ts
    task.reason = null
    task.question = null
  },
  'task-end'(task, { outcome, reason, way, costUsd, tokens, files, outside, commit, sessionId, model, ts }) {
    const isQuestion = outcome === 'question'
    task.status = STATUS_AFTER[outcome]
    task.reason = isQuestion || outcome === 'done' ? null : reason
    task.way = way
    task.question = isQuestion ? reason : null
    task.finishedAt = ts
    task.costUsd += costUsd
    task.tokens += tokens
    if (files.length) task.files = files
    if (outside) task.outside = [...new Set([...(task.outside ?? []), ...outside])]
    task.commit = commit ?? task.commit
    task.sessionId = sessionId ?? task.sessionId
    task.model = model ?? task.model
  },
  retry(task) {
    task.status = 'pending'
  },
  message(task, { id, by, mode, text, ts }) {
    task.thread.push({ id, from: 'user', by, at: ts, text, mode, status: 'queued' })
  },
  'rework-start'(task, { others, head }) {
    task.rework = { others, head }
  },
  reply: absorbReply,
}

function absorbReply(task: TaskRow, event: EventOf<'reply'>): void {
  const { id, to: messageIds, kind, text, question, commit, files, costUsd, tokens, sessionId, ts } = event
  for (const entry of task.thread) {
    if (entry.from === 'user' && messageIds.includes(entry.id)) entry.status = 'answered'
  }
  const reply: TaskReply = { id, from: 'agent', at: ts, text, kind, commit }
  task.thread.push(reply)
  task.costUsd += costUsd
  task.tokens += tokens
  task.sessionId = sessionId ?? task.sessionId
  if (files?.length) task.files = files

  if (kind === 'question') {
    task.question = question ?? text
    // The next turn of this rework begins at a newer commit.
    if (task.rework) task.rework.head = null
  } else if (!areRemarks(task, messageIds)) {
    task.question = null
    task.rework = null
  }
}

/** Whether these messages only ask or remark something: then the agent's own question is still open. */
function areRemarks({ thread }: TaskRow, messageIds: readonly string[]): boolean {
  const modes = thread.flatMap(entry =>
    entry.from === 'user' && messageIds.includes(entry.id) ? entry.mode : [],
  )
  return modes.length > 0 && modes.every(mode => mode === 'ask' || mode === 'comment')
}

// ── What events change in the stage ──────────────────────────────────────────────────────────────────────────────

/** `focus` is what the screen's terminal shows: the work on a task, on the plan of a phase (no task), or on a fix. */
const STAGE: Handlers<Stage06Memory> = {
  'phase-start'(record, { base }) {
    record.base = base
  },
  plan(record, { phase, model }) {
    record.model = model ?? record.model
    record.focus = { phase, task: null }
  },
  'plan-failed'(record, { phase }) {
    record.focus = { phase, task: null }
  },
  'task-start'(record, { phase, task }) {
    record.focus = { phase, task }
  },
  'task-end'(record, { model }) {
    record.model = model ?? record.model
  },
  'fix-start'(record, { phase, fix }) {
    record.focus = { phase, task: null, fix }
  },
  // Fix tasks mend what later stages have found and sent back.
  'fix-task-start'(record) {
    record.focus = null
  },
  'fix-task-end'(record, { model, costUsd }) {
    record.model = model ?? record.model
    record.returnCostUsd += costUsd
  },
}

// ── What the stage waits for ─────────────────────────────────────────────────────────────────────────────────────

/**
 * After these events the build has got further, and no task waits for the user any more. With "review" all of a phase's tasks are
 * done: then the phase itself waits for an approval.
 */
const GOES_ON: readonly EventType[] = ['task-start', 'checkpoint-end', 'review', 'merged', 'phase-start']

/**
 * Notes whether the build now waits for the user's review or answer. A question that comes up during a review puts the
 * review aside until it is answered.
 */
function updateWaiting(record: Stage06Memory, event: LoggedEvent, taskRow?: TaskRow): void {
  if (GOES_ON.includes(event.type)) waitFor(record, null)
  if (event.type === 'checkpoint') {
    waitFor(record, { phase: event.phase, task: event.task, reason: 'review' })
  }
  if (event.type !== 'reply' && event.type !== 'task-end') return

  const { phase, task } = event
  const { waiting, reviewAfterAnswer } = record
  const isAboutWaiting = waiting?.phase === phase && waiting.task === task
  const isQuestion = event.type === 'reply' ? event.kind === 'question' : event.outcome === 'question'
  if (isQuestion) {
    const review = waiting?.reason === 'review' ? waiting : reviewAfterAnswer
    waitFor(record, { phase, task, reason: 'question' }, review)
  } else if (event.type === 'task-end') {
    if (isAboutWaiting) waitFor(record, null)
  } else {
    const isAnswered = isAboutWaiting && waiting.reason === 'question' && !taskRow?.question
    if (!waiting || isAnswered) waitFor(record, reviewAfterAnswer)
  }
}

function waitFor(
  record: Stage06Memory,
  waiting: Waiting | null,
  reviewAfterAnswer: Waiting | null = null,
): void {
  record.waiting = waiting
  record.reviewAfterAnswer = reviewAfterAnswer
  if (waiting) record.focus = { phase: waiting.phase, task: waiting.task }
}
