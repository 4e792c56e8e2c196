// Decides what happens next with an AI teammate's work, by the state of its stage. It only decides, and asks nobody. What has failed or was
// stopped isn't tried again by itself: it waits for a person.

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

/** All that the decision depends on. */
export interface Situation {
  assignment: Assignment
  stage: Stage
  /** The stage's newest run. Null: it has none, or was put back since. */
  run: Run | null
  /** The first stage that isn't done. Only that one may begin. */
  isNext: boolean
  /** The project is paused, or the teammate is. */
  isPaused: boolean
  /** This computer's user has given the work. It runs on a computer of whoever gave it. */
  isOurs: boolean
  /** The teammate is at work on another stage. */
  isBusy: boolean
  /** The stage is of a kind that can begin without a person. */
  hasStarter: boolean
  /** Why nobody on this computer can do the stage's work now. */
  lack: Lack | null
  /** How the stage stands on this computer. Null: it wasn't looked at here. */
  onThisComputer: { isWorking: boolean; turn: WhoseTurn } | null
  /** The stage was asked to go on several times, and didn't. */
  wasTriedEnough: boolean
}

export type Step =
  /** Start a new run for the teammate. */
  | { do: 'start' }
  /** Go on with a run that nobody works on. */
  | { do: 'take up' }
  /** Change the assignment. With `later`, only if the same still holds at the next look: it may be about to change by itself. */
  | { do: 'note'; change: AssignmentPatch; later?: true }

/** In characters. The service refuses longer reasons, and agents may write any length. */
const LONGEST_REASON = 500

/** What a teammate waits for, and the sentence that says so. */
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

/** Waits until somebody mends what has kept the stage from beginning. The error itself is the reason that is shown. */
export const untilMended = ({ message, way }: { message: string; way?: WayOn | null }): Wait => ({
  waitsFor: way?.open === 'integrations' ? 'repair' : 'stage',
  waitingReason: message,
})

/** Waits until this computer has the tools that the stage needs. */
const untilConnected = (lack: Lack): Wait => ({
  waitsFor: 'connections',
  waitingReason:
    lack.why === 'not_connected' ? `Connect ${toolName(lack.toolId)} in Integrations.` : lackText(lack),
})

/** Null: the assignment says what is true, and nothing is to be done. */
export function nextStepOf(situation: Situation): Step | null {
  const { assignment, stage, run, onThisComputer, isPaused, isNext, hasStarter, wasTriedEnough } = situation
  const isWaiting = assignment.status === 'waiting_on_human'
  const isOfNewestRun = assignment.runId === stage.lastRunId
  const isComputerGone = (run?.drive?.quietMs ?? 0) > GONE_MS && !onThisComputer?.isWorking
  const isAtWork = Boolean(run?.drive) || onThisComputer?.isWorking === true
  // Somebody has given the work since the newest run began: if that has failed, it is to be tried again.
  const isGivenAgain = assignment.status === 'queued' && assignment.afterRunId === stage.lastRunId
  const mayBegin = situation.isOurs && !isPaused

  const note = (change: AssignmentPatch, { later = false } = {}): Step | null => {
    const noWait = { waitingReason: null, waitsFor: null }
    const next = { status: assignment.status, ...noWait, runId: stage.lastRunId, ...change }
    const isSame = Object.entries(next).every(([key, value]) => assignment[key as keyof Assignment] === value)
    return isSame ? null : { do: 'note', change: next, ...(later && { later }) }
  }
  const wait = ({ waitsFor, waitingReason }: Wait, options?: { later: boolean }) => {
    const reason = clip(waitingReason, LONGEST_REASON)
    return note({ status: 'waiting_on_human', waitsFor, waitingReason: reason }, options)
  }

  switch (stage.status) {
    case 'done':
      return { do: 'note', change: { status: 'done' } }

    case 'needs_review':
    case 'failed':
      // An agent is mending what the run has found.
      if (run?.drive) return note({ status: 'working' })
      if (stage.status === 'failed' && isGivenAgain && isNext) {
        if (!mayBegin) return null
        if (hasStarter && !wasTriedEnough) return { do: 'start' }
      }
      // Somebody has said in their own words what it waits for. Nothing takes the place of that.
      if (isWaiting && assignment.waitsFor === 'person') return null
      return wait(stage.status === 'failed' ? FAILED : REVIEW)

    case 'running': {
      if (isComputerGone) return wait(COMPUTER_GONE)
      if (isAtWork) return note({ status: 'working' })
      const answerNeeded = personNeededFor(situation)
      if (answerNeeded) return wait(atStage(`Waiting for ${uncapitalized(answerNeeded)}.`))
      // The work was paused together with its teammate, or was given again since.
      if (assignment.status === 'queued') {
        if (!mayBegin) return null
        return hasStarter && !wasTriedEnough ? { do: 'take up' } : wait(STANDS_STILL)
      }
      if (!onThisComputer) return isOfNewestRun ? null : note({ status: 'working' })
      if (isPaused) return isWaiting ? null : note({ status: 'queued' })
      // Another computer may know better what it waits for. If both wrote it down, they would contradict each other again and again.
      if (isWaiting && isOfNewestRun) return null
      return wait(STANDS_STILL, { later: true })
    }

    case 'queued':
      if (isAtWork) return note({ status: 'working' })
      if (isWaiting && isOfNewestRun) return null
      if (!mayBegin) return note({ status: 'queued' })
      if (!hasStarter) return wait(OPEN_STAGE, { later: true })
      return wasTriedEnough ? wait(OPEN_STAGE) : { do: 'take up' }

    case 'not_started': {
      if (run && run.id !== assignment.afterRunId) {
        const halt = haltOf(run)
        if (halt === 'stopped') return wait(STOPPED)
        if (halt === 'not_begun' && run.error) return wait(untilMended(run.error))
      }
      // The pipeline has put the stage back since. What the assignment says of the earlier run doesn't hold any more.
      const isOutdated = assignment.status === 'working' || (assignment.runId !== null && !isOfNewestRun)
      const queue = () => note({ status: 'queued', runId: null })
      if (!isNext || !mayBegin) return isOutdated ? queue() : null
      if (isWaiting && !isOutdated && !waitsForTools(assignment)) return null
      if (!hasStarter) return note({ status: 'waiting_on_human', ...OPEN_STAGE, runId: null })
      if (situation.lack) {
        return note({ status: 'waiting_on_human', ...untilConnected(situation.lack), runId: null })
      }
      return situation.isBusy ? queue() : { do: 'start' }
    }
  }
}

