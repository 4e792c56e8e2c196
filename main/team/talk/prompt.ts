// How a teammate is told to talk with people.

import { personaOf } from '../../agents'
import type { TalkThreadMessage, Teammate } from '../records'

const IN_TALK =
  'You are talking with a human in a thread of your own. Help them decide at the gate. Answer from the briefing above, even when the working folder looks empty.'

const WAIT_INSTRUCTION = [
  'You may edit files in the working folder with your write and edit tools. It is a copy: after your turn the application publishes the pipeline’s documents that you have changed there, and the Pipeline screen shows them. Changes to any other file, such as code, are kept nowhere: say so beforehand when you are asked for one.',
  'Never claim that you changed or reconciled anything unless you wrote the file.',
  'When the human must decide, or asks you to signal or notify them (sinalizar, avisar), you can do it. Don’t say that you lack a tool to send with, or that the session is read-only.',
  'Write the signal in your reply: who it is for, what is blocked, what they should decide. Then put this as the very last line, with nothing after it:',
  'WAIT_ON_HUMAN: the reason in one line',
  'That line notifies the paired person and moves your card to Waiting on a human.',
  'You never approve a stage on your own, never dismiss a finding and never skip a gate.',
  'When the human expressly tells you to approve (“aprove”, “approve”, “aceite o SPEC”), don’t refuse: acknowledge it. The application then asks them to confirm, and reports below your reply whether the approval is recorded. They are the approver, not you, so never say yourself that it is. A question or a condition asks for nothing: they have to say it plainly.',
].join('\n')

export const talkSystemPrompt = (teammate: Teammate, briefing: string): string =>
  [personaOf(teammate), briefing, IN_TALK, WAIT_INSTRUCTION].filter(Boolean).join('\n\n')

const REMEMBERED = 12
const LONGEST_REMEMBERED = 1000

/** `earlier`: of the conversation, for an agent that doesn't know it. */
export function talkPrompt(
  briefing: string,
  text: string,
  { name }: Pick<Teammate, 'name'>,
  earlier: readonly TalkThreadMessage[] = [],
): string {
  const said = earlier
    .slice(-REMEMBERED)
    .map(({ author, text }) => `${author === 'user' ? 'Human' : name}: ${text.slice(0, LONGEST_REMEMBERED)}`)
  return [
    briefing,
    said.length > 0 && `## Earlier in this conversation\n\n${said.join('\n\n')}`,
    `## The human said\n\n${text}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}
