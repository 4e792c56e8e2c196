// Tools for the AI teammates of the workspace.

import { z } from 'zod'
import { ok, type Result } from '../../core/result'
import { crewOverview, giveWork, talkTurn, teammateThread } from '../../team'
import type { TalkThread } from '../../team/records'
import { text } from './fields'
import { newestThatFit } from './run-log'
import { registerAll, tool } from './tool'

/** Only the newest messages, as some clients refuse long answers. */
async function newestMessages(thread: Promise<Result<TalkThread>>): Promise<Result<TalkThread>> {
  const answer = await thread
  return answer.ok ? ok({ messages: newestThatFit(answer.data.messages) }) : answer
}

export const registerTeamTools = registerAll(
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
    // A message from another program never leads to an approval, whatever it says: only what a person writes in the window does.
    run: ({ teammateId, text }, { signal }) => newestMessages(talkTurn(teammateId, text, { signal })),
  }),
  tool({
    name: 'get_teammate_thread',
    title: 'Get teammate thread',
    description: 'The Talk thread of a teammate: its newest messages.',
    input: z.object({ teammateId: text }),
    readOnly: true,
    run: ({ teammateId }) => newestMessages(teammateThread(teammateId)),
  }),
)
