// The prompts for stage 01's agent.

import { releasesContainer } from '../../../../common/deployments'
import type { Project, Stage } from '../../../session/records'
import { feedbackOf, premiseOf, type Stage01Memory } from './memory'
import type { AnswerItem, ConversationEntry } from './records'

/** The user's approval of the brainstorm, as the conversation shows it. The agent gets `WRITE_SPEC` instead. */
export const APPROVAL_MESSAGE = 'Brainstorm approved — write the SPEC.'

const WRITE_SPEC =
  '/vask:spec The user reviewed and approved .vask/specs/brainstorm.md in Plovin Arbenza. Proceed with the SPEC.'

/** For a project that was made from a repository with code in it. */
const READ_THE_CODE =
  'This repository already holds the product’s code. Read it first, and start from what is there.'

const EXAMPLE = {
  questions: [
    {
      id: 'q1',
      title: 'Primary audience',
      question: 'Who uses this first?',
      kind: 'single',
      options: ['Small clinics', 'Hospitals'],
      other: true,
      optional: false,
    },
  ],
}

const QUESTION_PROTOCOL = [
  'You are running inside Plovin Arbenza, a desktop app that shows your questions to the user as interactive cards.',
  'Whenever you need answers from the user, do this instead of listing the questions in prose:',
  '- Write at most one or two short sentences of context.',
  '- End the message with exactly one fenced code block whose language tag is `plovin-questions`, containing JSON:',
  `  ${JSON.stringify(EXAMPLE)}`,
  '- `kind` is "single" (pick one option), "multiple" (pick any options), "rank" (order every option by priority) or "text" (free answer, no options).',
  '- Set `other` to true to let the user type an answer that is not among the options, and never list "Other" as an option. Set `optional` to true for questions that the user may skip.',
  '- Keep each option short (under ~80 characters). Use at most 8 questions.',
  "The user's answers come back as a numbered list in the next message; skipped questions are marked as skipped.",
].join('\n')

const LANDING_FOCUS = [
  'This project is a landing page: one page that wins customers or signs people up for a waitlist, not a multi-screen product. Steer the brainstorm and the SPEC to what that page needs:',
  '- The offer: what is offered, its value proposition, why now, and the price or what people get for joining the waitlist.',
  '- The audience: who they are, their problem in their own words, and where the visitors come from.',
  '- The call to action: the one thing that visitors are asked to do, what it collects from them, and what happens right after.',
  '- What makes visitors act: the proof, the objections that a FAQ answers, and the metric that says that the page works.',
  '- The SPEC: the page as an ordered list of sections, the hero with its call to action first; a data model of the collected leads alone; integrations only where the call to action needs them; no accounts, dashboards or admin areas unless the user asks for them.',
  'Ask about these points first, and skip questions that only matter to a multi-screen product.',
].join('\n')

export const systemPrompt = (
  { mode }: Pick<Stage, 'mode'>,
  { name, stages }: Pick<Project, 'name' | 'stages'>,
): string =>
  [
    QUESTION_PROTOCOL,
    `The user calls the product “${name}”. Keep that name, unless they ask for another one.`,
    ...(releasesContainer(stages)
      ? ['The product goes live as one container on the user’s own server.']
      : []),
    ...(mode === 'landing' ? [LANDING_FOCUS] : []),
  ].join('\n\n')

const formatAnswers = (items: readonly AnswerItem[]): string =>
  [
    'My answers:',
    '',
    ...items.flatMap(({ question, answer }, index) => [
      `${index + 1}. ${question}`,
      `   ${answer ?? '(skipped)'}`,
    ]),
  ].join('\n')

const changeRequest = (text: string): string =>
  `Change request for .vask/specs/SPEC.md: ${text}\n\nApply it to the SPEC (edit the file in place) and summarize what changed.`

/**
 * All that the user has said and the agent hasn't heard yet. Null: it has heard everything. A new session knows nothing
 * of the earlier ones (`isResumed: false`), so it is told again what was said since the last entry that an agent can
 * begin with.
 */
export function promptOf(record: Stage01Memory, { isResumed }: { isResumed: boolean }): string | null {
  const messages = record.entries.flatMap((entry, index) => {
    const text = textOf(entry)
    return text === null ? [] : { index, text, command: commandFor(record, entry) }
  })
  if (messages.every(({ index }) => index < record.heardCount)) return null

  const lastBeginning = messages.findLast(({ command }) => command)?.index ?? 0
  const firstIndex = isResumed ? record.heardCount : lastBeginning
  return messages
    .filter(({ index }) => index >= firstIndex)
    .map(({ command, text }) => command ?? text)
    .join('\n\n')
}

/** For documents that a power cut has emptied. */
export const writeAgainPrompt = (files: readonly string[]): string =>
  `The computer went off before ${files.join(' and ')} had reached its disk, and nothing is left in there. Write it again as it was.`

/** What the user has said with the entry. Null: it isn't the user's. */
const textOf = (entry: ConversationEntry): string | null => {
  if (entry.kind === 'user') return entry.text
  if (entry.kind === 'answers') return formatAnswers(entry.items)
  return null
}

/**
 * The command that the agent gets for an entry that it can begin with. Null: the entry only goes on with the
 * conversation.
 */
function commandFor(record: Stage01Memory, entry: ConversationEntry): string | null {
  if (entry.kind !== 'user') return null
  const run = record.runs.find(({ number }) => number === entry.runNumber)
  if (feedbackOf(run) === entry.text) return changeRequest(entry.text)
  if (entry.id === record.brainstormApprovalId) return WRITE_SPEC
  const isFirst = entry === record.entries.find(({ kind }) => kind === 'user')
  if (!isFirst) return null
  return [
    `/vask:start ${premiseOf(record.project)}`,
    ...(record.project.source === 'import' ? [READ_THE_CODE] : []),
  ].join('\n\n')
}
