// The user's approval of a phase: the phase is merged, that is recorded, and the next one begins. When the application ends
// between the merge and its record, the record is made as soon as the stage is loaded again.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { mayPass } from '../../../core/may-pass'
import { exact, getShellEnv } from '../../../core/process'
import { about, fail, type Result } from '../../../core/result'
import { github, leaveFilesOut, lockedGit, phaseUnpushed, plumbing } from '../../../git'
import { firstPendingBefore, isStageDone, mustKnowComments } from '../../../pipeline'
import { appendRunLogs, approvePhase as approveInService, inWorkspace } from '../../../session'
import type { Run } from '../../../session/records'
import { mustBeShown } from '../../common/approval'
import { line } from '../../common/log'
import { isBusy, newestRun } from '../../common/record'
import { exclusive, no, refusedNow } from '../../common/work'
import { afterWork, answerWaitingMessages, drive } from '../drives'
import { finishStage } from '../phases/finish'
import type { Stage06Memory } from '../phases/memory'
import { askingTask, currentRow, phaseStatus, phaseTitle } from '../phases/progress'
import type { LoggedEvent, PhaseApproval, PhaseRow, Stage06View, Stage06Working } from '../phases/records'
import { syncTask } from '../phases/service'
import { log, ofPhase, onLoaded, settingsNow, store } from '../phases/store'
import { nextTalk } from '../phases/threads'
import { type Merged, mergePhase } from '../pull-request/merge'
import { phaseTarget } from '../pull-request/open'
import { monitor, WATCH_BUSY_MS } from '../pull-request/refresh'
import { taskLabel } from '../tasks/ids'
import { giveUpFix } from '../turns/pull-request'

/** `mark` stands for what the user was shown: when there is something newer, the approval is refused. */
export const approvePhase = (
  projectId: string,
  input: Partial<PhaseApproval> | undefined,
  mark: unknown,
): Promise<Result<Stage06View>> =>
  store.use(projectId, async record => {
    const note = noteOf(input?.note)
    /** The phase under review. Null: all are merged, so the approval is for the whole stage. */
    const row = currentRow(record)
    const refused =
      refusedNow(record, 'The coding agent is still working on this stage.') ??
      refuse(record, row, input?.phase)
    if (refused) return refused
    if (!row && isStageDone(record.stage)) return exclusive(store, record, () => finishStage(record, note))

    // Checked before anything is awaited: an earlier approval may be about to be recorded, which changes what is shown.
    const checkShown = () => mustBeShown(store, record, mark)
    const shown = checkShown()
    if (!shown.ok) return shown
    const run = newestRun(record)
    if (!run) return fail('invalid_state', 'This stage has no run.')

    const talk = nextTalk(record)
    // Whoever has asked for a change doesn't want the phase merged without it, nor half of it in the next one.
    if (talk && ((await answerWaitingMessages(record, { fromAnybody: true })) || isBusy(record))) {
      return no(
        `${taskLabel(talk.task)} has a message that its agent hasn’t answered yet. It does so now: look at that, then approve again.`,
      )
    }

    const approve = async () => {
      const comments = await mustKnowComments(projectId, record.stage.number)
      if (!comments.ok) return comments
      return row ? mergeAndRecord(record, run, row, note, checkShown) : finishStage(record, note)
    }
    const answer = await exclusive(store, record, approve, row && mergingWork(row))
    if (!answer.ok) afterWork(record)

    const hasNextPhase = answer.ok && row !== null && currentRow(record) !== null
    const goesOn = hasNextPhase && input?.continueNext !== false && !isBusy(record)
    return goesOn ? drive(record) : answer
  })

const noteOf = (value: unknown) => givenText(value, LONGEST.approvalNote) || null

/** Why the phase can't be approved now. `phase` is the number of the one that the user has approved. */
function refuse(record: Stage06Memory, row: PhaseRow | null, phase: unknown): Result<never> | null {
  const asking = askingTask(record)
  if (asking) return no(`Answer ${taskLabel(asking)}’s question first.`)
  const pending = firstPendingBefore(record.project.stages, record.stage.number)
  if (pending) {
    return fail('conflict', `Stage ${pending.number} must be approved before a phase can be merged.`)
  }
  if (!row) return record.phases.length ? null : no('There is nothing to approve.')
  if (phase !== undefined && Number(phase) !== row.api.number) {
    return no(`Phase ${row.api.number} is the one under review.`)
  }
  return phaseStatus(record, row) === 'review' ? null : no(`${phaseTitle(row)} isn’t finished yet.`)
}

/** What the screen shows while the phase is merged. */
function mergingWork({ api, pr, branch }: PhaseRow): Stage06Working {
  const whatIsMerged = pr ? `PR #${pr.number}` : (branch ?? 'the phase')
  return {
    since: new Date().toISOString(),
    activity: `Merging ${whatIsMerged}…`,
    phase: api.number,
    task: null,
    planning: false,
  }
}

