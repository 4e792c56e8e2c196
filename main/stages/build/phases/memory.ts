// What stage 06 remembers of a project while the application runs.

import { stageOfKind } from '../../../../common/stage-kinds'
import type { TurnTracker } from '../../../agents'
import type { Phase, Project, Stage } from '../../../session/records'
import type { StageRecord } from '../../common/record'
import type {
  Focus,
  LoggedEvent,
  PhaseRow,
  Recovery,
  Stage06Options,
  Stage06Settings,
  Stage06Working,
  TaskMessage,
  TrackerLine,
  Waiting,
} from './records'

/** A task's turn under way. */
export interface LiveTurn {
  phase: number
  task: string
  /** Hands a message to the agent while it works; null when it takes none. */
  say: ((message: TaskMessage) => boolean) | null
}

export type GitTrouble = 'push' | 'open' | 'read' | 'stash' | 'offline'

export interface Stage06Memory extends StageRecord {
  working: Stage06Working | null
  /** The stage that must be approved before: the build plan, or else the one before. */
  upstream: Stage | null
  /** By number, without the one that mends what later stages have found. */
  phases: PhaseRow[]
  fixes: Phase | null
  /** In the order of the log. */
  events: LoggedEvent[]
  /** "owner/name" */
  github: string | null
  /** The base branch. */
  base: string
  settings: Stage06Settings
  options: Stage06Options
  /** The work ends after the task under way. */
  pausing: boolean
  focus: Focus | null
  /** Follows the turn under way. */
  tracker: TurnTracker | null
  /** The terminal of what is in focus, when no turn is under way. */
  focusLines: TrackerLine[]
  model: string | null
  gitError: string | null
  /** What it is about: it is forgotten once that works again. */
  gitTrouble: GitTrouble | null
  recovery: Recovery | null
  /** The build has stopped since what others have pushed conflicts with it. */
  isInConflict: boolean
  waiting: Waiting | null
  /** A review that is put aside while a question is open. */
  reviewAfterAnswer: Waiting | null
  live: LiveTurn | null
  /** The round of fixes for the queued run has begun by itself. */
  returnTried: boolean
  returnCostUsd: number
  /** When the pull request is looked at next. */
  monitor: NodeJS.Timeout | null
}

export const blank = (): Omit<Stage06Memory, keyof StageRecord> => ({
  upstream: null,
  phases: [],
  fixes: null,
  events: [],
  github: null,
  base: '',
  settings: { draftPullRequests: false, requireGreenChecks: false },
  options: { stopAfterTask: false },
  pausing: false,
  focus: null,
  tracker: null,
  focusLines: [],
  model: null,
  gitError: null,
  gitTrouble: null,
  recovery: null,
  isInConflict: false,
  waiting: null,
  reviewAfterAnswer: null,
  live: null,
  returnTried: false,
  returnCostUsd: 0,
  monitor: null,
})

/** Taken from the project, also when that is read again. */
export function place(record: Stage06Memory): void {
  const { project, stage } = record
  record.upstream =
    plannerOf(project, stage) ?? project.stages.find(({ number }) => number === stage.number - 1) ?? null
  record.base ||= project.facts.branch
}

/** The stage that plans the phases, when the template has it before this one. */
export function plannerOf({ stages }: Pick<Project, 'stages'>, { number }: Stage): Stage | null {
  const planner = stageOfKind(stages, 'phase_breakdown')
  return planner && planner.number < number ? planner : null
}
