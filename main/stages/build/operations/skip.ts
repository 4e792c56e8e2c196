// Skips a task that can't be done or isn't wanted. The tasks that depend on it can then begin.

import { getShellEnv } from '../../../core/process'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { commitPhase, hold, stashPhaseWork } from '../../../git'
import { updateTask } from '../../../session'
import { newestRun, pad2, targetOf } from '../../common/record'
import { exclusive, no, refusedNow } from '../../common/work'
import { drive, returnDrive } from '../drives'
import type { Stage06Memory } from '../phases/memory'
import { closed, stagePhase } from '../phases/progress'
import type { PhaseRow, TaskRow } from '../phases/records'
import { syncTask } from '../phases/service'
import { log, ofPhase, store, updateWorking } from '../phases/store'
import { phaseTarget, updatePrBody } from '../pull-request/open'
import { normalizeId, taskLabel } from '../tasks/ids'
import { writeTaskStatus } from '../tasks/status'
import { recordCommit } from '../turns/commit'
import { wasCutOff } from '../turns/finding'
import { nameOf, noteIntervention, type StageAnswer } from './control'

const BUSY = 'The coding agent is working on this stage. Stop it first.'
const CLOSED = 'That task is already closed.'
const LONGEST_SUBJECT = 100

/** `id` is the task's number, as "007" or "7", or in the phase that mends findings, the service's id of the task. */
export const skip = (projectId: string, phase: number, id: string): StageAnswer =>
  store.use(projectId, async record => {
    const refused = refusedNow(record, BUSY)
    if (refused) return refused

    const row = record.phases.find(({ api }) => api.number === Number(phase))
    if (!row && record.fixes?.number === Number(phase)) return skipFinding(record, String(id ?? ''))
    const task = row?.tasks.find(({ vaskId }) => vaskId === (normalizeId(id) ?? id))
    if (!row || !task) return fail('not_found', 'That task isn’t in the phase.')
    if (closed(task.status)) return no(CLOSED)

    const skipped = await exclusive(store, record, () => skipTask(record, row, task), {
      since: new Date().toISOString(),
      activity: `Skipping ${taskLabel(task)}…`,
      phase: row.api.number,
      task: task.vaskId,
      planning: false,
    })
    return skipped.ok ? drive(record) : skipped
  })

async function skipTask(record: Stage06Memory, row: PhaseRow, task: TaskRow): Promise<Result<unknown>> {
  const run = newestRun(record)
  if (!run) return no('This stage has no run.')

  let stashed: string | null = null
  if (record.checkout && row.branch) {
    // Another stage may be working in the folder. With a controller, the user can stop waiting for it.
    record.controller = new AbortController()
    try {
      stashed = await markSkipped(record, row, task, record.controller.signal)
    } catch (error) {
      return fail('git_failed', messageOf(error))
    } finally {
      record.controller = null
    }
  }

  const oldReason = task.reason?.replace(/[^.!?…]$/, '$&.')
  const whereWorkIs = stashed && `Its unfinished work is in git stash: “${stashed}”.`
  noteIntervention(record, task.apiId, 'override', `Skipped ${taskLabel(task)}`)
  log(record, run, {
    type: 'task-end',
    ...ofPhase(row),
    task: task.vaskId,
    outcome: 'skipped',
    reason: [oldReason, whereWorkIs].filter(Boolean).join(' ') || null,
    costUsd: 0,
    tokens: 0,
    durationMs: 0,
    files: [],
    commit: null,
    model: null,
  })
  syncTask(record, task)
  updatePrBody(record, row)
  record.error = null
  record.recovery = null
  return ok(null)
}

/**
 * Marks the task as skipped in its file, which agents read, and commits that. What was begun of the task is put into git's
 * stash before: answers its name there, or null when there was nothing.
 */
async function markSkipped(
  record: Stage06Memory,
  row: PhaseRow,
  task: TaskRow,
  signal: AbortSignal,
): Promise<string | null> {
  const target = phaseTarget(record, row)
  const run = newestRun(record)
  const label = taskLabel(task)
  const env = await getShellEnv()
  const say = (activity: string) => updateWorking(record, { activity })
  return hold(target, { env, signal, report: say, runId: run?.id }, async tree => {
    // When the task was never begun, what is changed in the folder is the user's own.
    const stashed =
      task.startedAt && (await stashPhaseWork(target, `${label} partial work (skipped)`, { env }))
    const paths = await writeTaskStatus(tree.path, task, 'canceled')
    if (paths.length && run) {
      const subject = `docs(stage-${pad2(record.stage.number)}): skip ${label} ${task.title}`
      // The commit doesn't name the task as its own: a task that was cut off counts as done when it has a commit.
      const message = { subject: subject.slice(0, LONGEST_SUBJECT), body: task.reason ?? '', run }
      recordCommit(record, run, row, await commitPhase(target, message, { env, paths }))
    }
    return stashed
  })
}

async function skipFinding(record: Stage06Memory, id: string): StageAnswer {
  const task = record.fixes?.tasks.find(task => task.id === id)
  if (!task) return fail('not_found', 'That fix task isn’t in the Fixes phase.')
  if (closed(task.status)) return no(CLOSED)

  const reason = task.reason ? `Skipped: ${task.reason}` : 'Skipped by the user.'
  const skipped = await exclusive(store, record, async () => {
    // The merge at the end of the round takes all that is changed in the folder, so the half-done fix has to go.
    if (record.checkout && wasCutOff(record, id)) {
      await stashPhaseWork(targetOf(record), `“${nameOf(task)}” fix (skipped)`)
    }
    const updated = await updateTask(id, { status: 'canceled', reason })
    if (!updated.ok) return updated
    task.status = 'canceled'
    task.reason = reason
    noteIntervention(record, id, 'override', `Skipped ${nameOf(task)}`)
    const run = newestRun(record)
    if (run) {
      log(record, run, {
        type: 'fix-task-end',
        taskId: id,
        outcome: 'skipped',
        reason,
        commit: null,
        costUsd: 0,
        tokens: 0,
        model: null,
      })
    }
    record.error = null
    record.recovery = null
    return ok(null)
  })
  // The other findings may have waited for this one: the round goes on without it.
  return skipped.ok && stagePhase(record) === 'returned' ? returnDrive(record) : skipped
}
