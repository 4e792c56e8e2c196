// Tools for talking to the agents of the stages. What a message does depends on the kind of the stage, not on its number, since
// templates number their stages freely.

import { z } from 'zod'
import { fail, type Result } from '../../core/result'
import { driverOf } from '../../pipeline'
import { getProject } from '../../session'
import type { StageKind } from '../../session/records'
import type { TaskMessageInput } from '../../stages/build/phases/records'
import { stageIn } from '../../team'
import { projectId, stageNumber, text } from './fields'
import { answersTo, openQuestions } from './questions'
import { refuseReviewer } from './reviewers'
import { registerAll, tool } from './tool'

type SendMessage = (
  projectId: string,
  message: Partial<TaskMessageInput> & { text: string },
) => Promise<Result<unknown>> | Result<unknown> | undefined

/** How to send a message to the agent of a stage. It does the same as the text field on the stage's screen. */
const SEND_MESSAGE: Partial<Record<StageKind, SendMessage>> = {
  async premise(projectId, { text }) {
    const stage = driverOf('premise')
    const view = await stage?.state(projectId)
    // Once the SPEC is written, a message asks for changes to it. Before, it is a reply in the conversation.
    const isWritten = view?.ok && ['spec_review', 'approved'].includes(view.data.phase)
    return (
      (isWritten ? stage?.requestChanges(projectId, text) : stage?.reply(projectId, text)) ??
      UNSUPPORTED_STAGE
    )
  },
  async features(projectId, { text }) {
    const stage = driverOf('features')
    const view = await stage?.state(projectId)
    return (view?.ok ? stage?.generate(projectId, view.data.inputs, text) : view) ?? UNSUPPORTED_STAGE
  },
  screen_flow: (projectId, { text }) =>
    driverOf('screen_flow')?.generate(projectId, { kind: 'all', feedback: text }),
  phase_breakdown: (projectId, { text }) => driverOf('phase_breakdown')?.generate(projectId, text),
  // The stage itself says which fields are missing. Other tools name its tasks "VASK-1", while it knows them as "1".
  implementation: (projectId, { task, ...message }) =>
    driverOf('implementation')?.send(projectId, {
      ...message,
      task: task?.replace(/^VASK-/i, ''),
    } as TaskMessageInput),
}

const UNSUPPORTED_STAGE = fail(
  'validation_failed',
  'send_stage_message supports stage 01 (reply), stages 02, 04 and 05 (what to change) and stage 06 (task message).',
)

async function kindAt(projectId: string, number: number): Promise<Result<StageKind | null>> {
  const project = await getProject(projectId)
  return project.ok ? { ok: true, data: stageIn(project.data, number)?.kind ?? null } : project
}

export const registerStageTools = registerAll(
  tool({
    name: 'answer_stage_questions',
    title: 'Answer stage questions',
    description:
      'Send answers to the clarifying questions of stage 01 (Premise / Need). get_stages lists the open ones.',
    input: z.object({
      projectId,
      stage: stageNumber.default(1),
      answers: z
        .array(z.object({ id: z.string(), question: z.string().optional(), answer: z.string().nullable() }))
        .min(1),
    }),
    async run({ projectId, stage, answers }) {
      const kind = (await refuseReviewer()) ?? (await kindAt(projectId, stage))
      if (!kind.ok) return kind
      const premise = kind.data === 'premise' && driverOf('premise')
      if (!premise) return fail('validation_failed', 'Only stage 01 takes a question card today.')
      const view = await premise.state(projectId)
      if (!view.ok) return view
      const items = answersTo(openQuestions(view.data.conversation), answers)
      return items.ok ? premise.answer(projectId, items.data) : items
    },
  }),
  tool({
    name: 'send_stage_message',
    title: 'Send stage message',
    description:
      'Talk to the agent of a stage. Stage 01: a free-text reply. Stages 02, 04 and 05: what to change in the result. Stage 06: a change, comment, question or answer on a task (phase, task and mode required).',
    input: z.object({
      projectId,
      stage: stageNumber,
      text,
      phase: z.int().optional(),
      task: z.string().optional(),
      mode: z.enum(['change', 'comment', 'ask', 'answer']).optional(),
    }),
    async run({ projectId, stage, ...message }) {
      const refused = message.mode !== 'comment' && (await refuseReviewer())
      const kind = refused || (await kindAt(projectId, stage))
      if (!kind.ok) return kind
      return (await (kind.data && SEND_MESSAGE[kind.data]?.(projectId, message))) || UNSUPPORTED_STAGE
    },
  }),
)
