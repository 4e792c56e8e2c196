// The users' messages about tasks: which of them an agent gets next, and what it is told of the others.

import type { TurnTracker } from '../../../agents'
import type { PhaseCommit } from '../../../git'
import { oneLine } from '../../common/text'
import { taskLabel } from '../tasks/ids'
import { COMMIT_STEP } from './fold'
import type { Stage06Memory } from './memory'
import { currentRow, waitingOf } from './progress'
import type { CommitInfo, MessageMode, PhaseRow, ReplyKind, StepChip, TaskMessage, TaskRow } from './records'

const MOST_NOTES = 10
const LONGEST_NOTE = 400

const isMessage = (entry: TaskRow['thread'][number]): entry is TaskMessage => entry.from === 'user'

/** The messages about a task that no agent has got yet. */
export const queued = ({ thread }: TaskRow): TaskMessage[] =>
  thread.filter(isMessage).filter(({ status }) => status === 'queued')

/** Whether the task's agent can be given messages now. That of any other task gets them when its own turn begins. */
export const answerable = ({ status, question }: TaskRow): boolean =>
  status === 'done' || status === 'blocked' || status === 'failed' || question !== null

/** The tasks whose agents have messages to read now. While one of them waits for an answer, only that one. */
export function tasksToHear(record: Stage06Memory): TaskRow[] {
  const waiting = waitingOf(record)
  const asking = waiting?.reason === 'question' ? waiting.task : null
  const canHear = (task: TaskRow) => (asking ? task.vaskId === asking : answerable(task))
  return currentRow(record)?.tasks.filter(task => canHear(task) && queued(task).length) ?? []
}

/**
 * The task whose messages are answered next. A rework that was cut off comes first: what it has left in the folder would go
 * along with another task's commit.
 */
export function nextTalk(record: Stage06Memory): { row: PhaseRow; task: TaskRow } | null {
  const row = currentRow(record)
  const tasks = tasksToHear(record)
  const task = tasks.find(({ rework }) => rework) ?? tasks[0]
  return row && task ? { row, task } : null
}

/** What the prompts need of the messages. */
export const asInput = (messages: readonly TaskMessage[]): { mode: MessageMode; text: string }[] =>
  messages.map(({ mode, text }) => ({ mode: mode ?? 'comment', text }))

/**
 * What the agent of `current` is told of earlier messages: the comments on the phase's other tasks, and what its own task was
 * told in an attempt that may have failed since, but for questions.
 */
export const phaseNotes = ({ tasks }: PhaseRow, current: TaskRow): string[] =>
  tasks
    .flatMap(task =>
      task.thread
        .filter(isMessage)
        .filter(({ mode, status }) =>
          task === current ? mode !== 'ask' && status === 'answered' : mode === 'comment',
        )
        .map(message => {
          const note = oneLine(message.text, task === current ? message.text.length : LONGEST_NOTE)
          return `${taskLabel(task)}: ${questionTo(task, message)}${note}`
        }),
    )
    .slice(-MOST_NOTES)

/** The question that stands before an answer, which says little without it: "“Red or blue?” Blue" */
function questionTo({ thread }: TaskRow, message: TaskMessage): string {
  if (message.mode !== 'answer') return ''
  const question = thread.slice(0, thread.indexOf(message)).findLast(({ from }) => from === 'agent')
  return question?.text ? `“${oneLine(question.text, LONGEST_NOTE)}” ` : ''
}

/** What a reply to these messages counts as, when its agent had no question or trouble. */
export function replyKind(messages: readonly TaskMessage[], isCommitted: boolean): ReplyKind {
  if (isCommitted && messages.some(({ mode }) => mode === 'change' || mode === 'answer')) return 'changed'
  return messages.length && messages.every(({ mode }) => mode === 'comment') ? 'noted' : 'answer'
}

/** Whether a file belongs to the stages' own documents: these never count as what a task has changed. */
export const isMeta = (path: string): boolean => path.startsWith('.vask/')

export const commitInfo = (commit: PhaseCommit['commit']): CommitInfo | null =>
  commit && {
    sha: commit.sha,
    files: commit.files.filter(path => !isMeta(path)).length,
    additions: commit.additions,
    deletions: commit.deletions,
  }

/** The steps that the screen shows: those of the agent's own list, or one for all its work, and then the commit. */
export function stepsOf(tracker: TurnTracker, commitStatus: StepChip['status']): StepChip[] {
  const agentSteps = tracker.claudeSteps()
  const workStatus = commitStatus === 'pending' ? 'active' : 'done'
  const workStep = { key: 'work', label: 'Working on the task', status: workStatus } as const
  return [...(agentSteps.length ? agentSteps : [workStep]), { ...COMMIT_STEP, status: commitStatus }]
}
