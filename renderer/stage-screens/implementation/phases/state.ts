/** One phase summed up in a line: for its tab, and for the strip that shows while an earlier phase is looked at. */
import type { PhaseView, Stage06View, TaskStatus } from '../../../../main/stages/build/phases/records'
import { counted, formatPartCost, relativeTime } from '../../../ui/format'
import type { SegmentState, SignState } from '../../../ui/kit'
import { countDone, phaseNumbered } from '../words'

/**
 * Worked out once per phase by flagsOf and spread into the tab as plain booleans, which its memo
 * can compare by value. signOf and summaryOf rely on the same flags, so sign and words agree.
 */
export interface PhaseFlags {
  /** An agent works on the phase, here or on another computer. */
  live: boolean
  /** The phase waits for the user. */
  waiting: boolean
  /** The pull request can’t be merged as it is. */
  blocked: boolean
  isPreviousMerged: boolean
}

export function flagsOf(state: Stage06View, phase: PhaseView): PhaseFlags {
  const { working, waiting, report, elsewhere, current } = state
  // Work on this computer names its phase. For work elsewhere the stage’s current phase is taken
  // instead.
  const live = working?.phase === phase.number || (elsewhere !== null && current === phase.number)
  // An agent at work rules out waiting. A report blocks only the phase it is about, only in
  // review, and not while its problems are being fixed. Phase 1 looks for a phase 0; one that
  // isn’t found counts as not merged.
  return {
    live,
    waiting: !live && waiting?.phase === phase.number && phase.status !== 'merged',
    blocked:
      phase.status === 'review' &&
      report?.phase === phase.number &&
      report.problems.length > 0 &&
      !working?.fixing,
    isPreviousMerged: phaseNumbered(state, phase.number - 1)?.status === 'merged',
  }
}

/**
 * The first match wins. Blocked must come before review, since it is only set for phases in review
 * and would otherwise never show. Only planning and building get as far as live, waiting and
 * paused.
 */
export function signOf({ status }: PhaseView, { live, waiting, blocked }: PhaseFlags): SignState {
  if (status === 'merged') return 'done'
  if (blocked) return 'failed'
  if (status === 'review') return 'review'
  if (status === 'pending') return 'queued'
  if (live) return 'running'
  if (waiting) return 'waiting'
  return 'paused'
}

const joinFacts = (...facts: (string | false | null | undefined)[]) => facts.filter(Boolean).join(' · ')

/** "4 of 8 tasks · PR #18 draft" */
export function summaryOf(phase: PhaseView, { live, blocked, isPreviousMerged }: PhaseFlags): string {
  const { number, status, tasks, features, pullRequest } = phase
  const request = pullRequest && `PR #${pullRequest.number}`
  const draft = pullRequest?.draft ? ' draft' : ''
  const doneTasks = `${countDone(tasks)} of ${counted(tasks.length, 'task')}`
  switch (status) {
    case 'merged':
      return joinFacts('Merged', request, counted(features.length, 'feature'))
    case 'pending':
      if (isPreviousMerged) return 'Ready to start'
      return number > 1 ? `Starts after phase ${number - 1} approval` : 'Starts first'
    case 'planning':
      return live ? 'Writing the VASK tasks…' : 'VASK tasks not written yet'
    case 'review': {
      // Blocked outweighs draft, and draft outweighs ready. With 4 of 8 tasks done and PR 18
      // blocked this gives “4 of 8 tasks · PR #18 blocked”; the words bring their own leading
      // space.
      const standing = blocked ? ' blocked' : draft || ' ready for review'
      return joinFacts(doneTasks, request ? request + standing : 'ready for review')
    }
    case 'building':
      return joinFacts(doneTasks, request && request + draft)
  }
}

/** "merged 2 d ago · 5 tasks · 6 commits · PR #12 · $2.31" */
export function recordOf(phase: PhaseView): string {
  const { status, finishedAt, tasks, commits, pullRequest, costUsd } = phase
  const isMerged = status === 'merged'
  const taskCount = counted(tasks.length, 'task')
  // Facts that are missing drop out together with their dot. A merged phase without a finishing
  // time falls back to the plain “merged”, and its tasks are only counted, not set against those
  // done.
  return joinFacts(
    isMerged && finishedAt ? `merged ${relativeTime(finishedAt)}` : STANDING[status],
    tasks.length > 0 && (isMerged ? taskCount : `${countDone(tasks)} of ${taskCount} done`),
    commits.length > 0 && counted(commits.length, 'commit'),
    pullRequest && `PR #${pullRequest.number}`,
    formatPartCost(costUsd),
  )
}

const STANDING: Record<PhaseView['status'], string> = {
  merged: 'merged',
  review: 'waiting for review',
  planning: 'tasks not written yet',
  building: 'in progress',
  pending: 'not started yet',
}

/**
 * Colours rather than meanings: a blocked task shares 'review' with a task in progress that no
 * agent works on, which TaskBar maps itself, and a canceled one looks like a pending one.
 */
export const SEGMENT: Record<TaskStatus, SegmentState> = {
  done: 'done',
  in_progress: 'current',
  pending: 'pending',
  blocked: 'review',
  failed: 'failed',
  canceled: 'pending',
}
