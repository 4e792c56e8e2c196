// What every stage driver remembers of a project's stage while the application runs. All of it can be read again from
// the pipeline service, the repository, and what this computer still has to do.

import type { OwnCommit } from '../../../common/repositories'
import { stageOfKind } from '../../../common/stage-kinds'
import { pad2 } from '../../../common/texts'
import type { TakenOver, Work } from '../../core/bridge/stage-view'
import { device } from '../../core/device'
import type { Failure } from '../../core/result'
import type { Checkout, StageTarget } from '../../git'
import type { Artifact, Project, Run, RunLogChunk, Stage, StageKind } from '../../session/records'

export const workNow = (activity: string): Work => ({ since: new Date().toISOString(), activity })

/** As git and GitHub are asked for it. */
export const repositoryOf = ({ facts }: Pick<Project, 'facts'>): string =>
  facts.repositoryUrl || facts.repository || ''

/** Work that goes on. */
interface UnderWay {
  work: Work
  controller: AbortController
}

export interface StageRecord {
  project: Project
  stage: Stage
  /** Oldest first. */
  runs: Run[]
  /** Whose runs have been read; null: those of all iterations. */
  iteration: number | null
  checkout: Checkout | null
  /** What somebody has committed on the stage's branch themselves: an approval merges it, too. */
  ownCommits: OwnCommit[]
  /** "owner/name" of a repository that GitHub doesn't have. */
  missingRepository: string | null
  /** Where all work of the record is done, whichever workspace the user looks at meanwhile. */
  workspaceId: string | null
  /** The main work. One at a time, and while it lasts, nothing else changes the record. */
  working: Work | null
  controller: AbortController | null
  /** A save or an approval keeps others out without being shown as work. */
  held: boolean
  /** Work beside the main work, by its name: a chat, a diagnosis. */
  beside: Map<string, UnderWay>
  /** The run that this computer works on. */
  driving: string | null
  /** The run that somebody went on with on another computer, while this one worked on it. */
  takenOver?: TakenOver | null
  /** How far each run's log has been read, by its id. */
  read: Record<string, number>
  /** The times of the lines that are in the record. */
  seen: Set<string>
  /** Why the work has ended early, or what it couldn't do. */
  error: Failure | null
}

/** The record of a stage whose agent writes documents with the user. */
export interface Authored extends StageRecord {
  /** What was asked for and isn't done. */
  step: Step | null
  /** What the agent has said in the turn under way. */
  live: RunLogChunk[]
}

export const isBusy = ({ working, held }: StageRecord): boolean => working !== null || held

/** Somebody holds the record, so it must stay as it is. */
export const isInUse = (record: StageRecord): boolean => isBusy(record) || record.beside.size > 0

/** Another computer that works on the newest run. What this one has left behind after a crash isn't work. */
export function elsewhereOf(record: Pick<StageRecord, 'runs'>): Run['drive'] {
  const drive = newestRun(record)?.drive
  return drive && drive.device !== device() ? drive : null
}

export const newestRun = ({ runs }: Pick<StageRecord, 'runs'>): Run | null => runs.at(-1) ?? null

/**
 * The file, unless an earlier iteration has made it: the stage goes on with that one, and has no result of its own yet.
 * Its newest version may come from another stage: there, too, people ask their teammates to change it.
 */
export const ownFile = ({ runs }: Pick<StageRecord, 'runs'>, artifact: Artifact | null): Artifact | null => {
  const maker = artifact?.producedByRunId
  const isOwn = ({ id, outputs }: Run) =>
    id === maker || outputs.some(({ artifactId }) => artifactId === artifact?.id)
  return !maker || runs.some(isOwn) ? artifact : null
}

/**
 * Whose result the stage goes on with: that of this kind, or a stage behind it that still has to be approved. Where the template has
 * none of this kind before it, whichever stands there.
 */
export function upstreamOf(
  { project, stage }: Pick<StageRecord, 'project' | 'stage'>,
  kind: StageKind,
): Stage | null {
  const wanted = stageOfKind(project.stages, kind)
  const before = project.stages.filter(({ number }) => number < stage.number)
  if (!wanted || !before.includes(wanted)) return before.at(-1) ?? null
  if (wanted.status !== 'done') return wanted
  return before.find(({ number, status }) => number > wanted.number && status !== 'done') ?? wanted
}

/** For git. */
export function targetOf({ project, stage, checkout }: StageRecord): StageTarget {
  if (!checkout) throw new Error('The project has no checkout here.')
  return { project, stage, checkout }
}

export { pad2 }

export interface Step {
  /** For the run, when a new one is started for this step. */
  params: Record<string, unknown>
  /** For the run's log, which can't have them before there is a run. */
  lines: RunLogChunk[]
  /** The number of the run that it works in. */
  run: number | null
  /** The newest run that was over when it was asked for. */
  after: number
  /** Why it stands still. */
  error: Failure | null
  /** The path of a file that it needs. The service never hears of it. */
  file?: string
}
