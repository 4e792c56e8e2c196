// Reads the agent's answer: a text that ends with a block of JSON.

import { isVariableName } from '../../common/deploying/setup/variables'
import { jsonAnswer, textOf, textsOf } from '../../common/json-answer'
import { isObject } from '../../common/text'
import type { DeployChatMessage } from '../records'
import { type Proposal, proposalIn } from './proposal'

const LONGEST_REPLY = 6000
const LONGEST_SUBJECT = 100
const MOST_VARIABLES = 20

export interface Reply {
  text: string
  kind: 'answer' | 'changed' | 'blocked'
  /** What the agent wants to have changed in the environment's setup. */
  proposal: Proposal
  /** The first line for the message of the commit with the agent's changes. Null: the agent has written none. */
  subject: string | null
  /** Variables that the user has to set. */
  variables: NonNullable<DeployChatMessage['variables']>
  /** Commands that the user has to run on the test host. */
  commands: string[]
}

const KINDS = ['answer', 'changed', 'blocked'] as const

/** `namesSet` has the names of the variables that have a value already. */
export function replyIn(answerText: string, namesSet: ReadonlySet<string>): Reply {
  const answer = jsonAnswer(answerText) ?? {}
  const textBeforeJson = answerText.split('```json', 1)[0]?.trim()
  const variables = (Array.isArray(answer.variables) ? answer.variables : [])
    .filter(isObject)
    .map(({ name, why }) => ({ name: textOf(name) ?? '', why: textOf(why, 300) }))
    .filter(({ name }) => isVariableName(name))
    .filter(({ name }, index, all) => all.findIndex(other => other.name === name) === index)
    .map(variable => ({ ...variable, set: namesSet.has(variable.name) }))
  return {
    text: (textOf(answer.reply, LONGEST_REPLY) ?? textBeforeJson?.slice(0, LONGEST_REPLY)) || '(no answer)',
    kind: KINDS.find(kind => kind === answer.kind) ?? 'answer',
    proposal: proposalIn(answer.setup),
    subject: subjectOf(answer.commit),
    variables: variables.slice(0, MOST_VARIABLES),
    commands: textsOf(answer.commands, 10),
  }
}

const subjectOf = (value: unknown): string | null =>
  textOf(value)?.split('\n', 1)[0]?.slice(0, LONGEST_SUBJECT) ?? null

/** The commit's subject when the agent hasn't written one. */
export const fallbackSubject = (request: string): string =>
  `fix(deploy): ${request.trim().split('\n', 1)[0]}`.slice(0, LONGEST_SUBJECT)
