// The conversations about tasks: which messages are handed to an agent next, and what it is told of the others.

import type { TurnTracker } from '../../../agents'
import type { PhaseCommit } from '../../../git'
import { oneLine } from '../../common/text'
import { taskLabel } from '../tasks/ids'
import { COMMIT_STEP } from './fold'
import type { Stage06Memory } from './memory'
import { currentRow, waitingOf } from './progress'
import type { CommitInfo, MessageMode, PhaseRow, ReplyKind, StepChip, TaskMessage, TaskRow } from './records'

const NOTES = 10
const LONGEST_NOTE = 400

const isMessage = (entry: TaskRow['thread'][number]): entry is TaskMessage => entry.from === 'user'

/** What nobody has read yet. */
export const queued = ({ thread }: TaskRow): TaskMessage[] =>
  thread.filter(isMessage).filter(({ status }) => status === 'queued')

/** Any other task reads its messages when its own turn begins. */
export const answerable = ({ status, question }: TaskRow): boolean =>
  status === 'done' || status === 'blocked' || status === 'failed' || question !== null

/** The tasks with something to read now. While a question is open, only the one that asks is heard. */
export function tasksToHear(record: Stage06Memory): TaskRow[] {
  const waiting = waitingOf(record)
  const asking = waiting?.reason === 'question' ? waiting.task : null
  const hears = (task: TaskRow) => (asking ? task.vaskId === asking : answerable(task))
  return currentRow(record)?.tasks.filter(task => hears(task) && queued(task).length) ?? []
}

/** A change that was cut off comes first: what it has left in the folder would go along with another task's commit. */
export function nextTalk(record: Stage06Memory): { row: PhaseRow; task: TaskRow } | null {
  const row = currentRow(record)
  const tasks = tasksToHear(record)
  const task = tasks.find(({ rework }) => rework) ?? tasks[0]
  return row && task ? { row, task } : null
}

export const asInput = (messages: readonly TaskMessage[]): { mode: MessageMode; text: string }[] =>
  messages.map(({ mode, text }) => ({ mode: mode ?? 'comment', text }))

/** What the user has remarked on the other tasks, and all that this one was told in an earlier attempt, which may have failed. */
export const phaseNotes = ({ tasks }: PhaseRow, now: TaskRow): string[] =>
  tasks
    .flatMap(task =>
      task.thread
        .filter(isMessage)
        .filter(({ mode, status }) =>
          task === now ? mode !== 'ask' && status === 'answered' : mode === 'comment',
        )
        .map(message => `${taskLabel(task)}: ${questionTo(task, message)}${noteOf(message, task === now)}`),
    )
    .slice(-NOTES)

const noteOf = ({ text }: TaskMessage, isOwn: boolean) => oneLine(text, isOwn ? text.length : LONGEST_NOTE)

/** An answer alone says little: "“Red or blue?” Blue" */
function questionTo({ thread }: TaskRow, message: TaskMessage): string {
  if (message.mode !== 'answer') return ''
  const asked = thread.slice(0, thread.indexOf(message)).findLast(({ from }) => from === 'agent')
  return asked?.text ? `“${oneLine(asked.text, LONGEST_NOTE)}” ` : ''
}

export function replyKind(messages: readonly TaskMessage[], isCommitted: boolean): ReplyKind {
  if (isCommitted && messages.some(({ mode }) => mode === 'change' || mode === 'answer')) return 'changed'
  return messages.length && messages.every(({ mode }) => mode === 'comment') ? 'noted' : 'answer'
}

/** The stages' own files: they never count as what a task has changed. */
export const isMeta = (path: string): boolean => path.startsWith('.vask/')

export const commitInfo = (commit: PhaseCommit['commit']): CommitInfo | null =>
  commit && {
    sha: commit.sha,
    files: commit.files.filter(path => !isMeta(path)).length,
    additions: commit.additions,
    deletions: commit.deletions,
  }

/** An agent without steps of its own has one: its work. */
export function stepsOf(tracker: TurnTracker, committing: StepChip['status']): StepChip[] {
  const own = tracker.claudeSteps()
  const status = committing === 'pending' ? 'active' : 'done'
  return [
    ...(own.length ? own : [{ key: 'work', label: 'Working on the task', status } as const]),
    { ...COMMIT_STEP, status: committing },
  ]
}
