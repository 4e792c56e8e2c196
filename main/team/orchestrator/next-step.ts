// How the work of an AI teammate follows its stage: one rule, from what is known of both. Nothing is tried twice by itself:
// what has failed or was stopped waits for a person.

import { waitsForInWords } from '../../../common/older-words'
import { GONE_MS } from '../../../common/runs'
import { ownsStage } from '../../../common/stage-kinds'
import { uncapitalized } from '../../../common/texts'
import { toolName } from '../../../common/tools'
import type { WaitsFor } from '../../../common/waits-for'
import type { WayOn } from '../../../common/way-on'
import { type Lack, lackText } from '../../../common/who-can'
import { askedIn, haltOf, type WhoseTurn } from '../../../common/whose-turn'
import type { Project, Run, Stage } from '../../session/records'
import { clip } from '../notices'
import type { Assignment, AssignmentPatch, Teammate } from '../records'
import { isOrchestrator } from '../teammates'

export interface Situation {
  assignment: Assignment
  stage: Stage
  /** The newest run, unless the stage has forgotten it: that one says nothing about it any more. */
  run: Run | null
  /** The first stage that isn't done. Only that one may begin. */
  isNext: boolean
  /** The project is, or the teammate. */
  isPaused: boolean
  /** The work was given here: it runs on a computer of whoever gave it. */
  isOurs: boolean
  /** The teammate is at work on another stage. */
  isBusy: boolean
  /** The stage can begin without a person. */
  hasStarter: boolean
  /** Why nobody on this computer can do the stage's work now. */
  lack: Lack | null
  /** How the stage stands on this computer; null: nobody here has looked at it. */
  onThisComputer: { isWorking: boolean; turn: WhoseTurn } | null
  /** The stage was asked to go on, and didn't. */
  wasTriedEnough: boolean
}

export type Step =
  /** A new run for the teammate. */
  | { do: 'start' }
  /** The run is there, and nobody works on it. */
  | { do: 'take up' }
  /** `later`: only if it still is so at the next look. It may be about to change. */
  | { do: 'note'; change: AssignmentPatch; later?: true }

/** What agents have named may be of any length, and the service refuses what is too long. */
const LONGEST_REASON = 500

interface Wait {
  waitsFor: WaitsFor
  waitingReason: string
}

const atStage = (waitingReason: string): Wait => ({ waitsFor: 'stage', waitingReason })

const REVIEW = atStage('Waiting on a human to review and approve.')
const FAILED = atStage('The stage failed — a human needs to look.')
const STANDS_STILL = atStage('The work stands still — a human needs to look.')
const OPEN_STAGE = atStage('Open the stage to start it.')
const COMPUTER_GONE: Wait = {
  waitsFor: 'assignment',
  waitingReason:
    'The computer that works on it isn’t heard of any more. Assign it again to go on with it here.',
}
const STOPPED: Wait = {
  waitsFor: 'assignment',
  waitingReason: 'Somebody stopped this stage. Assign it again to go on.',
}

/** What has kept the stage from beginning is said as it is: only its mending helps. */
export const untilMended = ({ message, way }: { message: string; way?: WayOn | null }): Wait => ({
  waitsFor: way?.open === 'integrations' ? 'repair' : 'stage',
  waitingReason: message,
})

const untilConnected = (lack: Lack): Wait => ({
  waitsFor: 'connections',
  waitingReason:
    lack.why === 'not_connected' ? `Connect ${toolName(lack.toolId)} in Integrations.` : lackText(lack),
})

const waitsForOf = ({ status, waitsFor, waitingReason }: Assignment): WaitsFor | null =>
  waitsFor === undefined && status === 'waiting_on_human'
    ? waitsForInWords(waitingReason)
    : (waitsFor ?? null)

