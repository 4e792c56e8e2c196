// The end of a stage: the user approves what they saw, and the stage's work is merged into the base branch.

import type { SeenLines } from '../../../common/edits'
import type { OwnCommit } from '../../../common/own-work'
import type { Work } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import { fail, messageOf, ok, type Result } from '../../core/result'
import { within } from '../../core/time-limit'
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
  /** Saves what is left to save, and answers what is approved. Null: the gate has opened by itself meanwhile. */
  body(): Promise<Result<Approval | null>>
  /** Null for a stage without a branch of its own: nothing has to be merged. */
  merge?: null
  /** Does what has to follow at once, before the merge. It never fails. */
  afterApproval?(): Promise<unknown>
  /** Called when the work has been merged, the merge has failed, or there was nothing to merge. */
  afterMerge?(): void
  /** What the screens show as work meanwhile. Without it, they show none. */
  shownWork?: Work
}

/**
 * Why the stage's result can't be approved now. Of two who approve it at once, the second learns that it is done. So does whoever
 * tries again after the answer to their approval got lost.
 */
export const notUpForApproval = (
  { stage }: Pick<StageRecord, 'stage'>,
  what: string,
  notReady = `${what} isn’t ready for approval.`,
): Result<never> =>
  fail(
    'invalid_state',
    isStageDone(stage)
      ? `${what} is approved already: somebody was faster, or your first try has worked. Unless that one had your note, nobody has had it yet.`
      : notReady,
  )

/**
 * Refuses an approval whose mark doesn't stand for what there is now, and shows that to the user. The screen got the mark,
 * a digest, together with what it shows.
 */
export function mustBeShown<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  mark: unknown,
): Result<null> {
  return store.approves(record)?.mark === mark ? ok(null) : refuseChanged(store, record)
}

function refuseChanged<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): Result<never> {
  store.emit(record)
  return fail(
    'conflict',
    `${store.approves(record)?.what ?? record.stage.name} changed. Look at it, then approve.`,
  )
}

/** Approves what the mark stands for. Where there is something newer, it is shown instead, and has to be approved anew. */
export async function approve<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  mark: unknown,
  { body, merge: merging, afterApproval, afterMerge, shownWork }: ApprovalOptions,
): Promise<Result<StageViews[K]>> {
  // Nobody begins anything meanwhile, nor approves the same from another window.
  const prepared = await exclusive(store, record, async () => {
    await store.seeOwnCommits(record)
    return mustKnowComments(record.project.id, record.stage.number)
  })
  if (!prepared.ok) return prepared
  const seen: SeenApproval = {
    what: store.approves(record)?.what ?? record.stage.name,
    wasDone: isStageDone(record.stage),
    ownCommits: record.ownCommits,
  }
  const current = mustBeShown(store, record, mark)
  if (!current.ok) return current

  const saveAndApprove = async () => {
    const approval = await body()
    if (!approval.ok || !approval.data) return approval
    // Others may have pushed to the stage's branch meanwhile, and what was saved has joined that.
    await store.seeOwnCommits(record, { fetches: false })
    const hasNewCommits = record.ownCommits.some(
      ({ sha }) => !seen.ownCommits.some(commit => commit.sha === sha),
    )
    if (hasNewCommits) return refuseChanged(store, record)

    const log = await readOnInLog(store, record)
    if (!log.ok) return log
    // This comes before the request: when that arrives and its answer is lost, the commit that it names is merged later.
    const named = await nameApproved(store, record, seen.ownCommits)
    if (!named.ok) return named
    const commits = named.data ?? undefined
    const approved = await sendApproval(
      store,
      record,
      { ...approval.data, commits, seenLines: log.data },
      seen,
    )
    if (!approved.ok) return approved
    record.stage = approved.data
    // What had failed before isn't wanted any more: doing it now would open the stage again.
    record.error = null
    dropStep(record)
    await afterApproval?.()
    await store.refresh(record)
    if (merging !== null) void merge(store, record).then(afterMerge)
    else afterMerge?.()
    return approved
  }
  return exclusive(store, record, saveAndApprove, shownWork)
}

/** For what is still on its way to the service. On a slow line, a stage's log takes a while. */
const DELIVERY_MS = 30_000

/**
 * Reads what others have edited while the result was saved. When that changes it, the user has to look again. Answers how far
 * the logs are known here: the service refuses an approval that hasn't seen the newest edit.
 */
