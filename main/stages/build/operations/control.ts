// What the user has the building of the phases do: begin, pause, stop, try again.

import type { TrackerLine } from '../../../../common/agent-lines'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { recordIntervention } from '../../../pipeline'
import { pauseRun } from '../../../session'
import type { PauseMode, PhaseTask, Run } from '../../../session/records'
import { whoCanHere } from '../../common/ready'
import { isBusy, newestRun, pad2 } from '../../common/record'
import { put } from '../../common/runs'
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

export const state = (projectId: string, reload = false): StageAnswer =>
  store.use(
    projectId,
    async record => {
      if (currentReturn(record) && !isBusy(record)) await refreshFixes(record)
      maybeStartReturned(record)
      await answerWaitingMessages(record)
      return store.reply(record)
    },
    reload,
  )

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Somebody clicks, or the pipeline goes on by itself. Then only a person can say that what has no fix tasks is mended. */
const begins =
  (isAsked: boolean) =>
  async (projectId: string): StageAnswer => {
    const can = await checkAgentHere(projectId)
    if (!can.ok) return can
    return store.change(
      projectId,
      record => {
        const refused = refuse(record)
        if (refused) return refused
        if (stagePhase(record) !== 'returned') return drive(record)
        return isAsked || hasFixesToDo(record)
          ? returnDrive(record, { isAsked })
          : no('Nothing here is left for an agent to fix. Mend it by hand, then continue.')
      },
      !isAsked,
    )
  }

/** A run may be a colleague's: where this computer couldn't take it further, it stays as it is. */
const checkAgentHere = (projectId: string): Promise<Result<unknown>> =>
  store.use(projectId, async record => {
    const phase = stagePhase(record)
    const isForAgent =
      phase === 'returned' ? hasFixesToDo(record) : phase === 'building' || phase === 'not_started'
    return isForAgent && !isBusy(record) ? whoCanHere(record.stage) : ok(null)
  })

export const start = begins(true)
export const begin = begins(false)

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
  return no(`${row ? `Phase ${row.api.number}` : record.stage.name} is waiting for your approval.`)
}

export async function retry(projectId: string): StageAnswer {
  const can = await checkAgentHere(projectId)
  if (!can.ok) return can
  return store.change(projectId, record => {
    const row = currentRow(record)
    if (record.recovery?.kind === 'fix' && row) return fixDrive(record, row)
    // Somebody else may have got further.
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
  const returned = (run && returnFromOf(run)) ?? currentReturn(record)?.from
  for (const task of returnTasks(record, returned?.findingIds ?? []).filter(isStuck)) {
    noteIntervention(record, task.id, 'retry', `Retried ${nameOf(task)} (${task.status})`)
    noteFixTask(record, task.id, { status: 'pending', reason: null })
  }
  return returnDrive(record)
}

const LONGEST_NAME = 80

/** The name of a task that mends a finding. */
export const nameOf = ({ name }: PhaseTask): string => oneLine(name, LONGEST_NAME)

type Kind = Parameters<typeof recordIntervention>[1]['kind']

export const noteIntervention = (
  record: Stage06Memory,
  taskId: string | null,
  kind: Kind,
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

/** The task under way is finished first. */
export const pause = (projectId: string): StageAnswer =>
  store.use(projectId, record => {
    const run = newestRun(record)
    if (record.controller) {
      record.pausing = true
      if (run) log(record, run, { type: 'pause' })
      void pauseIn(record, run, 'after_current_task')
    } else if (!isBusy(record) && waitingOf(record)?.reason === 'review') {
      if (run) log(record, run, { type: 'checkpoint-end' })
      void pauseIn(record, run, 'immediate')
    } else {
      return no('Nothing is running.')
    }
    store.emit(record)
    return store.reply(record)
  })

async function pauseIn(record: Stage06Memory, run: Run | null, mode: PauseMode): Promise<void> {
  const paused = run && (await pauseRun(run.id, mode))
  if (paused?.ok) put(record, paused.data)
}

export const stop = (projectId: string): StageAnswer =>
  store.use(projectId, record => {
    const run = newestRun(record)
    if (run && record.controller) log(record, run, { type: 'stop' })
    record.pausing = false
    store.cancel(projectId)
    return store.reply(record)
  })

// ── Looking ──────────────────────────────────────────────────────────────────────────────────────────────────────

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
 * The log of a task, of the phase's plan (null), or of an attempt at mending its pull request: "fix-2". In the phase
 * that mends what later stages have found, of one of its fixes.
 */
export const taskLog = (
  projectId: string,
  phase: number,
  task: string | null,
): Promise<Result<TrackerLine[]>> =>
  store.use(projectId, async record => {
    const fix = Number(/^fix-(\d+)$/.exec(String(task))?.[1])
    const isFinding = record.fixes?.number === phase && record.fixes.tasks.some(({ id }) => id === task)
    const key = isFinding
      ? fixTaskKey(String(task))
      : fix
        ? fixKey(Number(phase), fix)
        : termKey(Number(phase), normalizeId(task))
    const shown =
      record.focus && focusKey(record.focus) === key ? (record.tracker?.lines ?? record.focusLines) : []
    if (shown.length) return ok(shown)
    return readTermKey(record, key, isFinding ? null : Number(phase)).then(ok, error =>
      fail('read_failed', messageOf(error)),
    )
  })
