// The AI teammates of the workspace.

import { z } from 'zod'
import { crewOverview, giveWork, talkTurn, teammateThread } from '../../team'
import { text } from './fields'
import { registering, tool } from './tool'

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
    run: ({ teammateId, text }, { signal }) => talkTurn(teammateId, text, { signal }),
  }),
  tool({
    name: 'get_teammate_thread',
    title: 'Get teammate thread',
    description: 'The Talk thread of a teammate.',
    input: z.object({ teammateId: text }),
    readOnly: true,
    run: ({ teammateId }) => teammateThread(teammateId),
  }),
)
