// The people of a workspace: who is there, and what they work on.

import type { Role } from '../../../common/roles'
import type { Halt } from '../../../common/whose-turn'
import type { StageKind, StageStatus } from '../../session/records'

export type PresenceStatus = 'active' | 'idle' | 'offline'

/**
 * What the user works on, as the others in the workspace see it: what is on the screen, or was there before they looked at something else.
 */
export interface PresenceReport {
  projectId: string | null
  stageNumber: number | null
  activity: string | null
}

export interface TeamOverview {
  workspace: { name: string }
  members: TeamMember[]
  projects: TeamProject[]
  summary: { members: number; activeNow: number; projectsInMotion: number; waitingOnHuman: number }
}

export interface TeamProject {
  id: string
  name: string
  repository: string
  stages: {
    number: number
    name: string
    kind: StageKind
    status: StageStatus
    /** The members who work on the stage. */
    memberIds: string[]
    /** Why its newest run has come to nothing. */
    halt?: Halt
  }[]
}

export interface TeamMember {
  id: string
  displayName: string
  email: string
  role: Role
  isOwner: boolean
  isYou: boolean
  presence: { status: PresenceStatus }
  lastActivityAt: string | null
  /** What the member works on. Null: they have no project open. */
  work: MemberWork | null
}

export interface MemberWork {
  projectId: string
  projectName: string
  repository: string
  /** Null, as the stage's name and status: they are at none of the project's stages. */
  stageNumber: number | null
  stageName: string | null
  stageStatus: StageStatus | null
  /** Why the stage's newest run has come to nothing. */
  halt?: Halt
  activity: string | null
}
