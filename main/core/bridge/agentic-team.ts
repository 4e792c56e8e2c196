// AI teammates: who they are, what they are assigned to, and talking with them.

import type {
  AgenticTeamOverview,
  Assignment,
  AssignmentInput,
  AssignmentPatch,
  SpeechClip,
  TalkActivity,
  TalkThread,
  Teammate,
  TeammateInput,
  TeammatePreset,
} from '../../team/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

export const AgenticTeamChannels = channels('agentic-team:', {
  overview: ask<() => Result<AgenticTeamOverview>>(),
  presets: ask<() => Result<TeammatePreset[]>>(),
  create: ask<(input: TeammateInput) => Result<Teammate>>(),
  update: ask<(teammateId: string, patch: Partial<TeammateInput>) => Result<Teammate>>(),
  remove: ask<(teammateId: string) => Result<unknown>>(),
  pause: ask<(teammateId: string) => Result<unknown>>(),
  resume: ask<(teammateId: string) => Result<unknown>>(),
  assign: ask<(input: AssignmentInput) => Result<Assignment>>(),
  patchAssignment: ask<(assignmentId: string, patch: AssignmentPatch) => Result<unknown>>(),
  /** Has the person whom the assignment waits for told once more. */
  nudge: ask<(assignmentId: string) => Result<unknown>>(),
  /** What was said so far. The whole workspace shares the conversation with a teammate. */
  thread: ask<(teammateId: string) => Result<TalkThread>>(),
  /** Only writes a message into the conversation. With `talk`, the teammate also answers it. */
  send: ask<(teammateId: string, text: string) => Result<unknown>>(),
  talk: ask<(teammateId: string, text: string) => Result<TalkThread>>(),
  /** The number of the teammate's stage while it can be approved. */
  inReview: ask<(teammateId: string) => Result<number | null>>(),
  /** Asks the user to confirm the approval of that stage. */
  approve: ask<(teammateId: string) => Result<unknown>>(),
  /** Empties the conversation. The teammate remembers nothing of it. */
  resetTalk: ask<(teammateId: string) => Result<TalkThread>>(),
  /** Reads a text aloud: the answer is the sound. */
  speak: ask<(text: string) => Result<SpeechClip>>(),
  /** What a teammate does until it has answered a `talk`. */
  activity: news<(event: { teammateId: string; activity: TalkActivity }) => void>(),
})