/** Null: all is as it should be. */
export function nextStepOf(situation: Situation): Step | null {
  const { assignment, stage, run, onThisComputer: here } = situation
  const isWaiting = assignment.status === 'waiting_on_human'
  const isGone = (run?.drive?.quietMs ?? 0) > GONE_MS && !here?.isWorking
  const isAtWork = Boolean(run?.drive) || here?.isWorking === true
  // What was paused waits for its teammate, whatever its run may say.
  const waits = here ? askedIn(here.turn) : situation.isPaused ? null : run?.waitsFor
  const isGivenAgain = assignment.status === 'queued' && assignment.afterRunId === stage.lastRunId
  const mayBegin = situation.isOurs && !situation.isPaused
  const note = (change: AssignmentPatch, later?: true): Step | null => {
    const none = { waitingReason: null, waitsFor: null }
    const next = { status: assignment.status, ...none, runId: stage.lastRunId, ...change }
    const now = { ...assignment, waitsFor: waitsForOf(assignment) }
    const isSame = Object.entries(next).every(([key, value]) => now[key as keyof Assignment] === value)
    return isSame ? null : { do: 'note', change: next, ...(later && { later }) }
  }
  const wait = ({ waitsFor, waitingReason }: Wait, later?: true) => {
    const reason = clip(waitingReason, LONGEST_REASON)
    return note({ status: 'waiting_on_human', waitsFor, waitingReason: reason }, later)
  }

  switch (stage.status) {
    case 'done':
      return { do: 'note', change: { status: 'done' } }

    case 'needs_review':
    case 'failed':
      // An agent mends what the run has found.
      if (run?.drive) return note({ status: 'working' })
      if (stage.status === 'failed' && isGivenAgain && situation.isNext) {
        if (!mayBegin) return null
        if (situation.hasStarter && !situation.wasTriedEnough) return { do: 'start' }
      }
      if (isWaiting && waitsForOf(assignment) === 'person') return null
      return wait(stage.status === 'failed' ? FAILED : REVIEW)

    case 'running':
      if (isGone) return wait(COMPUTER_GONE)
      if (isAtWork) return note({ status: 'working' })
      if (waits) return wait(atStage(`Waiting for ${uncapitalized(waits)}.`))
      // Paused with its teammate, or given again since.
      if (assignment.status === 'queued') {
        if (!mayBegin) return null
        return situation.hasStarter && !situation.wasTriedEnough ? { do: 'take up' } : wait(STANDS_STILL)
      }
      if (!here) return assignment.runId === stage.lastRunId ? null : note({ status: 'working' })
      if (situation.isPaused) return isWaiting ? null : note({ status: 'queued' })
      // Another computer may know what for. Each would contradict the other again and again.
      if (isWaiting && assignment.runId === stage.lastRunId) return null
      return wait(STANDS_STILL, true)

    case 'queued':
      if (isAtWork) return note({ status: 'working' })
      if (isWaiting && assignment.runId === stage.lastRunId) return null
      if (!mayBegin) return note({ status: 'queued' })
      if (!situation.hasStarter) return wait(OPEN_STAGE, true)
      return situation.wasTriedEnough ? wait(OPEN_STAGE) : { do: 'take up' }

    case 'not_started': {
      if (run && run.id !== assignment.afterRunId) {
        const halt = haltOf(run)
        if (halt === 'stopped') return wait(STOPPED)
        if (halt === 'not_begun' && run.error) return wait(untilMended(run.error))
      }
      // The pipeline itself has put the stage back, and whatever was said of the run with it.
      const isForgotten =
        assignment.status === 'working' || (assignment.runId !== null && assignment.runId !== stage.lastRunId)
      const queued = () => note({ status: 'queued', runId: null })
      if (!situation.isNext || !mayBegin) return isForgotten ? queued() : null
      if (isWaiting && !isForgotten && !waitsForTools(assignment)) return null
      if (!situation.hasStarter) return note({ status: 'waiting_on_human', ...OPEN_STAGE, runId: null })
      if (situation.lack) {
        return note({ status: 'waiting_on_human', ...untilConnected(situation.lack), runId: null })
      }
      return situation.isBusy ? queued() : { do: 'start' }
    }
  }
}

export const waitsForTools = (assignment: Assignment): boolean => waitsForOf(assignment) === 'connections'

/** The assignment that counts, of several on one stage. The others are done. */
export function assignmentThatCounts(assignments: readonly Assignment[], run: Run | null): Assignment | null {
  const isOpen = run?.status !== 'canceled'
  const theirs = assignments.find(({ teammateId }) => isOpen && teammateId === run?.teammateId)
  const byTime = assignments.toSorted((one, other) => one.assignedAt.localeCompare(other.assignedAt))
  return theirs ?? byTime.at(-1) ?? null
}

// ── Whose turn it is ─────────────────────────────────────────────────────────────────────────────────────────────

/** Was approved, and is back in review only because somebody has edited what it made. */
const isReopened = ({ status, gate }: Stage): boolean => status === 'needs_review' && gate.approvedAt !== null

export const nextStage = ({ stages }: Pick<Project, 'stages'>): Stage | null =>
  stages
    .filter(stage => stage.status !== 'done' && !isReopened(stage))
    .sort((one, other) => one.number - other.number)[0] ?? null

/** What was carried over from an earlier iteration has led to nothing in this one. */
export const stageBefore = ({ stages }: Pick<Project, 'stages'>, { number }: Stage): Stage | null =>
  stages
    .filter(stage => stage.number < number && !stage.carried)
    .sort((one, other) => other.number - one.number)[0] ?? null

/** The first one, when several own the stage. */
export const ownerOf = (teammates: readonly Teammate[], stage: Stage): Teammate | null =>
  teammates.find(mate => !mate.paused && !isOrchestrator(mate) && ownsStage(mate.owns, stage)) ?? null

/**
 * Whose work the next stage has become by itself. It counts only when its turn has come since they are there, and since
 * somebody hands work on, or a new teammate would wake every forgotten project.
 */
export function heirOf(
  project: Pick<Project, 'paused'>,
  stage: Stage,
  teammates: readonly Teammate[],
  cameAt: string | null,
): Teammate | null {
  const owner = ownerOf(teammates, stage)
  if (project.paused || !cameAt || !owner) return null
  const handedOnSince = Math.min(
    ...teammates.filter(isOrchestrator).map(({ createdAt }) => Date.parse(createdAt)),
  )
  const since = Math.max(Date.parse(owner.createdAt), handedOnSince)
  return Date.parse(cameAt) >= since ? owner : null
}

/** What a person has begun or stopped is left to people. */
export const isLeftToPeople = (run: Run | null): boolean =>
  run !== null && (run.trigger === 'user' || run.status === 'canceled')
