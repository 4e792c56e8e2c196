// What the log tells becomes the phases, their tasks and their conversations. Turns only write events: what they do is
// seen at once by the same way that it is read again after a restart.

import type { Phase } from '../../../session/records'
import { eventOf, type LogLine } from '../../common/log'
import { isBusy } from '../../common/record'
import type { Stage06Memory } from './memory'
import type { PlannedPhase } from './plan-file'
import type {
  LoggedEvent,
  PhaseRow,
  PrFixRow,
  StepChip,
  TaskOutcome,
  TaskReply,
  TaskRow,
  TaskStatus,
  Waiting,
} from './records'
import { phaseRow, tasksOf } from './rows'

type Of<Type> = Extract<LoggedEvent, { type: Type }>
type EventType = LoggedEvent['type']

export const COMMIT_STEP = { key: 'commit', label: 'Commit' } as const

export function fold(record: Stage06Memory, line: LogLine): void {
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const logged = { ...event, runNumber: line.run, ts: line.at }
  record.events.push(logged)
  apply(record, logged)
  // Somebody has got further elsewhere: what had failed here counts no more.
  if (!isBusy(record) && GOES_ON.includes(event.type)) {
    record.error = null
    record.recovery = null
  }
}

/** All over again, with other phases. */
export function rebuild(
  record: Stage06Memory,
  phases: readonly Phase[],
  planned: readonly PlannedPhase[],
): void {
  record.fixes = phases.find(({ kind }) => kind === 'fixes') ?? null
  const before = record.phases
  record.phases = phases
    .filter(({ kind }) => kind !== 'fixes')
    .sort((one, other) => one.number - other.number)
    .map(phase => {
      const row = phaseRow(
        phase,
        planned.find(({ number }) => number === phase.number),
      )
      // Work under way goes on with the same row, and how its pull request stands isn't in the log.
      const known = before.find(({ api }) => api.id === phase.id)
      return known ? Object.assign(known, row, { report: known.report, checks: known.checks }) : row
    })
  record.model = null
  record.returnCostUsd = 0
  record.focus = null
  record.waiting = null
  record.reviewAfterAnswer = null
  for (const event of record.events) apply(record, event)
}

/** Numbers are given again when the plan changes: what happened to a phase that is gone counts no more. */
function apply(record: Stage06Memory, event: LoggedEvent): void {
  const row = 'phaseId' in event ? record.phases.find(({ api }) => api.id === event.phaseId) : undefined
  if ('phaseId' in event && !row) return
  const task = 'task' in event ? row?.tasks.find(({ vaskId }) => vaskId === event.task) : undefined
  if (row) handlerIn(PHASE, event)?.(row, event, record)
  if (task) handlerIn(TASK, event)?.(task, event, record)
  handlerIn(STAGE, event)?.(record, event, record)
  waitAfter(record, event, task)
}

type Handlers<Row> = { [Type in EventType]?: (row: Row, event: Of<Type>, record: Stage06Memory) => void }

const handlerIn = <Row>(handlers: Handlers<Row>, { type }: LoggedEvent) =>
  handlers[type] as ((row: Row, event: LoggedEvent, record: Stage06Memory) => void) | undefined

// ── Of a phase ───────────────────────────────────────────────────────────────────────────────────────────────────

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
    if (pushed) allPushed(row)
    row.commits.push({ sha, subject, at, additions, deletions, files, pushed, url: null, task })
  },
  pushed: allPushed,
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
    const steps: StepChip[] = outcome === 'done' ? [{ ...COMMIT_STEP, status: 'done' }] : attempt.steps
    attempt.status = outcome
    attempt.reason = reason
    attempt.finishedAt = ts
    attempt.costUsd = costUsd
    attempt.tokens = tokens
    attempt.commit = commit
    attempt.steps = steps
  },
}

function allPushed({ commits }: PhaseRow): void {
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

// ── Of a task ────────────────────────────────────────────────────────────────────────────────────────────────────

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
    const asks = outcome === 'question'
    task.status = STATUS_AFTER[outcome]
    task.reason = asks || outcome === 'done' ? null : reason
    task.way = way
    task.question = asks ? reason : null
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

function absorbReply(task: TaskRow, event: Of<'reply'>): void {
  const { id, to, kind, text, question, commit, files, costUsd, tokens, sessionId, ts } = event
  for (const entry of task.thread) {
    if (entry.from === 'user' && to.includes(entry.id)) entry.status = 'answered'
  }
  const reply: TaskReply = { id, from: 'agent', at: ts, text, kind, commit }
  task.thread.push(reply)
  task.costUsd += costUsd
  task.tokens += tokens
  task.sessionId = sessionId ?? task.sessionId
  if (kind === 'question') {
    task.question = question ?? text
    if (task.rework) task.rework.head = null
  } else if (!isAside(task, to)) {
    task.question = null
    task.rework = null
  }
  if (files?.length) task.files = files
}

/** Who asks or remarks something has not answered the agent's own question yet. */
const isAside = ({ thread }: TaskRow, to: readonly string[]): boolean => {
  const heard = thread.flatMap(entry => (entry.from === 'user' && to.includes(entry.id) ? entry.mode : []))
  return heard.length > 0 && heard.every(mode => mode === 'ask' || mode === 'comment')
}

// ── Of the stage ─────────────────────────────────────────────────────────────────────────────────────────────────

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
  'fix-task-start'(record) {
    record.focus = null
  },
  'fix-task-end'(record, { model, costUsd }) {
    record.model = model ?? record.model
    record.returnCostUsd += costUsd
  },
}

const GOES_ON: readonly EventType[] = ['task-start', 'checkpoint-end', 'review', 'merged', 'phase-start']

/** A question that comes up in a review puts the review aside until it is answered. */
function waitAfter(record: Stage06Memory, event: LoggedEvent, about?: TaskRow): void {
  const wait = (waiting: Waiting | null, aside: Waiting | null = null) =>
    Object.assign(record, { waiting, reviewAfterAnswer: aside }, waiting && { focus: focusOf(waiting) })
  if (GOES_ON.includes(event.type)) wait(null)
  if (event.type === 'checkpoint') wait({ phase: event.phase, task: event.task, reason: 'review' })
  if (event.type !== 'reply' && event.type !== 'task-end') return
  const { phase, task } = event
  const { waiting, reviewAfterAnswer } = record
  const isHere = waiting?.phase === phase && waiting.task === task
  const asks = event.type === 'reply' ? event.kind === 'question' : event.outcome === 'question'
  if (asks) {
    wait({ phase, task, reason: 'question' }, waiting?.reason === 'review' ? waiting : reviewAfterAnswer)
  } else if (event.type === 'task-end') {
    if (isHere) wait(null)
  } else if (!waiting || (isHere && waiting.reason === 'question' && !about?.question)) {
    wait(reviewAfterAnswer)
  }
}

const focusOf = ({ phase, task }: Waiting) => ({ phase, task })
