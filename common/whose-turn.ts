// Whose turn it is at a stage, and where nothing goes on, why. Main process, screens and services all ask here, so that the
// lists, the stage's own screen and its notices name the same person.

import type { RunStatus } from './runs'
import type { StageKind } from './stage-kinds'
import { pad2, uncapitalized } from './texts'

export type Halt = 'stopped' | 'not_begun' | 'interrupted' | 'replaced' | 'failed'

interface Ended {
  status: string
  error?: { code: string | null } | null
}

/** Why a run has come to nothing. Null: it has a result, or is on its way to one. */
export function haltOf(run: Ended | null | undefined): Halt | null {
  const { code = null } = run?.error ?? {}
  if (run?.status === 'failed') return code === 'interrupted' ? 'interrupted' : 'failed'
  if (run?.status !== 'canceled') return null
  if (code === 'replaced') return 'replaced'
  // A run that was stopped has the code "canceled", or none.
  return code && code !== 'canceled' ? 'not_begun' : 'stopped'
}

export type WhoseTurn =
  /** An agent works, or begins without a person. */
  | { who: 'agent' }
  /** `does`: "Your answers"; null: their approval. */
  | { who: 'person'; does: string | null; halt: Halt | null }
  | { who: 'time'; at: string }
  /** The stage is done, or others come first. */
  | { who: 'nobody' }

/** The run of these stages waits in the queue until a person begins. To release is to approve. */
const BEGUN_BY_PEOPLE: Partial<Record<StageKind, string | null>> = {
  premise: 'Your go-ahead',
  deploy_production: null,
}

export interface StageSeen {
  status: RunStatus | 'not_started'
  kind?: StageKind | null
  /** What the services were told that a person has to do. */
  waitsFor?: string | null
  /** The computer that works on the newest run, or is about to. When the run is over, an agent there fixes what it has found. */
  device?: string | null
  /** The stage's newest run. */
  run?: Ended | null
  /** Why that run has come to nothing, for who has the stage without its run, as lists do. */
  halt?: Halt
  /** Nothing before it is left to do. */
  isNext?: boolean
}

export function whoseTurn({
  status,
  kind = null,
  waitsFor,
  device,
  run,
  halt,
  isNext,
}: StageSeen): WhoseTurn {
  if (device && status !== 'done') return { who: 'agent' }
  const person: WhoseTurn = { who: 'person', does: waitsFor || null, halt: haltOf(run) ?? halt ?? null }
  switch (status) {
    case 'canceled':
    case 'not_started':
      return isNext ? person : { who: 'nobody' }
    case 'needs_review':
      return { ...person, does: null }
    case 'failed':
      return { ...person, halt: person.halt ?? 'failed' }
    case 'running':
      return waitsFor ? person : { who: 'agent' }
    case 'queued': {
      const does = waitsFor || (kind ? BEGUN_BY_PEOPLE[kind] : undefined)
      return does === undefined ? { who: 'agent' } : { ...person, does }
    }
    // Done, or as only a newer service knows it.
    default:
      return { who: 'nobody' }
  }
}

/** What a stage's own screen knows of it. */
export interface StageShown {
  stage: StageSeen
  run: Ended | null
  /** What this computer does for the stage right now. */
  working: object | null
  /** Another computer that works on the stage. */
  elsewhere: object | null
  /** "Your answers" */
  waits: string | null
  phase?: string
  error?: string | null
  failure?: string | null
  /** For a release. */
  schedule?: { at: string; overdue: boolean } | null
}

/** As this computer sees it: it knows more than the services were told. */
export function turnAt(view: StageShown): WhoseTurn {
  const { stage, run, working, elsewhere, waits, phase, error, failure, schedule } = view
  if (working || elsewhere || phase === 'running') return { who: 'agent' }
  if (schedule && !schedule.overdue && phase === 'scheduled') return { who: 'time', at: schedule.at }
  const halted = (halt: Halt): WhoseTurn => ({ who: 'person', does: waits, halt })

  if (phase === 'interrupted' || failure === 'interrupted') return halted('interrupted')
  if (phase === 'failed') return halted('failed')

  // Another computer may have found out what keeps the stage from beginning.
  const waitsFor = waits ?? (stage.status === 'queued' ? stage.waitsFor : null)
  // `device` doesn't count: `working` and `elsewhere` have told above that no computer is at work.
  const turn = whoseTurn({ ...stage, device: null, waitsFor, run, isNext: waits !== null })
  // The run is open, and nobody is at it: a turn has failed within it, or somebody has left it.
  if (stage.status === 'running' && error) return halted('failed')
  return stage.status === 'running' && turn.who === 'agent' ? halted('interrupted') : turn
}

/** What a person has to do there before anything can be reviewed: "Your answers" */
export const askedIn = (turn: WhoseTurn): string | null => (turn.who === 'person' ? turn.does : null)

/** What an interrupted stage waits for. */
export const CUT_OFF = 'The run was cut off: resume it first.'

/**
 * How lists show it: what waits for a person needs a look, though its run goes on or hasn’t begun, and what an agent mends needs none
 * yet.
 */
export function shownStatus<Status extends StageSeen['status']>(
  stage: StageSeen & { status: Status },
): Status | 'needs_review' | 'running' {
  const { who } = whoseTurn(stage)
  if (stage.status === 'running' || stage.status === 'queued') {
    return who === 'person' ? 'needs_review' : stage.status
  }
  return who === 'agent' ? 'running' : stage.status
}

/** A stage that was cut off has not failed: it can go on from there. */
export function isInterrupted(stage: StageSeen): boolean {
  const turn = whoseTurn(stage)
  return stage.status === 'failed' && turn.who === 'person' && turn.halt === 'interrupted'
}

/** How people see it in lists: as `shownStatus` has it, or as cut off. */
export const standingOf = <Status extends StageSeen['status']>(stage: StageSeen & { status: Status }) =>
  isInterrupted(stage) ? 'interrupted' : shownStatus(stage)

export const askedAt = (stage: StageSeen): string | null => askedIn(whoseTurn(stage))

/** Why nobody else changes what a stage makes now. Null: they may. */
export function whyHeld(stage: StageSeen & { number: number }): string | null {
  if (stage.status !== 'running' && stage.status !== 'queued') return null
  const turn = whoseTurn(stage)
  const does = turn.who === 'person' && `waits for ${uncapitalized(turn.does ?? 'your approval')}`
  return `Stage ${pad2(stage.number)} ${does || 'is working right now'}.`
}

export function whyNoUpload(stage: Parameters<typeof whyHeld>[0]): string | null {
  const why = whyHeld(stage)
  return why && `${why} Upload ${whoseTurn(stage).who === 'person' ? 'after that' : 'once it stops'}.`
}
