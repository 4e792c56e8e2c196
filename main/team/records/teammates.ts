// AI teammates, what they are on, and what is said with them.

import type { WaitsFor } from '../../../common/waits-for'

export interface Skill {
  name: string
  body: string
}

/** What a teammate is made from. */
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
  /** What its card offers. */
  primaryAction: 'pause' | 'open_run' | 'assign' | 'nudge' | 'open_tool' | 'open_spec'
  assignment: TeammateAssignment | null
}

/** What a teammate is on, as its card shows it. */
export interface TeammateAssignment {
  id: string
  /** What it is on; while it waits, what for. */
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
  /** What is decided by; null while it doesn't wait. Missing: an older service can't tell. */
  waitsFor?: WaitsFor | null
  runId: string | null
  lastNudgedAt: string | null
  pairedMemberName: string | null
  /** Who gave the work: it runs on a computer of theirs. Null: nobody can tell any more. */
  memberId: string | null
  /** When it was given the last time. */
  assignedAt: string
  /** The stage's newest run at that time: if that one was stopped, the work was given again since. */
  afterRunId: string | null
  /** Another time whenever it waits for something new. Null while it doesn't wait. */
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
  /** "auto": nobody has asked for it. Then it is refused when the stage has gone on behind `afterRunId`. */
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
  /** For a teammate's words, the message that they answer. They come from the computer of whoever wrote that. */
  answers?: string | null
  createdAt: string
}

/** What a teammate does while it answers. */
export type TalkActivity = { phase: 'thinking' | 'writing' } | { phase: 'tool'; summary: string }

export interface SpeechClip {
  /** "audio/mpeg" */
  mime: string
  /** In Base64. */
  audio: string
  model: string
}
