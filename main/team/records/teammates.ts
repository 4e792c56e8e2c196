// AI teammates, their work, and the conversations with them.

import type { WaitsFor } from '../../../common/waits-for'

export interface Skill {
  name: string
  body: string
}

/** A model from which people make a new teammate. */
export interface TeammatePreset {
  preset: string
  label: string
  description: string
  roleTitle: string
  name: string
  prompt: string
  skills: Skill[]
  owns: StagesOwned
  tools: string[]
}

/** The stages that a teammate sees to, by their numbers. */
export type StagesOwned = 'all' | number[]

export interface Teammate {
  id: string
  name: string
  roleTitle: string
  preset: string
  status: 'idle' | 'working' | 'waiting'
  paused: boolean
  owns: StagesOwned
  tools: string[]
  prompt: string
  skills: Skill[]
  pairedMemberName: string | null
  pairedMemberId: string | null
  createdAt: string
  /** The main button of the teammate's card. */
  primaryAction: 'pause' | 'open_run' | 'assign' | 'nudge' | 'open_tool' | 'open_spec'
  assignment: TeammateAssignment | null
}

/** The work of a teammate, as its card shows it. */
export interface TeammateAssignment {
  id: string
  /** What the teammate does. While it waits, what it waits for. */
  text: string
  projectId: string
  projectName: string
  stageNumber: number
  stageName: string
  runId: string | null
  pairedWith: string | null
}

export type AssignmentStatus = 'queued' | 'working' | 'waiting_on_human' | 'done'

export interface Assignment {
  id: string
  teammateId: string
  teammateName: string
  projectId: string
  projectName: string
  stageNumber: number
  stageName: string
  title: string
  status: AssignmentStatus
  waitingReason: string | null
  /** What the assignment waits for. Null: it doesn't wait. */
  waitsFor: WaitsFor | null
  runId: string | null
  lastNudgedAt: string | null
  pairedMemberName: string | null
  /** Id of the member who gave the work. It runs on a computer of theirs. Null: nobody knows any more. */
  memberId: string | null
  /** When the work was last given: that can happen several times. */
  assignedAt: string
  /** The stage's newest run when the work was given. If that run was stopped, it was stopped before, and doesn't count. */
  afterRunId: string | null
  /** When the present wait began. Null: it doesn't wait. */
  waitingSince: string | null
}

export type TeammateInput = Pick<
  Teammate,
  'preset' | 'roleTitle' | 'name' | 'prompt' | 'skills' | 'owns' | 'tools' | 'pairedMemberId'
>

export interface AssignmentInput {
  teammateId: string
  projectId: string
  stageNumber: number
  title?: string
  status?: AssignmentStatus
  /** "auto": no person has given the work. Then it is refused if the stage is done, or has a newer run than `afterRunId`. */
  trigger?: 'user' | 'auto'
  afterRunId?: string | null
}

export type AssignmentPatch = Partial<Pick<Assignment, 'status' | 'runId' | 'waitingReason' | 'waitsFor'>>

export interface AgenticTeamOverview {
  workspace: { name: string }
  teammates: Teammate[]
  assignments: Assignment[]
  board: Record<'working' | 'waitingOnHuman' | 'queued' | 'doneToday', Assignment[]>
  summary: { teammates: number; workingNow: number; waitingOnHuman: number; idle: number }
}

export interface TalkThread {
  messages: TalkThreadMessage[]
}
export interface TalkThreadMessage {
  id: string
  threadId: string
  author: 'user' | 'teammate'
  authorId: string
  text: string
  /** Id of the user's message that a teammate answers. The answer comes from the computer of the member who wrote that message. */
  answers?: string | null
  createdAt: string
}

/** What a teammate does while it answers. */
export type TalkActivity = { phase: 'thinking' | 'writing' } | { phase: 'tool'; summary: string }

export interface SpeechClip {
  /** "audio/mpeg" */
  mime: string
  /** The sound itself, in Base64. */
  audio: string
  model: string
}
