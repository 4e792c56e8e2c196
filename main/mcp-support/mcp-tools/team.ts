// The AI teammates of the workspace.

import { z } from 'zod'
import { ok, type Result } from '../../core/result'
import { crewOverview, giveWork, talkTurn, teammateThread } from '../../team'
import type { TalkThread } from '../../team/records'
import { text } from './fields'
import { newestOf } from './run-log'
import { registering, tool } from './tool'

/** As much of it as every client takes. */
async function newest(thread: Promise<Result<TalkThread>>): Promise<Result<TalkThread>> {
  const told = await thread
  return told.ok ? ok({ messages: newestOf(told.data.messages) }) : told
}

export const registerTeamTools = registering(
  tool({
    name: 'team_overview',
    title: 'Agentic team overview',
    description: 'The named AI teammates of this workspace, their assignments and board.',
    readOnly: true,
    run: () => crewOverview(),
  }),
  tool({
    name: 'assign_work',
    title: 'Assign work',
    description: 'Give a teammate a stage of a project.',
    input: z.object({
      teammateId: text,
      projectId: text,
      stageNumber: z.int().min(1),
      title: z.string().optional(),
    }),
    run: work => giveWork(work),
  }),
  tool({
    name: 'talk_to_teammate',
    title: 'Talk to teammate',
    description:
      'Send a message in the teammate’s Talk thread and wait for the reply. The teammate never approves a gate.',
    input: z.object({ teammateId: text, text }),
    // Nobody at the window has said it, so no words in it lead to an approval.
    run: ({ teammateId, text }, { signal }) => newest(talkTurn(teammateId, text, { signal })),
  }),
  tool({
    name: 'get_teammate_thread',
    title: 'Get teammate thread',
    description: 'The Talk thread of a teammate: its newest messages.',
    input: z.object({ teammateId: text }),
    readOnly: true,
    run: ({ teammateId }) => newest(teammateThread(teammateId)),
  }),
)
