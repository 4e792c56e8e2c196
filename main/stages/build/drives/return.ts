// A later stage has sent its findings back: each is mended in a turn of its own, then all is merged and the stage is
// finished once more.

import { newFailure, type Result } from '../../../core/result'
import { commitStage, mergeStage } from '../../../git'
import type { PhaseTask } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { newestRun, pad2, targetOf } from '../../common/record'
import { plural } from '../../common/text'
import { inCheckout } from '../../common/turn'
import { isStopped } from '../../common/work'
import { finishStage } from '../phases/finish'
import type { Stage06Memory } from '../phases/memory'
import type { Stage06View } from '../phases/records'
import { currentReturn, refreshFixes, returnFromOf, returnSource, returnTasks } from '../phases/returns'
import { stagePhase } from '../phases/standing'
import { log, store } from '../phases/store'
import { findingsOf, fixTask } from '../turns/finding'
import { workOn } from '../turns/frame'
import { begin } from './begin'

/** What nobody has asked for fails in silence: somebody else may be quicker, or allowed to. */
export function returnDrive(r: Stage06Memory, isAsked = true): Result<Stage06View> {
  const from = pad2(returnSource(r))
  let isClaimed = false
  Object.assign(r, { recovery: null, focus: null, focusLines: [], returnTried: true })
  return begin(r, {
    working: { activity: `Starting the fix round (returned from ${from})…`, fixing: true },
    async run(drive) {
      isClaimed = true
      if (await mendFindings(r, drive)) await finishStage(r, `Fix round after return from ${from}`)
    },
    failed(error) {
      if (isAsked || isClaimed) Object.assign(r, { error, recovery: { kind: 'retry' } })
    },
  })
}

/** False: the user has stopped it, or has something to mend by hand. */
async function mendFindings(r: Stage06Memory, drive: Drive): Promise<boolean> {
  const { run } = drive
  const returned = returnFromOf(run)
  const loop = currentReturn(r)
  const findingIds = returned?.findingIds ?? loop?.from.findingIds ?? []
  const tasksNow = async () => {
    const read = await refreshFixes(r)
    if (!read.ok) throw new Error(`Couldn’t read the fixes: ${read.error.message}`)
    return returnTasks(r, findingIds)
  }
  const pending = (await tasksNow()).filter(isToDo)
  if (pending.length) {
    const start = { from: returnSource(r), attempt: loop?.attempts ?? 1, tasks: pending.length }
    log(r, run, { type: 'return-start', ...start })
    const findings = findingsOf(returned?.runId ?? loop?.from.runId ?? null)
    for (const task of pending) {
      if (isStopped(drive)) break
      const outcome = await inCheckout(store, r, drive, tree => fixTask(r, drive, tree, task, findings))
      if (outcome === 'stopped') break
    }
    if (isStopped(drive)) {
      log(r, run, { type: 'return-end', outcome: 'stopped' })
      return false
    }
    const tasks = returnTasks(r, findingIds)
    const stuck = tasks.filter(({ status }) => status === 'blocked' || status === 'failed')
    const without = findingIds.filter(id => !tasks.some(({ findingId }) => findingId === id))
    const count = stuck.length + without.length
    if (count) {
      log(r, run, { type: 'return-end', outcome: 'blocked' })
      const them = count === 1 ? 'it' : 'them'
      const message = `${plural(count, 'finding')} couldn’t be fixed automatically — fix ${them} by hand and continue, or skip ${them}.`
      r.error = newFailure('blocked', message)
      r.recovery = { kind: 'retry' }
      return false
    }
  }
  await mergeFixes(r, drive)
  log(r, run, { type: 'return-end', outcome: 'done' })
  return true
}

/** With what the user has mended by hand. */
const mergeFixes = (r: Stage06Memory, drive: Drive): Promise<void> =>
  inCheckout(store, r, drive, async tree => {
    const { run, env } = drive
    workOn(r, { activity: `Merging the fixes into ${tree.base}…` })
    await drive.check()
    const subject = `fix(stage-${pad2(r.stage.number)}): what was mended by hand`
    await commitStage(targetOf(r), { subject, run }, { env })
    const failure = await mergeStage(targetOf(r), { run, env })
    // Testing would look at a base branch that lacks them.
    if (failure) throw new Error(`Couldn’t merge the fixes into ${tree.base}: ${failure}`)
  })

/** Of what has been sent back, something still waits for an agent. */
export function hasFixesToDo(r: Stage06Memory): boolean {
  const run = newestRun(r)
  const findingIds = (run && returnFromOf(run))?.findingIds ?? currentReturn(r)?.from.findingIds ?? []
  return returnTasks(r, findingIds).some(isToDo)
}

const isToDo = ({ status }: PhaseTask) => status === 'pending' || status === 'in_progress'

/** Once for each run that waits, and only when there is something that an agent can mend. */
export function maybeStartReturned(r: Stage06Memory): void {
  const run = newestRun(r)
  const isWaiting = run?.status === 'queued' && returnFromOf(run) !== null
  if (r.returnTried || r.working || !isWaiting || stagePhase(r) !== 'returned') return
  if (hasFixesToDo(r)) returnDrive(r, false)
}
