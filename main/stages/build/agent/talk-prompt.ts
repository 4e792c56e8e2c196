// The turn in which an agent answers the user about a task, or changes a finished one once more.

import { fence } from '../../common/text'
import { taskLabel, taskName } from '../tasks/ids'
import type { TaskFile } from '../tasks/records'
import { messageBlock, type UserMessage } from './messages'
import { COMMON_RULES, NO_GIT_RULE, sections } from './sections'
import { TASK_PROTOCOL } from './task-prompt'

const TALK_RULES = [
  '- Your reply is shown to the user in a chat: answer first, in a few sentences, without headings.',
  '- When you changed files, end with exactly one line "COMMIT: " and a conventional commit subject for the rework.',
  '- When you can’t go on without the user, end with "QUESTION: " and one question (Plovin resumes this session with the answer), or with "BLOCKED: " and what the user has to do first.',
  '- Answers to questions and to comments end with no such line and change no files.',
].join('\n')

const ABOUT =
  'You worked on a vask task earlier in this build phase; the user now writes to you about that task.'

export const TALK_PROTOCOL = [
  `You are running headless inside Plovin Arbenza. ${ABOUT}`,
  `- ${NO_GIT_RULE} Plovin commits and pushes.`,
  '- Don’t edit .vask/specs/, .vask/features/ or .vask/design/.',
  COMMON_RULES,
  TALK_RULES,
].join('\n')

/** For an agent that changes a finished task once more: all rules of the task's own turn hold again. */
export const REWORK_PROTOCOL = `${TASK_PROTOCOL}\n\n${ABOUT}\n${TALK_RULES}`

interface TalkRequest {
  task: Pick<TaskFile, 'vaskId' | 'title' | 'file'>
  messages: readonly UserMessage[]
  /** The task's commit. */
  commit: string | null
  /** That commit's changes, for agents that can't ask git. Null for a rework, whose agent can. */
  change: string | null
  /** The agent still has the task's session. */
  resumed: boolean
  /** The task isn't finished, and these messages don't make it go on. */
  unfinished?: boolean
}

/** Whether the messages want the agent to change files. */
export const isRework = (messages: readonly UserMessage[]): boolean =>
  messages.some(({ mode }) => mode === 'change' || mode === 'answer')

const LONGEST_CHANGE = 40_000

/** Shortens a long change. The list of its files, which comes first, is always left. */
const beginningOf = (change: string) =>
  change.length > LONGEST_CHANGE
    ? `${change.slice(0, LONGEST_CHANGE)}\n(The rest is left out: read the files.)`
    : change

export function talkPrompt(request: TalkRequest): string {
  const { task, messages, change, resumed } = request
  const ruleOfMode = {
    ask: 'Questions: answer them directly, from the code and the specs. Read what you need, and change no files.',
    comment:
      'Comments: acknowledge each in a sentence or two, and say how you will apply it to the phase’s next tasks. Change no files for them.',
    change: `Requested changes: rework ${taskLabel(task)} as asked. Keep to what is asked, update its tests, and run the project’s tests, lint and typecheck. Plovin commits the rework as a new commit on the phase’s branch.`,
    answer: 'Answers to your question: go on with the rework you were doing.',
  }
  const rules = Object.entries(ruleOfMode).flatMap(([mode, rule]) =>
    messages.some(message => message.mode === mode) ? rule : [],
  )
  const closing = isRework(messages)
    ? 'Reply in a few sentences, then end with "COMMIT: <subject>" (or QUESTION / BLOCKED when you can’t finish).'
    : 'Reply in a few sentences, and end with no COMMIT, QUESTION or BLOCKED line unless you really need the user to answer something to go on.'
  return sections(
    openingOf(request),
    !resumed && change && fence('commit', beginningOf(change)),
    messageBlock(messages),
    [...rules, closing].join('\n'),
  )
}

/** Tells the agent which task the messages are about, and how that stands. */
function openingOf({ task, messages, commit, change, resumed, unfinished }: TalkRequest): string {
  const name = taskName(task)
  const file = task.file && ` (${task.file})`
  if (unfinished) {
    return `Earlier in this build phase, VASK task ${name}${file} was begun. It stands still now, and isn’t to be gone on with yet. The user wrote about it:`
  }

  const sha = commit?.slice(0, 7)
  if (resumed) {
    const committed = sha ? ` (Plovin committed it as ${sha})` : ''
    return `You finished ${name}${committed}. The user wrote to you about it:`
  }

  let whereToSee = ''
  if (isRework(messages)) whereToSee = ` (git show ${sha} shows it)`
  else if (change) whereToSee = ' (it stands below)'
  const committed = sha ? ` in commit ${sha}${whereToSee}` : ''
  return `Earlier in this build phase, VASK task ${name}${file} was implemented${committed}. Read the task file and that change first. The user wrote about it:`
}
