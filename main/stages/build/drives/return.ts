// A later stage has sent its findings back: each is mended in a turn of its own, then all is merged and the stage is
// finished once more.

import { plural } from '../../../../common/amounts'
import { newFailure, type Result } from '../../../core/result'
import { ApartError, commitStage, GitError, mergeStage, type Tree } from '../../../git'
import type { PhaseTask } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { newestRun, pad2, targetOf } from '../../common/record'
import { inCheckout } from '../../common/turn'
import { isStopped } from '../../common/work'
import { finishStage } from '../phases/finish'
import type { Stage06Memory } from '../phases/memory'
import { isStuck, stagePhase } from '../phases/progress'
import type { Recovery, Stage06View } from '../phases/records'
import { currentReturn, refreshFixes, returnFromOf, returnSource, returnTasks } from '../phases/returns'
import { log, store, updateWorking } from '../phases/store'
import { findingsOf, fixTask } from '../turns/finding'
import { joinOthers } from '../turns/stage-merge'
import { begin } from './begin'

/** What nobody has asked for fails in silence: somebody else may be quicker, or allowed to. */
export function returnDrive(record: Stage06Memory, isAsked = true): Result<Stage06View> {
  const from = pad2(returnSource(record))
  let isClaimed = false
  const isApart = record.isInConflict
  record.recovery = null
  record.isInConflict = false
  record.focus = null
  record.focusLines = []
  record.returnTried = true
  return begin(record, {
    working: { activity: `Starting the fix round (returned from ${from})…`, fixing: true },
    async run(drive) {
      isClaimed = true
      if (await mendFindings(record, drive, isApart)) {
        await finishStage(record, `Fix round after return from ${from}`)
      }
    },
    failed(error) {
      const recovery: Recovery = record.isInConflict
        ? { kind: 'fix', phase: record.fixes?.number ?? 0 }
        : { kind: 'retry' }
      if (isAsked || isClaimed) {
        record.error = error
        record.recovery = recovery
      }
    },
  })
}

/** False: the user has stopped it, or has something to mend by hand. `isApart`: an agent is to bring it together with others' work. */
async function mendFindings(record: Stage06Memory, drive: Drive, isApart: boolean): Promise<boolean> {
  const { run } = drive
  const returned = returnFromOf(run)
  const loop = currentReturn(record)
  const findingIds = returned?.findingIds ?? loop?.from.findingIds ?? []
  const tasksNow = async () => {
    const read = await refreshFixes(record)
    if (!read.ok) throw new Error(`Couldn’t read the fixes: ${read.error.message}`)
    return returnTasks(record, findingIds)
  }
  const pending = (await tasksNow()).filter(isToDo)
  if (pending.length) {
    const start = { from: returnSource(record), attempt: loop?.attempts ?? 1, tasks: pending.length }
    log(record, run, { type: 'return-start', ...start })
    const findings = findingsOf(returned?.runId ?? loop?.from.runId ?? null)
    for (const task of pending) {
      if (isStopped(drive)) break
      const outcome = await inCheckout(store, record, drive, tree =>
        fixTask(record, drive, tree, task, findings),
      )
      if (outcome === 'stopped') break
    }
    if (isStopped(drive)) {
      log(record, run, { type: 'return-end', outcome: 'stopped' })
      return false
    }
    const tasks = returnTasks(record, findingIds)
    const stuck = tasks.filter(isStuck)
    const without = findingIds.filter(id => !tasks.some(({ findingId }) => findingId === id))
    const count = stuck.length + without.length
    if (count) {
      log(record, run, { type: 'return-end', outcome: 'blocked' })
      const them = count === 1 ? 'it' : 'them'
      const message = `${plural(count, 'finding')} couldn’t be fixed automatically — fix ${them} by hand and continue, or skip ${them}.`
      record.error = newFailure('blocked', message)
      record.recovery = { kind: 'retry' }
      return false
    }
  }
  await mergeFixes(record, drive, isApart)
  log(record, run, { type: 'return-end', outcome: 'done' })
  return true
}

/** With what the user has mended by hand. */
const mergeFixes = (record: Stage06Memory, drive: Drive, isApart: boolean): Promise<void> =>
  inCheckout(store, record, drive, async tree => {
    const { run, env } = drive
    updateWorking(record, { activity: `Merging the fixes into ${tree.base}…` })
    await drive.check()
    const subject = `fix(stage-${pad2(record.stage.number)}): what was mended by hand`
    await commitStage(targetOf(record), { subject, run }, { env })
    if (isApart) await joinOthers(record, drive, tree)
    const problem = await merge(tree, () => mergeStage(targetOf(record), { run, env })).catch(
      (error: Error) => error,
    )
    if (!problem) return
    record.isInConflict = problem instanceof GitError && problem.isConflict
    const why = problem instanceof ApartError ? problem.what : problem.message
    // Testing would look at a base branch that lacks them.
    throw new Error(`Couldn’t merge the fixes into ${tree.base}: ${why}`)
  })

async function merge(tree: Tree, toBase: () => Promise<string | null>): Promise<Error | null> {
  // Here, since nobody can merge anything into a branch from beside the folder that has it.
  await tree.catchUp()
  const failure = await toBase()
  if (!failure) return null
  // An agent can help where others have changed the same.
  const isConflict = await tree.followBase().then(
    () => false,
    error => error instanceof GitError && error.isConflict,
  )
  return new GitError(failure, isConflict)
}

/** Something that was sent back still waits for an agent. */
export function hasFixesToDo(record: Stage06Memory): boolean {
  const run = newestRun(record)
  const findingIds = (run && returnFromOf(run))?.findingIds ?? currentReturn(record)?.from.findingIds ?? []
  return returnTasks(record, findingIds).some(isToDo)
}

const isToDo = ({ status }: PhaseTask) => status === 'pending' || status === 'in_progress'

/** Once for each run that waits, and only when there is something that an agent can mend. */
export function maybeStartReturned(record: Stage06Memory): void {
  const run = newestRun(record)
  const isWaiting = run?.status === 'queued' && returnFromOf(run) !== null
  if (record.returnTried || record.working || !isWaiting || stagePhase(record) !== 'returned') return
  if (hasFixesToDo(record)) returnDrive(record, false)
}
