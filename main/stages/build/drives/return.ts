// The round of fixes after a later stage has sent its findings back: an agent mends each finding in a turn of its own, then all
// is merged and the stage is finished once more.

import { plural } from '../../../../common/amounts'
import { newFailure, type Result } from '../../../core/result'
import {
  ApartError,
  commitStage,
  GitError,
  leaveFilesOut,
  mergeStage,
  type Tree,
  usersFiles,
} from '../../../git'
import type { PhaseTask } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { newestRun, pad2, targetOf } from '../../common/record'
import { inCheckout } from '../../common/turn'
import { isStopped } from '../../common/work'
import { finishStage } from '../phases/finish'
import type { Stage06Memory } from '../phases/memory'
import { isStuck, stagePhase } from '../phases/progress'
import type { Stage06View } from '../phases/records'
import { currentReturn, refreshFixes, returnFromOf, returnSource, returnTasks } from '../phases/returns'
import { log, store, updateWorking } from '../phases/store'
import { findingsOf, fixTask } from '../turns/finding'
import { joinOthers } from '../turns/stage-merge'
import { begin } from './begin'

/**
 * Begins the round. Without `isAsked` nobody has clicked for it: then a failure to begin isn't shown, since somebody else may
 * have been quicker.
 */
export function returnDrive(
  record: Stage06Memory,
  { isAsked = true, takes = null }: { isAsked?: boolean; takes?: readonly string[] | null } = {},
): Result<Stage06View> {
  const from = pad2(returnSource(record))
  const wasInConflict = record.isInConflict
  // Whoever continues after the question, without naming any of their files, leaves them out.
  const files = takes ?? (record.asksForFiles ? [] : null)
  record.asksForFiles = false
  let hasBegun = false
  record.recovery = null
  record.isInConflict = false
  record.focus = null
  record.focusLines = []
  record.triedReturnRunId = newestRun(record)?.id ?? null
  return begin(record, {
    working: { activity: `Starting the fix round (returned from ${from})…`, fixing: true },
    async run(drive) {
      hasBegun = true
      if (await mendFindings(record, drive, { joinsOthers: wasInConflict, takes: files })) {
        await finishStage(record, `Fix round after return from ${from}`)
      }
    },
    failed(error) {
      if (!isAsked && !hasBegun) return
      record.error = error
      record.recovery = record.isInConflict
        ? { kind: 'fix', phase: record.fixes?.number ?? 0 }
        : { kind: 'retry' }
    },
  })
}

interface RoundOptions {
  /** The last round ended in a conflict with what others have pushed: an agent merges that first. */
  joinsOthers: boolean
  /** The user's uncommitted files that belong to the fixes, as they have said. Null: they weren't asked yet. */
  takes: readonly string[] | null
}

