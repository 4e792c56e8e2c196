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

/** The turn that works on a task now. */
export interface LiveTurn {
  phase: number
  task: string
  /** Hands a message to the agent while it works; null when it takes none. */
  say: ((message: TaskMessage) => boolean) | null
}

/** What didn't work with git or GitHub. */
export type GitTrouble = 'push' | 'open' | 'read' | 'stash' | 'offline'

export interface Stage06Memory extends StageRecord {
  working: Stage06Working | null
  /** The stage that must be approved before anything is built: the build plan, or without one the stage before this one. */
  upstream: Stage | null
  /** In the order of their numbers. */
  phases: PhaseRow[]
  /** The phase whose tasks mend what later stages have found. Null: nothing was sent back. */
  fixes: Phase | null
  /** All events of the log, oldest first. */
  events: LoggedEvent[]
  /** "owner/name" */
  github: string | null
  /** The base branch. */
  base: string
  settings: Stage06Settings
  options: Stage06Options
  /** The user has asked for a pause: the work ends after the task under way. */
  pausing: boolean
  focus: Focus | null
  /** Follows the turn under way. */
  tracker: TurnTracker | null
  /** The terminal of what is in focus, when no turn is under way. */
  focusLines: TrackerLine[]
  model: string | null
  /** An error of git or GitHub that doesn't stop the work. */
  gitError: string | null
  /** What `gitError` is about: once that works again, the error is forgotten. */
  gitTrouble: GitTrouble | null
  recovery: Recovery | null
  /** The work has stopped because it conflicts with what others have pushed. */
  isInConflict: boolean
  /** The user has to say which of their uncommitted files belong to what they have mended by hand. */
  asksForFiles: boolean
  waiting: Waiting | null
  /** A review that is put aside while a question is open. */
  reviewAfterAnswer: Waiting | null
  live: LiveTurn | null
  /** The run whose fixes were begun here once already: they don't begin by themselves again. Null: none. */
  triedReturnRunId: string | null
  /** What the turns of these fixes have cost: no phase counts them. */
  returnCostUsd: number
  /** The timer that looks at the pull request next. */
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
  asksForFiles: false,
  waiting: null,
  reviewAfterAnswer: null,
  live: null,
  triedReturnRunId: null,
  returnCostUsd: 0,
  monitor: null,
})

/** Takes what this stage needs from its project, whenever that was read. */
export function takeArtifacts(record: Stage06Memory): void {
  const { project, stage } = record
  const stageBefore = project.stages.find(({ number }) => number === stage.number - 1)
  record.upstream = plannerOf(project, stage) ?? stageBefore ?? null
  record.base ||= project.facts.branch
}

/** The stage that plans the build phases. Null when the template has none before this one. */
export function plannerOf({ stages }: Pick<Project, 'stages'>, { number }: Stage): Stage | null {
  const planner = stageOfKind(stages, 'phase_breakdown')
  return planner && planner.number < number ? planner : null
}
