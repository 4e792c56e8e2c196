// Every stage keeps one record for each project while the application runs: what the pipeline service, the repository and
// the logs of its runs say about it. `stageStore` makes the store of these records. A stage tells it in a `StageSpec` what
// is its own, and its operations work with the `StageStore` that they get (both are in store-types.ts).
//
// An operation goes like this: `change` finds the record and refuses while other work goes on, the operation changes the
// record and writes what has happened with `log`, and `reply` answers with the new view. The parts that do it:
//
// - store-loading.ts reads a record, and reads it again when it has become outdated
// - store-log.ts writes the logs of the runs, and folds them into the record
// - store-showing.ts makes the view of a record, and sends it to the screens
// - store-stopping.ts ends work, and lets go of records

import { device } from '../../core/device'
import { ok } from '../../core/result'
import { describeMissingWork } from '../../git'
import { driveMark, inDrive, inWorkspace } from '../../session'
import type { StageKind } from '../../session/records'
import { takeUpMerge } from './approval'
import { readyHere } from './ready'
import { isInUse, newestRun, type StageRecord, targetOf } from './record'
import { CUT_OFF, closeFailedRun, isOpen } from './runs'
import { recordLoader, refreshRecord, seeOwnCommits } from './store-loading'
import { runLogs } from './store-log'
import { approvalOf, viewOf, viewSender } from './store-showing'
import { workStopper } from './store-stopping'
import type { StageSpec, StageStore } from './store-types'
import { refusedNow } from './work'

export function stageStore<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
): StageStore<K, R> {
  /** By project id. */
  const records = new Map<string, R>()
  const logs = runLogs(spec)
  const stopper = workStopper(spec, records)
  const loader = recordLoader(spec, { records, logs, userChanges: stopper.userChanges, onLoaded })
  const sender = viewSender(spec, { records, loader, isAbandoned: stopper.isAbandoned })

  /** Takes up what was left undone when the application ended, or what was done on another computer. */
  function onLoaded(record: R): void {
    closeCutOffRun(record)
    spec.onLoaded?.(record)
    void takeUpMerge(store, record)
  }

  /** The newest run is open and belongs to this computer, but nothing here works on it: a crash has cut it off. */
  function closeCutOffRun(record: R): void {
    const run = newestRun(record)
    if (!run || !isOpen(run) || run.drive?.device !== device()) return
    void inDrive(driveMark(run), () => closeFailedRun(store, record, run, CUT_OFF))
  }

  const store: StageStore<K, R> = {
    // Finding the record
    recordOf: loader.recordOf,
    async use(projectId, operation, options) {
      const found = await loader.recordOf(projectId, options)
      if (!found.ok) return found
      const record = found.data
      // The user may look at another workspace meanwhile. What the operation sends still belongs to the record's.
      return inWorkspace(record.workspaceId, () => operation(record))
    },
    change: (projectId, operation, options) =>
      store.use(projectId, record => refusedNow(record, spec.busy) ?? operation(record), options),
    refresh: record => refreshRecord(spec, record),
    seeOwnCommits: (record, options) => seeOwnCommits(spec, record, options),

    // Showing it
    reply: record => ok(viewOf(spec, record)),
    emit: sender.emit,
    showAfterWork(record) {
      stopper.dropIfForgotten(record)
      sender.emit(record)
    },

    // What the stage says of itself
    approves: record => approvalOf(spec, record),
    // Asked as if the work had ended: while it goes on, a stage waits for nobody.
    waits: record => spec.waits?.({ ...record, working: null, controller: null, isLocked: false }) ?? null,
    approvedFiles: async record => (await spec.approvedFiles?.(record)) ?? [],
    checkedCode: record => spec.checkedCode?.(record) ?? null,

    // The log
    log: logs.write,
    post: logs.post,
    delivered: logs.delivered,
    readOn: logs.readOn,

    cancel: stopper.cancel,
    driver: {
      state,
      peek,
      mergeApproved,
      ready: readyHere,
      onState: sender.onState,
      halt: stopper.halt,
      forget: stopper.forget,
      running: stopper.running,
      cancelAll: stopper.cancelAll,
      leave: stopper.leave,
    },
  }

  /** What a screen is shown when it opens. `refresh` reads the record again even if it seems to be current. */
  function state(projectId: string, refresh = false) {
    const show = async (record: R) => {
      if (!isInUse(record) && spec.approves?.(record)) await store.seeOwnCommits(record, { fetches: false })
      return store.reply(record)
    }
    return store.use(projectId, show, { reload: refresh })
  }

  function peek(projectId: string) {
    const record = records.get(projectId)
    if (!record) return null
    return { ...viewOf(spec, record), ...(spec.localLogs && { localLogs: spec.localLogs(record) }) }
  }

  /** Answers in a sentence which of the approved work another computer alone has. Null: all of it is here. */
  async function mergeApproved(projectId: string): Promise<string | null> {
    // Another stage's work may have asked for this. Its claim on its own run doesn't belong to this merge, so there is none here.
    const missing = await inDrive(null, () =>
      store.use(projectId, async record => {
        await takeUpMerge(store, record)
        return ok(record.checkout && (await describeMissingWork(targetOf(record), spec.merges?.(record))))
      }),
    )
    return missing.ok ? missing.data : null
  }

  return store
}