async function readOnInLog<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): Promise<Result<SeenLines>> {
  // The user's own edits have to get there before the approval, or they would count as later ones.
  const isDelivered = await store.delivered(record, within(DELIVERY_MS)).then(
    () => true,
    () => false,
  )
  if (!isDelivered) {
    return fail('network_error', 'Your last changes haven’t reached the service yet. Try again in a moment.')
  }
  const markBefore = store.approves(record)?.mark
  const runs = record.runs.filter(({ id }) => id in record.readUpTo || id === newestRun(record)?.id)
  await Promise.all(runs.map(run => store.readOn(record, run)))
  if (store.approves(record)?.mark !== markBefore) return refuseChanged(store, record)
  return ok(Object.fromEntries(runs.map(({ id }) => [id, record.readUpTo[id] ?? 0])))
}

/** What the user saw when they clicked on "Approve". */
interface SeenApproval {
  /** "The feature list" */
  what: string
  /** The stage was approved already, and may be so anew. */
  wasDone: boolean
  /** What people have committed or merged themselves, and the approval publishes with the stage's work. */
  ownCommits: OwnCommit[]
}

/** Tells the service. When that refuses, the user is shown what is newer. */
async function sendApproval<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  approval: Approval,
  { what, wasDone }: SeenApproval,
): Promise<Result<Stage>> {
  const approved = await approveSurely(record, approval)
  if (approved.ok || mayHaveArrived(approved.error)) return approved

  // Somebody has made a newer version, or another edit: the user must see it before they approve.
  await store.refresh(record)
  await Promise.all(record.runs.map(run => store.readOn(record, run)))
  // Or the stage is approved by now, perhaps by this very approval, when something on the way has sent it twice.
  if (isStageDone(record.stage) && !wasDone) return notUpForApproval(record, what)
  return approved
}

/**
 * The commit that an approval of the stage names. Null: there is no repository here. Fails with a sentence when there can't
 * be one commit, as after two people have changed the same lines.
 */
export async function nameApproved<K extends StageKind, R extends StageRecord>(
  store: Pick<StageStore<K, R>, 'approvedFiles'>,
  record: R,
  ownCommits: readonly OwnCommit[],
): Promise<Result<string[] | null>> {
  if (!record.checkout) return ok(null)
  try {
    // The merge writes these files as they were approved, whatever the branch has.
    const generatedPaths = (await store.approvedFiles(record)).map(({ path }) => path)
    return ok(await noteApproved(targetOf(record), ownCommits, { generatedPaths }))
  } catch (error) {
    return fail('git_failed', messageOf(error))
  }
}

/**
 * Approves the stage. When the answer gets lost, the project tells whether the service has approved all the same. Of a stage
 * that was approved before, it can't tell that.
 */
async function approveSurely({ project, stage }: StageRecord, approval: Approval): Promise<Result<Stage>> {
  const approved = await approveStage(project.id, stage.number, approval)
  if (approved.ok || !mayHaveArrived(approved.error) || isStageDone(stage)) return approved
  const projectNow = await getProject(project.id)
  const stageNow = projectNow.ok && projectNow.data.stages.find(({ number }) => number === stage.number)
  return stageNow && isStageDone(stageNow) ? ok(stageNow) : approved
}

/**
 * Merges the stage's approved work into the base branch. It never fails: the state of the stage's branch tells how it went.
 */
export async function merge<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): Promise<void> {
  if (!record.checkout) return
  const files = await filesToWrite(store, record).catch(() => [])
  const code = store.checkedCode(record)
  await mergeStage(targetOf(record), { run: newestRun(record), files, code })
}

/** The approved files whose text in the repository is another one, or missing. */
async function filesToWrite<K extends StageKind, R extends StageRecord>(store: StageStore<K, R>, record: R) {
  const files = await store.approvedFiles(record)
  const texts = await Promise.all(files.map(({ path }) => readStageFile(targetOf(record), path)))
  return files.filter(({ content }, index) => {
    const text = texts[index]
    const isThere = typeof content === 'string' && typeof text === 'string' && isCopy(content, text)
    return !isThere
  })
}

/**
 * Merges and pushes the work of an approved stage where that is still to be done: the application has ended before it,
 * or the stage was approved on a computer without the repository or the network.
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
  const { merged, unpushed, current: isCheckedOut, busy, error } = branch.data
  if (busy || error) return
  // On a branch that is checked out, the user may have changed the text themselves.
  const needsMerge = !merged || (!isCheckedOut && (await hasOldText(store, record)))
  if (needsMerge) await merge(store, record)
  else if (unpushed !== 0) await publishApproved(record.project)
}

/** Approvals whose texts have been found on the stage's branch. They needn't be compared again. */
const arrivedApprovals = new Set<string>()

/** Whether the branch has another text than the one that was approved. That may be so again after it had been merged. */
async function hasOldText<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): Promise<boolean> {
  const approval = [record.project.id, record.stage.number, record.stage.gate.approvedAt].join()
  if (arrivedApprovals.has(approval)) return false
  const files = await filesToWrite(store, record).catch(() => null)
  if (files?.length === 0) arrivedApprovals.add(approval)
  return Boolean(files?.length)
}
