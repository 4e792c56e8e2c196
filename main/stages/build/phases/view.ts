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

export function view(record: Stage06Memory): OwnView<'implementation'> {
  const { project, tracker, working } = record
  const phase = stagePhase(record)
  const current = currentRow(record)
  const last = phase === 'approved' ? null : record.phases.at(-1)
  const focused = record.phases.find(({ api }) => api.number === record.focus?.phase)
  const task = focused?.tasks.find(({ vaskId }) => vaskId === record.focus?.task)
  const fix = focused?.fixes.find(({ n }) => n === record.focus?.fix)
  const phases = record.phases.map(row => viewPhase(record, row))
  return {
    projectName: project.name,
    singlePhase: !stageOfKind(project.stages, 'phase_breakdown'),
    unplanned: unplannedIteration(record),
    runs: record.runs.toReversed(),
    phase,
    phases,
    current: (current ?? last)?.api.number ?? null,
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
    fixes: viewFixes(record),
    interrupted: interrupted(record),
    report: current?.report ?? null,
    fix: fixOnShow(record, fix ? focused : null, fix) ?? fixOnShow(record, current, current?.fixes.at(-1)),
    loopReturn: viewLoopReturn(record),
  }
}

const webAddress = ({ github }: Stage06Memory): string | null => github && `https://${GITHUB_HOST}/${github}`

const commitUrl = (record: Stage06Memory, sha: string): string | null =>
  record.github && `${webAddress(record)}/commit/${sha}`

function viewStop(record: Stage06Memory): Pick<Stage06View, 'error' | 'way' | 'recovery'> {
  const { error, recovery } = stopReasonOf(record)
  return { error: error?.message ?? null, way: wayOf(error), recovery }
}

/** Between two pieces of its work the run stays open, and nothing has cut it off. */
function interrupted(record: Stage06Memory): Stage06View['interrupted'] {
  const run = newestRun(record)
  const reason = run?.status === 'failed' && !record.working ? interruptionOf([run]) : null
  return run && reason && stagePhase(record) !== 'approved'
    ? { run: run.number, reason: reason.message }
    : null
}

// ── Phases ───────────────────────────────────────────────────────────────────────────────────────────────────────

export const costOf = ({ planCostUsd, tasks, fixes }: PhaseRow): number =>
  [...tasks, ...fixes].reduce((sum, { costUsd }) => sum + costUsd, planCostUsd)

export function viewPhase(record: Stage06Memory, row: PhaseRow): PhaseView {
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

/** Who built the phase: known by the model of its last turn. */
function phaseAgent({ events }: Stage06Memory, { api }: PhaseRow): string | null {
  const turn = events.findLast(
    event => (event.type === 'plan' || event.type === 'task-end') && event.phaseId === api.id && event.model,
  )
  return turn && 'model' in turn ? engineOfModel(turn.model) : null
}

// ── Tasks ────────────────────────────────────────────────────────────────────────────────────────────────────────

function viewTask(record: Stage06Memory, { api }: PhaseRow, row: TaskRow): TaskView {
  const { apiId, sessionId, model, file, rework, ...task } = row
  const { working } = record
  const tracker = working?.phase === api.number && working.task === row.vaskId ? record.tracker : null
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
  record: Stage06Memory,
  row: PhaseRow | null | undefined,
  fix: PrFixRow | undefined,
): Stage06View['fix'] {
  if (!row || !fix) return null
  const isAtWork = record.working?.fixing === true || elsewhereOf(record) !== null
  const wasCutOff = fix.status === 'running' && !isAtWork
  return {
    ...fix,
    phase: row.api.number,
    tokens: fix.tokens + (record.working?.fixing ? (record.tracker?.tokens ?? 0) : 0),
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

function viewLoopReturn(record: Stage06Memory): LoopReturnView | null {
  const sent = currentReturn(record)
  if (!sent) return null
  const { attempts, maxAttempts, from } = sent
  return {
    from: returnSource(record),
    attempt: attempts,
    maxAttempts,
    reasons: from.reasons ?? [],
    fixTasks: returnTasks(record, from.findingIds ?? []).length,
  }
}