/** What a running stage needs from a person, as "Your answer to T2". Null: nothing, or nobody can tell. */
function personNeededFor({ run, onThisComputer, isPaused }: Situation): string | null | undefined {
  if (onThisComputer) return askedIn(onThisComputer.turn)
  // Paused work waits for its teammate, whatever the run says.
  return isPaused ? null : run?.waitsFor
}

export const waitsForTools = (assignment: Assignment): boolean => assignment.waitsFor === 'connections'

/** Of several assignments on one stage, the one that counts: that of the teammate who has the run, or the newest. The others are over. */
export function assignmentThatCounts(assignments: readonly Assignment[], run: Run | null): Assignment | null {
  const isOpen = run?.status !== 'canceled'
  const ofRunsTeammate = assignments.find(({ teammateId }) => isOpen && teammateId === run?.teammateId)
  const byTime = assignments.toSorted((one, other) => one.assignedAt.localeCompare(other.assignedAt))
  return ofRunsTeammate ?? byTime.at(-1) ?? null
}

// ── Whose turn it is ─────────────────────────────────────────────────────────────────────────────────────────────

/** Whether a stage was approved before, and is in review again only because somebody has edited its document. */
const isReopened = ({ status, gate }: Stage): boolean => status === 'needs_review' && gate.approvedAt !== null

/** The first stage that isn't done. Null: all are. */
export const nextStage = ({ stages }: Pick<Project, 'stages'>): Stage | null =>
  stages
    .filter(stage => stage.status !== 'done' && !isReopened(stage))
    .sort((one, other) => one.number - other.number)[0] ?? null

/** The stage whose approval lets this one begin. Stages that were carried over from an earlier iteration don't count. */
export const stageBefore = ({ stages }: Pick<Project, 'stages'>, { number }: Stage): Stage | null =>
  stages
    .filter(stage => stage.number < number && !stage.carried)
    .sort((one, other) => other.number - one.number)[0] ?? null

/** The teammate who owns the stage. When several do, it is the first. Null: nobody does, or they are paused. */
export const ownerOf = (teammates: readonly Teammate[], stage: Stage): Teammate | null =>
  teammates.find(mate => !mate.paused && !isOrchestrator(mate) && ownsStage(mate.owns, stage)) ?? null

/**
 * The teammate who gets the next stage without being asked. The stage's turn must have come after the teammate and the orchestrator were
 * made: otherwise a new teammate would begin work on every forgotten project.
 */
export function heirOf(
  project: Pick<Project, 'paused'>,
  stage: Stage,
  teammates: readonly Teammate[],
  turnCameAt: string | null,
): Teammate | null {
  const owner = ownerOf(teammates, stage)
  if (project.paused || !turnCameAt || !owner) return null
  // Without an orchestrator this is Infinity, and nobody gets the stage.
  const orchestratedSince = Math.min(
    ...teammates.filter(isOrchestrator).map(({ createdAt }) => Date.parse(createdAt)),
  )
  const since = Math.max(Date.parse(owner.createdAt), orchestratedSince)
  return Date.parse(turnCameAt) >= since ? owner : null
}

/** Whether a person has begun or stopped the run. Then only people decide how it goes on. */
export const isLeftToPeople = (run: Run | null): boolean =>
  run !== null && (run.trigger === 'user' || run.status === 'canceled')
