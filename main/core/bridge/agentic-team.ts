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

export const AgenticTeamChannels = {
  overview: 'agentic-team:overview',
  presets: 'agentic-team:presets',
  create: 'agentic-team:create',
  update: 'agentic-team:update',
  remove: 'agentic-team:remove',
  pause: 'agentic-team:pause',
  resume: 'agentic-team:resume',
  assign: 'agentic-team:assign',
  patchAssignment: 'agentic-team:patch-assignment',
  nudge: 'agentic-team:nudge',
  thread: 'agentic-team:thread',
  send: 'agentic-team:send',
  talk: 'agentic-team:talk',
  inReview: 'agentic-team:in-review',
  approve: 'agentic-team:approve',
  resetTalk: 'agentic-team:reset-talk',
  speak: 'agentic-team:speak',
  activity: 'agentic-team:activity',
} as const

export interface AgenticTeamRequests {
  'agentic-team:overview': () => Result<AgenticTeamOverview>
  'agentic-team:presets': () => Result<TeammatePreset[]>
  'agentic-team:create': (input: TeammateInput) => Result<Teammate>
  'agentic-team:update': (teammateId: string, patch: Partial<TeammateInput>) => Result<Teammate>
  'agentic-team:remove': (teammateId: string) => Result<unknown>
  'agentic-team:pause': (teammateId: string) => Result<unknown>
  'agentic-team:resume': (teammateId: string) => Result<unknown>
  'agentic-team:assign': (input: AssignmentInput) => Result<Assignment>
  'agentic-team:patch-assignment': (assignmentId: string, patch: AssignmentPatch) => Result<unknown>
  'agentic-team:nudge': (assignmentId: string) => Result<unknown>
  'agentic-team:thread': (teammateId: string) => Result<TalkThread>
  'agentic-team:send': (teammateId: string, text: string) => Result<unknown>
  'agentic-team:talk': (teammateId: string, text: string) => Result<TalkThread>
  /** The number of the teammate's stage while it can be approved. */
  'agentic-team:in-review': (teammateId: string) => Result<number | null>
  /** Asks the user to confirm the approval of that stage. */
  'agentic-team:approve': (teammateId: string) => Result<unknown>
  'agentic-team:reset-talk': (teammateId: string) => Result<TalkThread>
  'agentic-team:speak': (text: string) => Result<SpeechClip>
}

export interface AgenticTeamPushes {
  'agentic-team:activity': (event: { teammateId: string; activity: TalkActivity }) => void
}
