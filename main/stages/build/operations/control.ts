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
import { drive, fixDrive, hasFixesToDo, maybeStartReturned, returnDrive, takeUpTalk } from '../drives'
import type { Stage06Memory } from '../phases/memory'
import { saveOptions } from '../phases/options'
import { askingTask, currentRow, isStuck, isUpForReview, stagePhase, waitingOf } from '../phases/progress'
import type { Stage06View } from '../phases/records'
import { currentReturn, refreshFixes, returnFromOf, returnTasks } from '../phases/returns'
import { noteFixTask, syncTask } from '../phases/service'
import { log, ofPhase, store } from '../phases/store'
import { fixKey, fixTaskKey, keyOf, readTermKey, termKey } from '../phases/terminal'
import { unplannedIteration, unplannedMessage } from '../phases/unplanned'
import { normalizeId, taskLabel } from '../tasks/ids'

export type Answer = Promise<Result<Stage06View>>

export const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    async r => {
      if (currentReturn(r) && !isBusy(r)) await refreshFixes(r)
      maybeStartReturned(r)
      await takeUpTalk(r)
      return store.reply(r)
    },
    reload,
  )

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Somebody clicks, or the pipeline goes on by itself. Then only a person can say that what has no fix tasks is mended. */
const begins =
  (isAsked: boolean) =>
  async (projectId: string): Answer => {
    const can = await agentHere(projectId)
    if (!can.ok) return can
    return store.change(
      projectId,
      r => {
        const refused = refuse(r)
        if (refused) return refused
        if (stagePhase(r) !== 'returned') return drive(r)
        return isAsked || hasFixesToDo(r)
          ? returnDrive(r, isAsked)
          : no('Nothing here is left for an agent to fix. Mend it by hand, then continue.')
      },
      !isAsked,
    )
  }

/** A run may be a colleague's: where this computer couldn't take it further, it stays as it is. */
const agentHere = (projectId: string): Promise<Result<unknown>> =>
  store.use(projectId, async r => {
    const phase = stagePhase(r)
    const isForAgent =
      phase === 'returned' ? hasFixesToDo(r) : phase === 'building' || phase === 'not_started'
    return isForAgent && !isBusy(r) ? whoCanHere(r.stage) : ok(null)
  })

export const start = begins(true)
export const begin = begins(false)

function refuse(r: Stage06Memory): Result<never> | null {
  const phase = stagePhase(r)
  if (phase === 'locked') return no(`Approve stage ${pad2(r.upstream?.number ?? r.stage.number - 1)} first.`)
  if (phase === 'approved') return no('Every phase is merged and the stage is approved.')
  const unplanned = unplannedIteration(r)
  if (unplanned) return no(unplannedMessage(unplanned))
  const row = currentRow(r)
  const asking = askingTask(r)
  if (asking) return no(`Answer ${taskLabel(asking)}’s question first: the agent goes on from there.`)
  if (!isUpForReview(r)) return null
  return no(`${row ? `Phase ${row.api.number}` : r.stage.name} is waiting for your approval.`)
}

export async function retry(projectId: string): Answer {
  const can = await agentHere(projectId)
  if (!can.ok) return can
  return store.change(projectId, r => {
    const row = currentRow(r)
    if (r.recovery?.kind === 'fix' && row) return fixDrive(r, row)
    // Somebody else may have got further.
    const refused = refuse(r)
    if (refused) return refused
    if (stagePhase(r) === 'returned') return retryFindings(r)
    const run = newestRun(r)
    for (const phase of r.phases) {
      for (const task of phase.tasks.filter(isStuck)) {
        intervene(r, task.apiId, 'retry', `Retried ${taskLabel(task)} (${task.status})`)
        if (run) log(r, run, { type: 'retry', task: task.vaskId, ...ofPhase(phase) })
        syncTask(r, task)
      }
    }
    return drive(r)
  })
}

function retryFindings(r: Stage06Memory): Result<Stage06View> {
  const run = newestRun(r)
  const returned = (run && returnFromOf(run)) ?? currentReturn(r)?.from
  for (const task of returnTasks(r, returned?.findingIds ?? []).filter(isStuck)) {
    intervene(r, task.id, 'retry', `Retried ${nameOf(task)} (${task.status})`)
    noteFixTask(r, task.id, { status: 'pending', reason: null })
  }
  return returnDrive(r)
}

const LONGEST_NAME = 80

/** The name of a task that mends a finding. */
export const nameOf = ({ name }: PhaseTask): string => oneLine(name, LONGEST_NAME)

type Kind = Parameters<typeof recordIntervention>[1]['kind']

export const intervene = (r: Stage06Memory, taskId: string | null, kind: Kind, note: string): void =>
  recordIntervention(r.project.id, {
    stageNumber: r.stage.number,
    runId: newestRun(r)?.id ?? null,
    taskId,
    kind,
    note,
  })

// ── Ending ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** The task under way is finished first. */
export const pause = (projectId: string): Answer =>
  store.use(projectId, r => {
    const run = newestRun(r)
    if (r.controller) {
      r.pausing = true
      if (run) log(r, run, { type: 'pause' })
      void pauseIn(r, run, 'after_current_task')
    } else if (!isBusy(r) && waitingOf(r)?.reason === 'review') {
      if (run) log(r, run, { type: 'checkpoint-end' })
      void pauseIn(r, run, 'immediate')
    } else {
      return no('Nothing is running.')
    }
    store.emit(r)
    return store.reply(r)
  })

async function pauseIn(r: Stage06Memory, run: Run | null, mode: PauseMode): Promise<void> {
  const paused = run && (await pauseRun(run.id, mode))
  if (paused?.ok) put(r, paused.data)
}

export const stop = (projectId: string): Answer =>
  store.use(projectId, r => {
    const run = newestRun(r)
    if (run && r.controller) log(r, run, { type: 'stop' })
    r.pausing = false
    store.cancel(projectId)
    return store.reply(r)
  })

// ── Looking ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const setOptions = (projectId: string, raw: unknown): Answer =>
  store.use(projectId, r => {
    try {
      r.options = saveOptions(projectId, raw)
    } catch (error) {
      return fail('save_failed', `Couldn’t save the option: ${messageOf(error)}`)
    }
    store.emit(r)
    return store.reply(r)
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
  store.use(projectId, async r => {
    const fix = Number(/^fix-(\d+)$/.exec(String(task))?.[1])
    const isFinding = r.fixes?.number === phase && r.fixes.tasks.some(({ id }) => id === task)
    const key = isFinding
      ? fixTaskKey(String(task))
      : fix
        ? fixKey(Number(phase), fix)
        : termKey(Number(phase), normalizeId(task))
    const shown = r.focus && keyOf(r.focus) === key ? (r.tracker?.lines ?? r.focusLines) : []
    if (shown.length) return ok(shown)
    return readTermKey(r, key, isFinding ? null : Number(phase)).then(ok, error =>
      fail('read_failed', messageOf(error)),
    )
  })
