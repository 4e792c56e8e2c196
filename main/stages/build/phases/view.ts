// What the screen of stage 06 is shown. It is made anew many times a minute, so nothing here waits for anything, or copies more
// than it has to.

import { stageOfKind } from '../../../../common/stage-kinds'
import { engineOfModel, type TurnTracker } from '../../../agents'
import { wayOf } from '../../../core/result'
import { GITHUB_HOST } from '../../../git'
import { elsewhereOf, newestRun } from '../../common/record'
import { interruptionOf } from '../../common/runs'
import type { OwnView } from '../../common/store-types'
import { taskLabel } from '../tasks/ids'
import type { Stage06Memory } from './memory'
import { currentRow, phaseStatus, stagePhase, stopReasonOf, waitingOf } from './progress'
import type {
  LoopReturnView,
  PhaseRow,
  PhaseView,
  PrFixRow,
  ReturnFixRound,
  Stage06View,
  TaskRow,
  TaskView,
} from './records'
import { currentReturn, returnSource, returnTasks } from './returns'
import { isMeta } from './threads'
import { unplannedIteration } from './unplanned'

/**
 * Builds the whole snapshot in one synchronous pass and writes nothing to the record itself.
 * `toReversed` gives the screen the newest run first in a copy, because `readTermKey` counts on
 * the record keeping its runs oldest first.
 */
export function view(record: Stage06Memory): OwnView<'implementation'> {
  const { project, tracker, working } = record
  const phase = stagePhase(record)
  const current = currentRow(record)
  // Stands in for the current phase when no row is current, so that the screen still has a number
  // to show. It is null once the stage is approved, and also while there are no phases.
  const lastPhase = phase === 'approved' ? null : record.phases.at(-1)
  const phases = record.phases.map(row => viewPhase(record, row))

  // Without a focus these lookups compare with undefined and find nothing. While a phase is being
  // planned, the focus has a phase but a null task, so only `focused` is found and the cost shown
  // below is that of the plan.
  const focused = record.phases.find(({ api }) => api.number === record.focus?.phase)
  const task = focused?.tasks.find(({ vaskId }) => vaskId === record.focus?.task)
  const fix = focused?.fixes.find(({ n }) => n === record.focus?.fix)
  // The fix in focus goes first. `viewFix` gives null when there is none, and then the newest fix
  // of the current phase is shown.
  const shownFix =
    viewFix(record, fix ? focused : null, fix) ?? viewFix(record, current, current?.fixes.at(-1))

  // Tokens include the turn under way, but cost doesn't: a task with 12000 saved tokens and a
  // tracker at 3000 shows 15000, next to the cost saved in its row. The terminal is the tracker's
  // as soon as there is a tracker, even with no lines yet, since `??` passes over only null and
  // undefined.
  return {
    projectName: project.name,
    singlePhase: !stageOfKind(project.stages, 'phase_breakdown'),
    unplanned: unplannedIteration(record),
    runs: record.runs.toReversed(),
    phase,
    phases,
    current: (current ?? lastPhase)?.api.number ?? null,
    working,
    pausing: record.pausing,
    paused: phase === 'building' && !working,
    waiting: waitingOf(record),
    options: record.options,
    focus: record.focus,
    terminal: tracker?.lines ?? record.focusLines,
    tokens: ((task ?? fix)?.tokens ?? 0) + (tracker?.tokens ?? 0),
    costUsd: (task ?? fix)?.costUsd ?? focused?.planCostUsd ?? 0,
    totalCostUsd: phases.reduce((sum, { costUsd }) => sum + costUsd, 0),
    model: tracker?.model ?? record.model,
    base: record.base,
    checkout: record.checkout?.display ?? null,
    repository: project.facts.repository,
    repositoryUrl: webAddress(record) ?? (project.facts.repositoryUrl || null),
    settings: record.settings,
    gitError: record.gitError,
    ...viewStop(record),
    missingRepository: record.missingRepository,
    asksForFiles: record.asksForFiles,
    fixes: viewFixes(record),
    interrupted: interrupted(record),
    report: current?.report ?? null,
    fix: shownFix,
    loopReturn: viewLoopReturn(record),
  }
}

/**
 * Null without a `github` value, which lets `view` fall back to the address in the project's
 * facts.
 */
const webAddress = ({ github }: Stage06Memory): string | null => github && `https://${GITHUB_HOST}/${github}`

const commitUrl = (record: Stage06Memory, sha: string): string | null =>
  record.github && `${webAddress(record)}/commit/${sha}`

function viewStop(record: Stage06Memory): Pick<Stage06View, 'error' | 'way' | 'recovery'> {
  // Asked once for both values, so that the message and the recovery belong to the same stop.
  const { error, recovery } = stopReasonOf(record)
  return { error: error?.message ?? null, way: wayOf(error), recovery }
}

/**
 * The newest run, when something has cut it off, and what that was. Between two pieces of its work a run stays open: then null.
 */
function interrupted(record: Stage06Memory): Stage06View['interrupted'] {
  const run = newestRun(record)
  // Gets only the newest run, so an earlier one that was cut off is no longer reported after a
  // newer run has begun.
  const reason = run?.status === 'failed' && !record.working ? interruptionOf([run]) : null
  return run && reason && stagePhase(record) !== 'approved'
    ? { run: run.number, reason: reason.message }
    : null
}

