// What the screens are shown of every stage, whichever its kind.

import type { OwnCommit } from '../../../common/own-work'
import type { FailureKind } from '../../../common/runs'
import type { Run, Stage } from '../../session/records'
import type { WayOn } from '../result'

/** A piece of work under way. */
export interface Work {
  since: string
  /** One line: "Cloning acme/shop…" */
  activity: string
  /** The work as a whole, for the question at quit: `activity` may only tell of a detail. */
  whole?: string
  /** How long stopping it may take, when something must be put in order first. Without it, a few seconds. */
  windDownMs?: number
  /** Nothing is lost when the application ends meanwhile: nobody is asked because of it. */
  harmless?: true
}

/** Another computer has gone on with a run that this one worked on. */
export interface TakenOver {
  run: string
  /** Member id of the person there, who may be this user. Null: their work was over before this computer could ask who it was. */
  by: string | null
  at: string
}

export interface StageView {
  projectId: string
  stage: Stage
  /** The newest run. Null: the stage has none yet. */
  run: Run | null
  /** What this computer does for the stage right now. */
  working: Work | null
  /** Another computer that works on the newest run, and when it was last heard of. */
  elsewhere: Run['drive'] | null
  /** Somebody went on with the newest run on another computer, while this one worked on it. */
  takenOver?: TakenOver
  /** The project's pipeline is paused, and the stage can't go on without a new run, which the service refuses meanwhile. */
  pipelinePaused?: true
  /** The screen on which the user can mend what has gone wrong in the stage's work. */
  way: WayOn | null
  /** What the stage waits for from a person: "Your answers" */
  waits: string | null
  /**
   * What a click on "Approve" would approve. The mark goes back with the click, so that nothing newer is approved.
   * `ownCommits`: what somebody has committed on the stage's branch themselves. `place`: where they can undo it.
   * `ownWork`: the same in sentences, where this computer has no clone to look into.
   */
  approves: {
    what: string
    mark: string
    ownCommits?: OwnCommit[]
    ownWork?: readonly string[]
    place?: { folder: string; branch: string }
  } | null
}

/** What the screens are shown of a stage whose agent makes documents. */
export interface AuthoredView extends StageView {
  projectName: string
  /** The newest first. */
  runs: Run[]
  /** The model of the agent's last session, as people are shown it. */
  model: string | null
  /** What the newest run has cost, in US dollars. */
  costUsd: number
  /** The folder with the clone, as people are shown it: "~/Plovin/shop" */
  checkout: string | null
  /** "owner/name" */
  repository: string | null
  error: string | null
  /** "interrupted": the application ended during the run. */
  failure: FailureKind | 'interrupted' | null
  /** "owner/name" of a repository that GitHub doesn't have. */
  missingRepository: string | null
}
