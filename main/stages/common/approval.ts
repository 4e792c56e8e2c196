// The end of a stage: the user's approval of what they saw, and the way of its work onto the base branch.

import type { Work } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import { fail, ok, type Result } from '../../core/result'
import {
  state as branchState,
  findCheckout,
  mergeStage,
  noteApproved,
  publishApproved,
  readStageFile,
} from '../../git'
import { isStageDone, mustKnowComments } from '../../pipeline'
import { approveStage, getProject, mayHaveArrived } from '../../session'
import type { Approval, Stage, StageKind } from '../../session/records'
import { isCopy } from './documents'
import { dropStep } from './kept-step'
import { newestRun, repositoryOf, type StageRecord, targetOf } from './record'
import type { StageStore } from './store-types'
import { exclusive } from './work'

interface ApprovalOptions {
  /** Saves what is left to save, and gives what is approved; null: the gate has opened by itself meanwhile. */
  body(): Promise<Result<Approval | null>>
  /** The stage has no branch of its own. */
  merge?: null
  /** What the next stage needs at once. It never fails. */
  approved?(): Promise<unknown>
  /** When the work is on the base branch, or the merge has failed. */
  merged?(): void
  shown?: Work
}

/** Why the stage's result can't be approved now. Of two who approve it at once, the second learns that it is done. */
export const notUpForApproval = ({ stage }: Pick<StageRecord, 'stage'>, what: string): Result<never> =>
  fail(
    'invalid_state',
    isStageDone(stage)
      ? `${what} is approved already: somebody was faster. If you wrote a note, nobody has had it yet.`
      : `${what} isn’t ready for approval.`,
  )

/** Whatever is newer than what the mark stands for is shown, and has to be looked at before it is approved. */
export function mustBeShown<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  mark: unknown,
): Result<null> {
  return store.approves(record)?.mark === mark ? ok(null) : changed(store, record)
}

function changed<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): Result<never> {
  store.emit(record)
  return fail(
    'conflict',
    `${store.approves(record)?.what ?? record.stage.name} changed. Look at it, then approve.`,
  )
}

/** Only what the mark stands for: whatever is newer has to be seen first. */
export async function approve<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  mark: unknown,
  { body, merge: merging, approved: followUp, merged, shown }: ApprovalOptions,
): Promise<Result<StageViews[K]>> {
  // Nobody begins anything meanwhile, nor approves the same from another window.
  const known = await exclusive(store, record, async () => {
    await store.seeOwnCommits(record)
    return mustKnowComments(record.project.id, record.stage.number)
  })
  if (!known.ok) return known
  const what = store.approves(record)?.what ?? record.stage.name
  const wasDone = isStageDone(record.stage)
  const current = mustBeShown(store, record, mark)
  if (!current.ok) return current
  const { ownCommits } = record
  return exclusive(
    store,
    record,
    async () => {
      const approval = await body()
      if (!approval.ok || !approval.data) return approval
      // Others may have pushed to the stage's branch meanwhile, and what was saved has joined that.
      await store.seeOwnCommits(record, { fetches: false })
      if (record.ownCommits.some(({ sha }) => !ownCommits.some(shown => shown.sha === sha))) {
        return changed(store, record)
      }
      // The folder may be gone by now.
      const target = record.checkout && targetOf(record)
      const note = async (areApproved: boolean) =>
        target ? noteApproved(target, ownCommits, areApproved).catch(() => undefined) : undefined
      // First: it may arrive without an answer, or before a kill, and what it names is merged later then.
      const commits = await note(true)
      const approved = await approveSurely(record, { ...approval.data, commits })
      if (!approved.ok) {
        if (mayHaveArrived(approved.error)) return approved
        // Somebody has made a newer version: the user must see that one before they approve.
        await store.refresh(record)
        // Perhaps by this very approval, when something on the way has sent it twice.
        if (isStageDone(record.stage) && !wasDone) return notUpForApproval(record, what)
        await note(false)
        return approved
      }
      record.stage = approved.data
      // What had failed before isn't wanted any more: doing it now would open the stage again.
      record.error = null
      dropStep(record)
      await followUp?.()
      await store.refresh(record)
      if (merging !== null) void merge(store, record).then(merged)
      else merged?.()
      return approved
    },
    shown,
  )
}

/** The answer may be lost after the service has approved: that is no failure, and nothing must be taken back then. */
async function approveSurely({ project, stage }: StageRecord, approval: Approval): Promise<Result<Stage>> {
  const approved = await approveStage(project.id, stage.number, approval)
  if (approved.ok || !mayHaveArrived(approved.error) || isStageDone(stage)) return approved
  const now = await getProject(project.id)
  const stageNow = now.ok && now.data.stages.find(({ number }) => number === stage.number)
  return stageNow && isStageDone(stageNow) ? ok(stageNow) : approved
}

/** Never fails: the stage's branch tells how it went. */
export async function merge<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): Promise<void> {
  if (!record.checkout) return
  const files = await otherFiles(store, record).catch(() => [])
  await mergeStage(targetOf(record), { run: newestRun(record), files, code: store.checkedCode(record) })
}

/** What was approved and isn't in the repository yet. */
async function otherFiles<K extends StageKind, R extends StageRecord>(store: StageStore<K, R>, record: R) {
  const files = await store.approvedFiles(record)
  const texts = await Promise.all(files.map(({ path }) => readStageFile(targetOf(record), path)))
  return files.filter(({ content }, at) => {
    const text = texts[at]
    return !(typeof content === 'string' && typeof text === 'string' && isCopy(content, text))
  })
}

/**
 * Takes up an approved stage whose work isn't on the base branch, or only on this computer's: the application has ended
 * in between, or the stage was approved on a computer without the repository or the network.
 */
export async function takeUpMerge<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): Promise<void> {
  if (!isStageDone(record.stage)) return
  // The repository may have been cloned since then, for another stage.
  record.checkout ??= await findCheckout(record.project.id, repositoryOf(record.project))
  if (!record.checkout) return
  const branch = await branchState(record.project.id, record.stage.number)
  if (!branch.ok) return
  const { merged, unpushed, current, busy, error } = branch.data
  if (busy || error) return
  // In the folder the user may have changed the text themselves.
  if (!merged || (!current && (await isOlder(store, record)))) await merge(store, record)
  else if (unpushed !== 0) await publishApproved(record.project)
}

/** Approvals whose texts are on the stage's branch. */
const arrived = new Set<string>()

/** The branch has another text than the one that was approved, perhaps again after it had been merged. */
async function isOlder<K extends StageKind, R extends StageRecord>(store: StageStore<K, R>, record: R) {
  const approval = [record.project.id, record.stage.number, record.stage.gate.approvedAt].join()
  if (arrived.has(approval)) return false
  const others = await otherFiles(store, record).catch(() => null)
  if (others?.length === 0) arrived.add(approval)
  return Boolean(others?.length)
}
