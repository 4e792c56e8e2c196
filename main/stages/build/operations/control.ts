// The user begins, pauses or stops the build, or has it try again.

import type { TrackerLine } from '../../../../common/agent-lines'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { recordIntervention } from '../../../pipeline'
import type { InterventionKind } from '../../../pipeline/records'
import { pauseRun } from '../../../session'
import type { PauseMode, PhaseTask, Run } from '../../../session/records'
import { whoCanHere } from '../../common/ready'
import { isBusy, newestRun, pad2 } from '../../common/record'
import { putRun } from '../../common/runs'
import { oneLine } from '../../common/text'
import { no } from '../../common/work'
import {
  answerWaitingMessages,
  drive,
  fixDrive,
  hasFixesToDo,
  maybeStartReturned,
  returnDrive,
} from '../drives'
import type { Stage06Memory } from '../phases/memory'
import { saveOptions } from '../phases/options'
import { askingTask, currentRow, isStuck, isUpForReview, stagePhase, waitingOf } from '../phases/progress'
import type { Stage06View } from '../phases/records'
import { currentReturn, refreshFixes, returnFromOf, returnTasks } from '../phases/returns'
import { noteFixTask, syncTask } from '../phases/service'
import { log, ofPhase, store } from '../phases/store'
import { fixKey, fixTaskKey, focusKey, readTermKey, termKey } from '../phases/terminal'
import { unplannedIteration, unplannedMessage } from '../phases/unplanned'
import { normalizeId, taskLabel } from '../tasks/ids'

export type StageAnswer = Promise<Result<Stage06View>>

/** Shows the stage, and takes up what waits for it: findings that came back from a later stage, and the user's messages. */
export const state = (projectId: string, reload = false): StageAnswer =>
  store.use(
    projectId,
    async record => {
      if (currentReturn(record) && !isBusy(record)) await refreshFixes(record)
      maybeStartReturned(record)
      await answerWaitingMessages(record)
      return store.reply(record)
    },
    { reload },
  )

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

/** The user has clicked "Start" or "Continue". */
export const start = (projectId: string): StageAnswer => beginWork(projectId, { isAsked: true })

/** The pipeline goes on by itself. */
export const begin = (projectId: string): StageAnswer => beginWork(projectId, { isAsked: false })

async function beginWork(projectId: string, { isAsked }: { isAsked: boolean }): StageAnswer {
  const agentReady = await checkAgentHere(projectId)
  if (!agentReady.ok) return agentReady
  return store.change(
    projectId,
    record => {
      const refused = refuse(record)
      if (refused) return refused
      if (stagePhase(record) !== 'returned') return drive(record)
      // Without fixes for an agent, only a person can say that everything is mended.
      return isAsked || hasFixesToDo(record)
        ? returnDrive(record, { isAsked })
        : no('Nothing here is left for an agent to fix. Mend it by hand, then continue.')
    },
    { reload: !isAsked },
  )
}

/**
 * Refuses when the stage needs an agent and this computer has none that could do the work. Nothing is claimed then: the run may
 * be a colleague's.
 */
const checkAgentHere = (projectId: string): Promise<Result<unknown>> =>
  store.use(projectId, async record => {
    const phase = stagePhase(record)
    const needsAgent =
      phase === 'returned' ? hasFixesToDo(record) : phase === 'building' || phase === 'not_started'
    return needsAgent && !isBusy(record) ? whoCanHere(record.stage) : ok(null)
  })

/** Why the build can't begin or go on now. Null: it can. */
function refuse(record: Stage06Memory): Result<never> | null {
  const phase = stagePhase(record)
  if (phase === 'locked') {
    return no(`Approve stage ${pad2(record.upstream?.number ?? record.stage.number - 1)} first.`)
  }
  if (phase === 'approved') return no('Every phase is merged and the stage is approved.')
  const unplanned = unplannedIteration(record)
  if (unplanned) return no(unplannedMessage(unplanned))

  const row = currentRow(record)
  const asking = askingTask(record)
  if (asking) return no(`Answer ${taskLabel(asking)}’s question first: the agent goes on from there.`)
  if (!isUpForReview(record)) return null
  const whatWaits = row ? `Phase ${row.api.number}` : record.stage.name
  return no(`${whatWaits} is waiting for your approval.`)
}