async function mergeAndRecord(
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  note: string | null,
  checkShown: () => Result<null>,
): Promise<Result<unknown>> {
  record.settings = settingsNow()
  if (record.checkout) await giveUpFix(record, { run, env: await getShellEnv() }, row)

  const announce = (sha: string | null) => writeApproval(record, run, row, { note, sha })
  const merged = await mergePhase(record, run, row, { note, checkShown, announce })
  if (!merged.ok) {
    monitor(record, WATCH_BUSY_MS)
    return merged
  }
  // The user was shown them, and has added what belongs to the phase. Later phases and stages don't ask once more.
  if (record.checkout) await leaveFilesOut(record.checkout).catch(() => {})

  const recorded = await recordMerge(record, run, row, { ...merged.data, note })
  if (!recorded.ok) {
    const { error } = recorded
    const message = `${phaseTitle(row)} merged, but the Pipeline API didn’t record it: ${error.message}`
    record.error = about(error, message)
    record.recovery = null
    recordLater(record)
    return recorded
  }
  return currentRow(record) ? recorded : finishStage(record, note)
}

type ApprovalEvent = Extract<LoggedEvent, { type: 'approved' }>

/**
 * Writes into the run's log that this commit is approved. It doesn't go through the outbox: when the service refuses the user,
 * that has to be known before anything is merged.
 */
async function writeApproval(
  record: Stage06Memory,
  run: Run,
  { api }: PhaseRow,
  { note, sha }: Pick<ApprovalEvent, 'note' | 'sha'>,
): Promise<Result<unknown>> {
  const event = line.event({
    type: 'approved',
    phase: api.number,
    // What is `exact` is logged letter for letter, also where it looks like a secret: the phase is found by it later.
    phaseId: exact(api.id),
    note,
    sha: sha && exact(sha),
  })
  const sent = await appendRunLogs(run.id, [event])
  if (sent.ok) await store.readOn(record, run)
  return sent
}

/** Approves the phase in the service and logs its merge. */
async function recordMerge(
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  merged: Merged & Pick<ApprovalEvent, 'note'>,
): Promise<Result<unknown>> {
  const approved = await approveInService(record.project.id, row.api.id, skippedFeatures(row))
  if (!approved.ok) return approved
  row.api = approved.data
  log(record, run, { type: 'merged', ...merged, ...ofPhase(row) })
  record.error = null
  record.recovery = null
  if (row.pr) {
    const { number, url } = row.pr
    for (const task of row.tasks) syncTask(record, task, { pullRequest: { number, url, state: 'merged' } })
  }
  return approved
}

/** The names of the phase's features that nobody has built, since the user has skipped all of their tasks. */
function skippedFeatures({ features, tasks }: PhaseRow): string[] {
  return features.flatMap(({ id, name, changes }) => {
    // Tasks that change a built feature may name that one.
    const itsTasks = tasks.filter(({ feature }) => feature !== null && [id, changes].includes(feature))
    return itsTasks.length && itsTasks.every(({ status }) => status === 'canceled') ? name : []
  })
}

// ── Merges that were cut off before their record ─────────────────────────────────────────────────────────────────

/** Records a merge whose approval is in the log, but not its end. Nobody waits for that, so a failure shows nothing. */
async function recordCutOffMerge(record: Stage06Memory): Promise<void> {
  const row = currentRow(record)
  const run = newestRun(record)
  const approval = record.events.findLast(
    (event): event is ApprovalEvent => event.type === 'approved' && event.phaseId === row?.api.id,
  )
  // The refusal's text is empty, since nobody reads it.
  if (!row || !run || !approval || refusedNow(record, '')) return
  const merged = await mergedAs(record, row, approval).catch(() => null)
  // Meanwhile, somebody may have begun to work, or the phase may have been recorded.
  if (!merged || refusedNow(record, '') || currentRow(record) !== row) return

  const saveMerge = async () => {
    const recorded = await recordMerge(record, run, row, { ...merged, note: approval.note })
    if (!recorded.ok && mayPass(recorded.error)) recordLater(record)
    return recorded.ok && !currentRow(record) ? finishStage(record, approval.note) : recorded
  }
  await exclusive(store, record, saveMerge, mergingWork(row))
}

/** How the approved commit came onto the base branch. Null: it isn't there. */
async function mergedAs(
  record: Stage06Memory,
  row: PhaseRow,
  { sha }: ApprovalEvent,
): Promise<Merged | null> {
  if (!sha) return null
  if (record.github && row.pr) {
    const pull = await github.getPullRequest(record.github, row.pr.number)
    const isMerged = pull.ok && pull.data.state === 'merged' && pull.data.headSha === sha
    return isMerged ? { how: 'pull_request', sha: pull.data.mergeCommitSha } : null
  }
  if (!record.checkout) return null
  const { head } = await phaseUnpushed(phaseTarget(record, row))
  // Since the approval, the phase's branch has moved to another commit, which has to be approved anew.
  if (head && head !== sha) return null
  const { isAncestor, localRef } = plumbing
  const isOnBase = await lockedGit(record.checkout, handle => isAncestor(handle, sha, localRef(record.base)))
  return isOnBase ? { how: 'local', sha: null } : null
}

/** Tries again after a while. The timer is that which looks at the pull request: a merged one needs no more looks. */
function recordLater(record: Stage06Memory): void {
  clearTimeout(record.monitor ?? undefined)
  record.monitor = setTimeout(
    () => void inWorkspace(record.workspaceId, () => recordCutOffMerge(record)),
    WATCH_BUSY_MS,
  ).unref()
}

onLoaded(record => void recordCutOffMerge(record))
