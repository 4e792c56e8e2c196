/** What a message to the agent can be, and what the agent will do with it. */
import type { MessageMode, Stage06View, TaskView } from '../../../../main/stages/build/phases/records'

/** Where a task stands for whoever writes about it. `asking`: the agent waits for an answer. `stuck`: it has given up. */
type Standing = 'asking' | 'stuck' | 'open'

export const standingOf = ({ question, status }: Pick<TaskView, 'question' | 'status'>): Standing => {
  if (question !== null) return 'asking'
  if (status === 'blocked' || status === 'failed') return 'stuck'
  return 'open'
}

interface Kind {
  value: MessageMode
  label: string
}

const CHANGE: Kind = { value: 'change', label: 'Request changes' }
const COMMENT: Kind = { value: 'comment', label: 'Comment' }
const ASK: Kind = { value: 'ask', label: 'Ask' }

/** The kinds of message that fit. The first is preselected. */
export const KINDS: Record<Standing, [Kind, ...Kind[]]> = {
  asking: [{ value: 'answer', label: 'Answer' }, ASK],
  stuck: [{ value: 'answer', label: 'Reply' }, ASK],
  open: [CHANGE, COMMENT, ASK],
}

type Task = Pick<TaskView, 'label' | 'question' | 'status'>

export interface AtWork {
  /** What the agent does for the task that the message is about. Null: nothing. */
  here: Stage06View['working']
  /** The agent works on any task, here or on another computer. */
  anywhere: boolean
}

export function hintOf(mode: MessageMode, task: Task, work: AtWork): string {
  return [effectOf(mode, task, work), timingOf(task, work)].filter(Boolean).join(' · ')
}

/** The agent works on the task itself, and doesn’t only reply to a message. */
const isAtTask = ({ here }: AtWork) => here !== null && !here.talking

function effectOf(mode: MessageMode, task: Task, work: AtWork): string {
  const { label, status } = task
  if (mode === 'ask') return 'Agent answers; no code changes'
  if (mode === 'answer') {
    const how = standingOf(task) === 'asking' ? 'using your answer' : 'from where it stopped'
    return `Agent goes on with ${label} ${how}`
  }
  if (status === 'pending') return `${label} reads it when it starts`
  if (mode === 'comment') return `Agent keeps it in mind for ${label} and the next tasks`
  return isAtTask(work)
    ? `Agent applies it to ${label} before the commit`
    : `Agent reworks ${label} and adds a new commit`
}

function timingOf({ status }: Task, work: AtWork): string | null {
  if (isAtTask(work)) return work.here!.liveInput ? null : 'when its current turn ends'
  return work.anywhere && status !== 'pending' ? 'once the agent is free' : null
}

export function placeholderOf(mode: MessageMode, task: Task, product: string): string {
  switch (mode) {
    case 'answer':
      return standingOf(task) === 'asking'
        ? 'Answer the agent’s question…'
        : 'Tell the agent what changed or how to go on…'
    case 'ask':
      return `Ask ${product} about ${task.label}…`
    case 'comment':
      return `Leave a comment on ${task.label}…`
    case 'change':
      return `Describe the change you want in ${task.label}…`
  }
}
