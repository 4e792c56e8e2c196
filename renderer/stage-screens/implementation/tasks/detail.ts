/** How a task stands, for its row in the list: a sign, and a line of text. */
import type { TaskView } from '../../../../main/stages/build/phases/records'
import { counted } from '../../../ui/format'
import type { SignState } from '../../../ui/kit'
import { shortSha } from '../../common/words'

export interface TaskFlags {
  /** The agent works on the task. */
  live: boolean
  /** What the agent does for the task at the moment is a reply to the user. */
  talking: boolean
  /** The agent waits for the user before it goes on from this task. */
  waiting: boolean
  /** An agent on another computer works on the phase. */
  elsewhere: boolean
}

export const isYourTurn = ({ question }: TaskView, { live, waiting }: TaskFlags) =>
  !live && (waiting || question !== null)

/** For tasks that nobody works on now: one in progress has been interrupted. */
const SIGN: Record<TaskView['status'], SignState> = {
  pending: 'queued',
  in_progress: 'paused',
  blocked: 'blocked',
  failed: 'failed',
  done: 'done',
  canceled: 'skipped',
}

export function taskSign(task: TaskView, flags: TaskFlags): SignState {
  if (flags.live || (flags.elsewhere && task.status === 'in_progress')) return 'running'
  return isYourTurn(task, flags) ? 'waiting' : SIGN[task.status]
}

interface Detail {
  text: string
  tone?: 'neutral' | 'warning' | 'danger'
}

/** Null for a task that hasn’t begun: there is nothing to say about it. */
export function detailOf(task: TaskView, flags: TaskFlags): Detail | null {
  const { status, files, question, commit, reason } = task
  const { live, talking, waiting, elsewhere } = flags
  const changed = counted(files.length, 'file')
  if (live && talking) return { text: 'Replying to you…' }
  if (live) return { text: files.length ? `${changed} so far` : 'Starting…' }
  if (question) return { text: question, tone: 'neutral' }
  switch (status) {
    case 'done':
      return { text: waiting && commit ? `${changed} · ${shortSha(commit)}` : changed }
    case 'canceled':
      return { text: 'Skipped' }
    case 'blocked':
      return { text: reason ?? 'Blocked', tone: 'warning' }
    case 'failed':
      return { text: reason ?? 'Failed', tone: 'danger' }
    case 'in_progress':
      return { text: elsewhere ? 'Running on another computer' : 'Interrupted — runs again on Resume' }
    case 'pending':
      return null
  }
}
