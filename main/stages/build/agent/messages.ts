// How an agent is told what the user wrote about its task.

import { fence } from '../../common/text'
import type { MessageMode } from '../phases/records'

export interface UserMessage {
  mode: MessageMode
  text: string
}

const MODE_LABEL: Record<MessageMode, string> = {
  change: 'requested change',
  comment: 'comment',
  ask: 'question',
  answer: 'answer to your question',
}

const MODE_RULE: Record<MessageMode, string> = {
  change: 'a change they want: apply it as part of this task',
  comment: 'a comment: keep it in mind from now on; don’t change files just for it',
  ask: 'a question: answer it from the code and the specs; don’t change files just for it',
  answer: 'their answer to your question: go on with it',
}

/** The beginning of every message that reaches the agent in the middle of its work. */
export const MESSAGE_TAG = '[Message from the user'

/** A message for an agent that is at work. Once the agent has read it, its session repeats this text word for word. */
export const liveMessage = ({ mode, text }: UserMessage): string =>
  `${MESSAGE_TAG} — ${MODE_LABEL[mode]}] ${text.trim()}
(It is ${MODE_RULE[mode]}. Reply to it briefly in your next message, then go on with the task; finish with the COMMIT, QUESTION or BLOCKED line as before.)`

export const messageBlock = (messages: readonly UserMessage[]): string =>
  fence(
    'messages',
    messages
      .map(({ mode, text }) => `<message kind="${MODE_LABEL[mode]}">\n${text.trim()}\n</message>`)
      .join('\n'),
  )

/** Says what each kind of message asks of the agent. */
export function rulesOf(messages: readonly UserMessage[]): string {
  const modes = [...new Set(messages.map(({ mode }) => mode))]
  const [first] = modes
  if (messages.length === 1 && first) return `Each one is ${MODE_RULE[first]}.`
  const rules = modes.map(mode => `${MODE_LABEL[mode]} — ${MODE_RULE[mode]}`).join('; ')
  return `Each one is marked with its kind: ${rules}.`
}