/** Opens the tasks again that were blocked or had failed, and goes on with the work. */
export async function retry(projectId: string): StageAnswer {
  const agentReady = await checkAgentHere(projectId)
  if (!agentReady.ok) return agentReady
  return store.change(projectId, record => {
    const row = currentRow(record)
    if (record.recovery?.kind === 'fix' && row) return fixDrive(record, row)
    // Somebody else may have got further, so that there is nothing left to retry.
    const refused = refuse(record)
    if (refused) return refused
    if (stagePhase(record) === 'returned') return retryFindings(record)

    const run = newestRun(record)
    for (const phase of record.phases) {
      for (const task of phase.tasks.filter(isStuck)) {
        noteIntervention(record, task.apiId, 'retry', `Retried ${taskLabel(task)} (${task.status})`)
        if (run) log(record, run, { type: 'retry', task: task.vaskId, ...ofPhase(phase) })
        syncTask(record, task)
      }
    }
    return drive(record)
  })
}

function retryFindings(record: Stage06Memory): Result<Stage06View> {
  const run = newestRun(record)
  const returnFrom = (run && returnFromOf(run)) ?? currentReturn(record)?.from
  for (const task of returnTasks(record, returnFrom?.findingIds ?? []).filter(isStuck)) {
    noteIntervention(record, task.id, 'retry', `Retried ${nameOf(task)} (${task.status})`)
    noteFixTask(record, task.id, { status: 'pending', reason: null })
  }
  return returnDrive(record)
}

const LONGEST_NAME = 80

/** The name of a task that mends a finding, shortened for notes and messages. */
export const nameOf = ({ name }: PhaseTask): string => oneLine(name, LONGEST_NAME)

/** Tells the service that a person had to help, which the project's metrics count. */
export const noteIntervention = (
  record: Stage06Memory,
  taskId: string | null,
  kind: InterventionKind,
  note: string,
): void =>
  recordIntervention(record.project.id, {
    stageNumber: record.stage.number,
    runId: newestRun(record)?.id ?? null,
    taskId,
    kind,
    note,
  })

// ── Ending ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** Pauses the build once the task under way is finished. While the build waits for a review, it pauses at once. */
export const pause = (projectId: string): StageAnswer =>
  store.use(projectId, record => {
    const run = newestRun(record)
    if (record.controller) {
      record.pausing = true
      if (run) log(record, run, { type: 'pause' })
      void pauseInService(record, run, 'after_current_task')
    } else if (!isBusy(record) && waitingOf(record)?.reason === 'review') {
      // From now on the pause holds the build up, and no longer the review.
      if (run) log(record, run, { type: 'checkpoint-end' })
      void pauseInService(record, run, 'immediate')
    } else {
      return no('Nothing is running.')
    }
    store.emit(record)
    return store.reply(record)
  })

async function pauseInService(record: Stage06Memory, run: Run | null, mode: PauseMode): Promise<void> {
  const paused = run && (await pauseRun(run.id, mode))
  if (paused?.ok) putRun(record, paused.data)
}

export const stop = (projectId: string): StageAnswer =>
  store.use(projectId, record => {
    const run = newestRun(record)
    if (run && record.controller) log(record, run, { type: 'stop' })
    record.pausing = false
    store.cancel(projectId)
    return store.reply(record)
  })

// ── Options and output ───────────────────────────────────────────────────────────────────────────────────────────

export const setOptions = (projectId: string, raw: unknown): StageAnswer =>
  store.use(projectId, record => {
    try {
      record.options = saveOptions(projectId, raw)
    } catch (error) {
      return fail('save_failed', `Couldn’t save the option: ${messageOf(error)}`)
    }
    store.emit(record)
    return store.reply(record)
  })

/**
 * The terminal of a task in the phase with this number. `task` may also be null, for the phase's plan, or "fix-2", for the
 * second attempt at mending its pull request. In the phase that mends findings it is the service's id of a task.
 */
export const taskLog = (
  projectId: string,
  phase: number,
  task: string | null,
): Promise<Result<TrackerLine[]>> =>
  store.use(projectId, async record => {
    const isFixTask = record.fixes?.number === phase && record.fixes.tasks.some(({ id }) => id === task)
    const key = isFixTask ? fixTaskKey(String(task)) : keyInPhase(Number(phase), task)
    const isInFocus = record.focus && focusKey(record.focus) === key
    const linesInFocus = isInFocus ? (record.tracker?.lines ?? record.focusLines) : []
    if (linesInFocus.length) return ok(linesInFocus)
    return readTermKey(record, key, isFixTask ? null : Number(phase)).then(ok, error =>
      fail('read_failed', messageOf(error)),
    )
  })

function keyInPhase(phase: number, task: string | null): string {
  const fix = Number(/^fix-(\d+)$/.exec(String(task))?.[1])
  return fix ? fixKey(phase, fix) : termKey(phase, normalizeId(task))
}