// ── Phases ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** What a phase has cost so far, in US dollars: its plan, its tasks, and the fixes of its pull request. */
export const costOf = ({ planCostUsd, tasks, fixes }: PhaseRow): number =>
  [...tasks, ...fixes].reduce((sum, { costUsd }) => sum + costUsd, planCostUsd)

export function viewPhase(record: Stage06Memory, row: PhaseRow): PhaseView {
  // `api` holds the identity and the exit criteria, the row what the stage has added. Commits are
  // copied to take their links, so the record's own entries stay as they are.
  const { api, goal, features, branch, pr, checks, commits, startedAt, finishedAt } = row
  return {
    id: api.id,
    number: api.number,
    name: api.name,
    goal,
    status: phaseStatus(record, row),
    features: features.map(({ name }) => name),
    exitCriteria: api.exitCriteria,
    tasks: row.tasks.map(task => viewTask(record, row, task)),
    branch,
    pullRequest: pr && { number: pr.number, url: pr.url, draft: pr.draft, state: pr.state },
    checks,
    commits: commits.map(commit => ({ ...commit, url: commitUrl(record, commit.sha) })),
    startedAt,
    finishedAt,
    costUsd: costOf(row),
    agent: phaseAgent(record, row),
  }
}

/** The agent that built the phase, as the model of its last turn tells. */
function phaseAgent({ events }: Stage06Memory, { api }: PhaseRow): string | null {
  // Events without a model are passed over, so a last turn that names none doesn't hide the model
  // of the one before it.
  const turn = events.findLast(
    event => (event.type === 'plan' || event.type === 'task-end') && event.phaseId === api.id && event.model,
  )
  return turn && 'model' in turn ? engineOfModel(turn.model) : null
}

// ── Tasks ────────────────────────────────────────────────────────────────────────────────────────────────────────

function viewTask(record: Stage06Memory, { api }: PhaseRow, row: TaskRow): TaskView {
  // Takes out what the screen doesn't get as it is; `file` goes back in below, with an empty one
  // as null. Everything else in the row is passed on, so a field added to `TaskRow` reaches the
  // screen unless it is named here.
  const { apiId, sessionId, model, file, rework, ...task } = row
  const { working } = record
  const isWorkedOn = working?.phase === api.number && working.task === row.vaskId
  // Only the task being worked on gets the tracker. Otherwise the running turn's tokens and files
  // would show up on each of the other tasks too.
  const tracker = isWorkedOn ? record.tracker : null
  return {
    ...task,
    label: taskLabel(row),
    file: file || null,
    files: filesOf(row, tracker).filter(path => !isMeta(path)),
    steps: tracker ? row.steps : pausedSteps(row.steps),
    tokens: row.tokens + (tracker?.tokens ?? 0),
  }
}

/** What the task has changed. Its first turn writes them anew; a rework of a finished task adds to them. */
function filesOf(row: TaskRow, tracker: TurnTracker | null): string[] {
  if (!tracker) return row.files
  if (row.status !== 'done') return [...tracker.files]
  // The set drops repeats: a.ts and b.ts from before, with b.ts and c.ts from the rework, give
  // three files.
  return [...new Set([...row.files, ...tracker.files])]
}

/** The steps while no turn is under way: one in which a turn was cut off isn't being worked on. */
const pausedSteps = (steps: TaskRow['steps']): TaskRow['steps'] =>
  steps.some(({ status }) => status === 'active')
    ? steps.map(step => (step.status === 'active' ? { ...step, status: 'pending' } : step))
    : steps

// ── Fixes of pull requests, and of what later stages have found ──────────────────────────────────────────────────

function viewFix(
  record: Stage06Memory,
  row: PhaseRow | null | undefined,
  fix: PrFixRow | undefined,
): Stage06View['fix'] {
  if (!row || !fix) return null
  // Work that `elsewhereOf` reports counts as well, so a fix isn't shown as stopped merely because
  // this record has no turn for it.
  const isAtWork = record.working?.fixing === true || elsewhereOf(record) !== null
  const wasCutOff = fix.status === 'running' && !isAtWork
  // The overrides come last, since they must replace the status and steps that `...fix` has put
  // in. When the fix wasn't cut off, false is spread, which adds nothing.
  return {
    ...fix,
    phase: row.api.number,
    tokens: fix.tokens + (record.working?.fixing ? (record.tracker?.tokens ?? 0) : 0),
    ...(wasCutOff && { status: 'stopped', steps: pausedSteps(fix.steps) }),
  }
}

function viewFixes({ fixes, project }: Stage06Memory): ReturnFixRound | null {
  if (!fixes) return null
  const { id, number, name, status, tasks } = fixes
  // Here the fields are picked by name, unlike in `viewTask`: a new one on a fix task stays hidden
  // until it is added to this list.
  return {
    id,
    number,
    name,
    status,
    tasks: tasks.map(task => ({
      id: task.id,
      name: task.name,
      status: task.status,
      commit: task.commitSha,
      reason: task.reason,
      findingId: task.findingId,
    })),
    testingStage: stageOfKind(project.stages, 'testing')?.number ?? null,
  }
}

function viewLoopReturn(record: Stage06Memory): LoopReturnView | null {
  const loopReturn = currentReturn(record)
  if (!loopReturn) return null
  const { attempts, maxAttempts, from } = loopReturn
  // Missing reasons or finding ids count as empty lists, so the screen always gets an array of
  // reasons.
  return {
    from: returnSource(record),
    attempt: attempts,
    maxAttempts,
    reasons: from.reasons ?? [],
    fixTasks: returnTasks(record, from.findingIds ?? []).length,
  }
}