/** False when the user has stopped the round, or has to mend something by hand. */
async function mendFindings(record: Stage06Memory, drive: Drive, options: RoundOptions): Promise<boolean> {
  const { run } = drive
  // What was sent back stands in the run that was queued for it. For any other run, the stage tells.
  const returnFrom = returnFromOf(run)
  const loopReturn = currentReturn(record)
  const findingIds = returnFrom?.findingIds ?? loopReturn?.from.findingIds ?? []

  const fixes = await refreshFixes(record)
  if (!fixes.ok) throw new Error(`Couldn’t read the fixes: ${fixes.error.message}`)
  const tasksToDo = returnTasks(record, findingIds).filter(isToDo)
  if (tasksToDo.length) {
    log(record, run, {
      type: 'return-start',
      from: returnSource(record),
      attempt: loopReturn?.attempts ?? 1,
      tasks: tasksToDo.length,
    })
    const findings = findingsOf(returnFrom?.runId ?? loopReturn?.from.runId ?? null)
    for (const task of tasksToDo) {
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

    const unfixedCount = countUnfixed(record, findingIds)
    if (unfixedCount) {
      log(record, run, { type: 'return-end', outcome: 'blocked' })
      const them = unfixedCount === 1 ? 'it' : 'them'
      const message = `${plural(unfixedCount, 'finding')} couldn’t be fixed automatically — fix ${them} by hand and continue, or skip ${them}.`
      record.error = newFailure('blocked', message)
      record.recovery = { kind: 'retry' }
      return false
    }
  }

  // With nothing left for an agent, the user has mended it by hand. Which of their files that was, only they know.
  record.asksForFiles = !tasksToDo.length && !options.takes && (await hasUsersFiles(record, drive))
  if (!record.asksForFiles) await mergeFixes(record, drive, options)
  if (options.takes && record.checkout) await leaveFilesOut(record.checkout)
  log(record, run, { type: 'return-end', outcome: record.asksForFiles ? 'blocked' : 'done' })
  return !record.asksForFiles
}

const hasUsersFiles = (record: Stage06Memory, drive: Drive): Promise<boolean> =>
  inCheckout(store, record, drive, async () => {
    const target = targetOf(record)
    const files = await usersFiles(target.checkout, { mendsByHand: true, by: target })
    return files.some(({ asks }) => asks)
  })

/** How many findings no agent could mend, and how many have no task at all. */
function countUnfixed(record: Stage06Memory, findingIds: readonly string[]): number {
  const tasks = returnTasks(record, findingIds)
  const idsWithoutTask = findingIds.filter(id => !tasks.some(({ findingId }) => findingId === id))
  return tasks.filter(isStuck).length + idsWithoutTask.length
}

/** Merges what the agents have mended, and what the user has mended by hand, into the base branch. */
const mergeFixes = (
  record: Stage06Memory,
  drive: Drive,
  { joinsOthers, takes }: RoundOptions,
): Promise<void> =>
  inCheckout(store, record, drive, async tree => {
    const { run, env } = drive
    updateWorking(record, { activity: `Merging the fixes into ${tree.base}…` })
    // Throws when the run was canceled, or another computer has taken it over.
    await drive.check()
    if (takes?.length) {
      const subject = `fix(stage-${pad2(record.stage.number)}): what was mended by hand`
      await commitStage(targetOf(record), { subject, run }, { env, paths: takes, agreed: takes })
    }
    if (joinsOthers) await joinOthers(record, drive, tree)

    // The round is a part of an approved stage, so nobody approves its fixes once more.
    const mergeToBase = async () => mergeStage(targetOf(record), { run, env, commit: await tree.head() })
    const problem = await tryMerge(tree, mergeToBase).catch((error: Error) => error)
    if (!problem) return
    record.isInConflict = problem instanceof GitError && problem.isConflict
    const why = problem instanceof ApartError ? problem.what : problem.message
    // The round can't end here: the tests would look at a base branch that lacks the fixes.
    throw new Error(`Couldn’t merge the fixes into ${tree.base}: ${why}`)
  })

/** Null when it has worked. Otherwise the error tells whether there is a conflict, with which an agent can help. */
async function tryMerge(tree: Tree, mergeToBase: () => Promise<string | null>): Promise<Error | null> {
  // What others have pushed to this branch can only be merged in the folder that has the branch, which is this one.
  await tree.catchUp()
  const failure = await mergeToBase()
  if (!failure) return null
  const isConflict = await tree.followBase().then(
    () => false,
    error => error instanceof GitError && error.isConflict,
  )
  return new GitError(failure, isConflict)
}

/** Whether something that was sent back still waits for an agent. */
export function hasFixesToDo(record: Stage06Memory): boolean {
  const run = newestRun(record)
  const findingIds = (run && returnFromOf(run))?.findingIds ?? currentReturn(record)?.from.findingIds ?? []
  return returnTasks(record, findingIds).some(isToDo)
}

const isToDo = ({ status }: PhaseTask) => status === 'pending' || status === 'in_progress'

/**
 * Begins the round when somebody only looks at the stage: a run waits for it, and there is something that an agent can mend. Not after
 * that run's round was begun here before.
 */
export function maybeStartReturned(record: Stage06Memory): void {
  const run = newestRun(record)
  const isWaiting = run?.status === 'queued' && returnFromOf(run) !== null
  if (record.working || !isWaiting || stagePhase(record) !== 'returned') return
  if (record.triedReturnRunId === run.id) return
  if (hasFixesToDo(record)) returnDrive(record, { isAsked: false })
}
