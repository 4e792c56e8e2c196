// What every stage remembers of a project while the application runs. After a restart, all of it is read again: from the
// pipeline service, from the repository, and from the files in which this computer notes what it still has to do.

import type { OwnCommit } from '../../../common/own-work'
import { stageOfKind } from '../../../common/stage-kinds'
import { pad2 } from '../../../common/texts'
import type { TakenOver, Work } from '../../core/bridge/stage-view'
import { device } from '../../core/device'
import type { Failure } from '../../core/result'
import type { Checkout, StageTarget } from '../../git'
import type { Artifact, Project, Run, RunLogChunk, Stage, StageKind } from '../../session/records'

/** Work that begins now. The activity is one line for the screens: "Starting…" */
export const workNow = (activity: string): Work => ({ since: new Date().toISOString(), activity })

/** The address of the project's repository, or "owner/name". Empty: it has none. */
export const repositoryOf = ({ facts }: Pick<Project, 'facts'>): string =>
  facts.repositoryUrl || facts.repository || ''

interface SideWork {
  work: Work
  /** Stops it. */
  controller: AbortController
}

export interface StageRecord {
  project: Project
  stage: Stage
  /** Oldest first. */
  runs: Run[]
  /** The iteration that `runs` belong to. Null: they are those of all iterations. */
  iteration: number | null
  /** Null: the project's repository isn't on this computer yet. */
  checkout: Checkout | null
  /** What somebody has committed on the stage's branch themselves: an approval merges it, too. */
  ownCommits: OwnCommit[]
  /** The branch that has them. */
  ownBranch: string
  /** "owner/name" of the project's repository, when GitHub turned out not to have it. */
  missingRepository: string | null
  /** The workspace of the project. The record's work sends its requests there, whichever one the user looks at meanwhile. */
  workspaceId: string | null
  /** The main work. There is only one at a time, and while it lasts, nothing else changes the record. */
  working: Work | null
  /** Stops the main work. */
  controller: AbortController | null
  /**
   * While something is saved or approved. It keeps others out as the main work does, but the screens don't show it as
   * work.
   */
  isLocked: boolean
  /** Work that goes on beside the main work, by its name: a chat, a diagnosis. */
  sideWork: Map<string, SideWork>
  /** The run that the main work has claimed for this computer. Null: none yet, or none any more. */
  drivenRunId: string | null
  /** The run that somebody went on with on another computer, while this one worked on it. */
  takenOver?: TakenOver | null
  /** The number of the last line that was read from the service, for the log of each run, by the run's id. */
  readUpTo: Record<string, number>
  /** The times of the log lines that are in the record already. No two lines have the same one. */
  foldedStamps: Set<string>
  /** The places that lines of this computer have got in the log of their run, by their times. */
  arrivedLines: Map<string, number>
  /** Why the work has ended early, or what it couldn't do. */
  error: Failure | null
}

/** The record of a stage whose agent writes documents with the user. */
export interface Authored extends StageRecord {
  /** What the user has asked for and isn't done yet. */
  step: Step | null
  /** What the agent has said in the turn that goes on. It comes into the log when the turn is over. */
  live: RunLogChunk[]
}

/** The main work goes on, or something is being saved. */
export const isBusy = ({ working, isLocked }: StageRecord): boolean => working !== null || isLocked

/** Any work goes on, side work too. It holds on to the record, so no other may take its place. */
export const isInUse = (record: StageRecord): boolean => isBusy(record) || record.sideWork.size > 0

/** The other computer that works on the newest run. Null: none does, or it is this one. */
export function elsewhereOf(record: Pick<StageRecord, 'runs'>): Run['drive'] {
  const drive = newestRun(record)?.drive
  return drive && drive.device !== device() ? drive : null
}

export const newestRun = ({ runs }: Pick<StageRecord, 'runs'>): Run | null => runs.at(-1) ?? null

/**
 * The stage's file, or null when an earlier iteration has made it: the stage has no result of its own yet then. The
 * newest version may come from another stage, where people have asked their AI teammates to change the file. It is the
 * stage's own all the same.
 */
export const ownFile = ({ runs }: Pick<StageRecord, 'runs'>, artifact: Artifact | null): Artifact | null => {
  const makerId = artifact?.producedByRunId
  const hasMadeIt = ({ id, outputs }: Run) =>
    id === makerId || outputs.some(({ artifactId }) => artifactId === artifact?.id)
  return !makerId || runs.some(hasMadeIt) ? artifact : null
}

/**
 * The stage whose result this one goes on with: the one of that kind, or a stage between the two that still has to be
 * approved. Where no stage of that kind stands before this one, it is the one right before.
 */
export function upstreamOf(
  { project, stage }: Pick<StageRecord, 'project' | 'stage'>,
  kind: StageKind,
): Stage | null {
  const stageOfThatKind = stageOfKind(project.stages, kind)
  const earlierStages = project.stages.filter(({ number }) => number < stage.number)
  if (!stageOfThatKind || !earlierStages.includes(stageOfThatKind)) return earlierStages.at(-1) ?? null
  if (stageOfThatKind.status !== 'done') return stageOfThatKind

  const unapproved = earlierStages.find(
    ({ number, status }) => number > stageOfThatKind.number && status !== 'done',
  )
  return unapproved ?? stageOfThatKind
}

/** What git has to know to find the stage's branch. Only for a record whose repository has been cloned. */
export function targetOf({ project, stage, checkout }: StageRecord): StageTarget {
  if (!checkout) throw new Error('The project has no checkout here.')
  return { project, stage, checkout }
}

export { pad2 }

/** Something that the user has asked a stage's agent for. It lies on disk until it is done. */
export interface Step {
  /** Inputs of the run, when a new one is started for this step. */
  params: Record<string, unknown>
  /** What the user has said. It waits here for the run, whose log it goes into. */
  lines: RunLogChunk[]
  /** The number of the run in which the step is done. Null: it has none yet. */
  run: number | null
  /** The number of the newest run that was over when the step was asked for. 0: there was none. */
  after: number
  /** Why the step stands still. Null: it goes on, or waits for its turn. */
  error: Failure | null
  /** The path of a file on this computer that the step needs. The service never hears of it. */
  file?: string
}
