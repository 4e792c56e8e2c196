// What every stage driver remembers of a project's stage while the application runs. All of it can be read again from
// the pipeline service, the repository, and what this computer still has to do (steps.ts).

import type { Checkout, StageTarget } from '../../git'
import type { Project, Run, RunLogChunk, Stage } from '../../session/records'
import type { Step } from './steps'

/** A piece of work under way, as the screens show it. */
export interface Work {
  since: string
  /** One line: "Cloning acme/shop…" */
  activity: string
}

export const workNow = (activity: string): Work => ({ since: new Date().toISOString(), activity })

export interface StageRecord {
  project: Project
  stage: Stage
  /** Oldest first. */
  runs: Run[]
  /** Whose runs have been read; null: those of all iterations. */
  iteration: number | null
  checkout: Checkout | null
  /** "owner/name" of a repository that GitHub doesn't have. */
  missingRepository: string | null
  /** Where all work of the record is done, whichever workspace the user looks at meanwhile. */
  workspaceId: string | null
  working: Work | null
  /** A save or an approval keeps others out without being shown as work. */
  held: boolean
  controller: AbortController | null
  /** The user's edits on their way into the log. Never rejects. */
  writes: Promise<unknown>
  error: string | null
}

/** Of a stage whose agent writes documents with the user. */
export interface Authored extends StageRecord {
  /** What was asked for and isn't done. */
  step: Step | null
  /** What the agent has said in the turn under way. */
  live: RunLogChunk[]
}

export const isBusy = ({ working, held }: StageRecord): boolean => working !== null || held

export const newestRun = ({ runs }: Pick<StageRecord, 'runs'>): Run | null => runs.at(-1) ?? null

/** For git. */
export function targetOf({ project, stage, checkout }: StageRecord): StageTarget {
  if (!checkout) throw new Error('The project has no checkout here.')
  return { project, stage, checkout }
}

export const pad2 = (number: number): string => String(number).padStart(2, '0')
