// What the screen of stage 06 is shown. It is made anew at every push, many times a minute, so nothing here waits or copies
// what it needn't.

import { stageOfKind } from '../../../../common/stage-kinds'
import { engineOfModel } from '../../../agents'
import { wayOf } from '../../../core/result'
import { GITHUB_HOST } from '../../../git'
import { elsewhereOf, newestRun } from '../../common/record'
import { interruptionOf } from '../../common/runs'
import type { OwnView } from '../../common/store-types'
import { taskLabel } from '../tasks/ids'
import type { Stage06Memory } from './memory'
import { currentRow, phaseStatus, stagePhase, stopOf, waitingOf } from './progress'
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

export function view(r: Stage06Memory): OwnView<'implementation'> {
  const { project, tracker, working } = r
  const phase = stagePhase(r)
  const current = currentRow(r)
  const last = phase === 'approved' ? null : r.phases.at(-1)
  const focused = r.phases.find(({ api }) => api.number === r.focus?.phase)
  const task = focused?.tasks.find(({ vaskId }) => vaskId === r.focus?.task)
  const fix = focused?.fixes.find(({ n }) => n === r.focus?.fix)
  const phases = r.phases.map(row => viewPhase(r, row))
  return {
    projectName: project.name,
    singlePhase: !stageOfKind(project.stages, 'phase_breakdown'),
    unplanned: unplannedIteration(r),
    runs: r.runs.toReversed(),
    phase,
    phases,
    current: (current ?? last)?.api.number ?? null,
    working,
    pausing: r.pausing,
    paused: phase === 'building' && !working,
    waiting: waitingOf(r),
    options: r.options,
    focus: r.focus,
    terminal: tracker?.lines ?? r.focusLines,
    tokens: ((task ?? fix)?.tokens ?? 0) + (tracker?.tokens ?? 0),
    costUsd: (task ?? fix)?.costUsd ?? focused?.planCostUsd ?? 0,
    totalCostUsd: phases.reduce((sum, { costUsd }) => sum + costUsd, 0),
    model: tracker?.model ?? r.model,
    base: r.base,
    checkout: r.checkout?.display ?? null,
    repository: project.facts.repository,
    repositoryUrl: webAddress(r) ?? (project.facts.repositoryUrl || null),
    settings: r.settings,
    gitError: r.gitError,
    ...viewStop(r),
    missingRepository: r.missingRepository,
    fixes: viewFixes(r),
    interrupted: interrupted(r),
    report: current?.report ?? null,
    fix: fixOnShow(r, fix ? focused : null, fix) ?? fixOnShow(r, current, current?.fixes.at(-1)),
    loopReturn: viewLoopReturn(r),
  }
}

const webAddress = ({ github }: Stage06Memory): string | null => github && `https://${GITHUB_HOST}/${github}`

const commitUrl = (r: Stage06Memory, sha: string): string | null =>
  r.github && `${webAddress(r)}/commit/${sha}`

function viewStop(r: Stage06Memory): Pick<Stage06View, 'error' | 'way' | 'recovery'> {
  const { error, recovery } = stopOf(r)
  return { error: error?.message ?? null, way: wayOf(error), recovery }
}

/** Between two pieces of its work the run stays open, and nothing has cut it off. */
function interrupted(r: Stage06Memory): Stage06View['interrupted'] {
  const run = newestRun(r)
  const reason = run?.status === 'failed' && !r.working ? interruptionOf([run]) : null
  return run && reason && stagePhase(r) !== 'approved' ? { run: run.number, reason: reason.message } : null
}

// ── Phases ───────────────────────────────────────────────────────────────────────────────────────────────────────

export const costOf = ({ planCostUsd, tasks, fixes }: PhaseRow): number =>
  [...tasks, ...fixes].reduce((sum, { costUsd }) => sum + costUsd, planCostUsd)

export function viewPhase(r: Stage06Memory, row: PhaseRow): PhaseView {
  const { api, goal, features, branch, pr, checks, commits, startedAt, finishedAt } = row
  return {
    id: api.id,
    number: api.number,
    name: api.name,
    goal,
    status: phaseStatus(r, row),
    features: features.map(({ name }) => name),
    exitCriteria: api.exitCriteria,
    tasks: row.tasks.map(task => viewTask(r, row, task)),
    branch,
    pullRequest: pr && { number: pr.number, url: pr.url, draft: pr.draft, state: pr.state },
    checks,
    commits: commits.map(commit => ({ ...commit, url: commitUrl(r, commit.sha) })),
    startedAt,
    finishedAt,
    costUsd: costOf(row),
    agent: phaseAgent(r, row),
  }
}

/** Who built the phase: known by the model of its last turn. */
function phaseAgent({ events }: Stage06Memory, { api }: PhaseRow): string | null {
  const turn = events.findLast(
    event => (event.type === 'plan' || event.type === 'task-end') && event.phaseId === api.id && event.model,
  )
  return turn && 'model' in turn ? engineOfModel(turn.model) : null
}

// ── Tasks ────────────────────────────────────────────────────────────────────────────────────────────────────────

function viewTask(r: Stage06Memory, { api }: PhaseRow, row: TaskRow): TaskView {
  const { apiId, sessionId, model, file, rework, ...task } = row
  const { working } = r
  const tracker = working?.phase === api.number && working.task === row.vaskId ? r.tracker : null
  const written = [...(tracker?.files ?? [])]
  const files = !tracker
    ? row.files
    : row.status === 'done'
      ? [...new Set([...row.files, ...written])]
      : written
  return {
    ...task,
    label: taskLabel(row),
    file: file || null,
    files: files.filter(path => !isMeta(path)),
    steps: tracker ? row.steps : atRest(row.steps),
    tokens: row.tokens + (tracker?.tokens ?? 0),
  }
}

/** A turn that was cut off in a step isn't going on with it. */
const atRest = (steps: TaskRow['steps']): TaskRow['steps'] =>
  steps.some(({ status }) => status === 'active')
    ? steps.map(step => (step.status === 'active' ? { ...step, status: 'pending' } : step))
    : steps

// ── Fixes ────────────────────────────────────────────────────────────────────────────────────────────────────────

function fixOnShow(
  r: Stage06Memory,
  row: PhaseRow | null | undefined,
  fix: PrFixRow | undefined,
): Stage06View['fix'] {
  if (!row || !fix) return null
  const isAtWork = r.working?.fixing === true || elsewhereOf(r) !== null
  const wasCutOff = fix.status === 'running' && !isAtWork
  return {
    ...fix,
    phase: row.api.number,
    tokens: fix.tokens + (r.working?.fixing ? (r.tracker?.tokens ?? 0) : 0),
    ...(wasCutOff && { status: 'stopped', steps: atRest(fix.steps) }),
  }
}

function viewFixes({ fixes, project }: Stage06Memory): ReturnFixRound | null {
  if (!fixes) return null
  const { id, number, name, status, tasks } = fixes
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

function viewLoopReturn(r: Stage06Memory): LoopReturnView | null {
  const sent = currentReturn(r)
  if (!sent) return null
  const { attempts, maxAttempts, from } = sent
  return {
    from: returnSource(r),
    attempt: attempts,
    maxAttempts,
    reasons: from.reasons ?? [],
    fixTasks: returnTasks(r, from.findingIds ?? []).length,
  }
}
