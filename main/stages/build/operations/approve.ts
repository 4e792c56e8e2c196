// The user's approval of a phase: it is merged, recorded, and the next one begins. What a cut-off left half done behind the
// merge is done when the stage is loaded again.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { mayPass } from '../../../core/may-pass'
import { exact, getShellEnv } from '../../../core/process'
import { about, fail, type Result } from '../../../core/result'
import { github, lockedGit, phaseUnpushed, plumbing } from '../../../git'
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

export const approvePhase = (
  projectId: string,
  input: Partial<PhaseApproval> | undefined,
  mark: unknown,
): Promise<Result<Stage06View>> =>
  store.use(projectId, async record => {
    const note = noteOf(input?.note)
    const row = currentRow(record)
    const refused =
      refusedNow(record, 'The coding agent is still working on this stage.') ??
      refuse(record, row, input?.phase)
    if (refused) return refused
    if (!row && isStageDone(record.stage)) return exclusive(store, record, () => finishStage(record, note))
    // At once: what a cut-off left half done may be about to be finished.
    const shown = mustBeShown(store, record, mark)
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

    const seen = () => mustBeShown(store, record, mark)
    const work = async () => {
      const known = await mustKnowComments(projectId, record.stage.number)
      if (!known.ok) return known
      return row ? mergeAndRecord(record, run, row, note, seen) : finishStage(record, note)
    }
    const answer = await exclusive(store, record, work, row && workOn(row))
    if (!answer.ok) afterWork(record)
    const goesOn = answer.ok && row && currentRow(record) && input?.continueNext !== false && !isBusy(record)
    return goesOn ? drive(record) : answer
  })

const noteOf = (value: unknown) => givenText(value, LONGEST.approvalNote) || null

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

const workOn = ({ api, pr, branch }: PhaseRow): Stage06Working => ({
  since: new Date().toISOString(),
  activity: `Merging ${pr ? `PR #${pr.number}` : (branch ?? 'the phase')}…`,
  phase: api.number,
  task: null,
  planning: false,
})

async function mergeAndRecord(
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  note: string | null,
  seen: () => Result<null>,
): Promise<Result<unknown>> {
  record.settings = settingsNow()
  if (record.checkout) await giveUpFix(record, { run, env: await getShellEnv() }, row)
  const announce = (sha: string | null) => writeApproval(record, run, row, { note, sha })
  const merged = await mergePhase(record, run, row, { note, seen, announce })
  if (!merged.ok) {
    monitor(record, WATCH_BUSY_MS)
    return merged
  }
  const recorded = await recordMerge(record, run, row, { ...merged.data, note })
  if (!recorded.ok) {
    const { error } = recorded
    record.error = about(
      error,
      `${phaseTitle(row)} merged, but the Pipeline API didn’t record it: ${error.message}`,
    )
    record.recovery = null
    tryAgain(record)
    return recorded
  }
  return currentRow(record) ? recorded : finishStage(record, note)
}

type Approved = Extract<LoggedEvent, { type: 'approved' }>

/** Not by way of the outbox: whom the service refuses must hear of it before anything is merged. */
async function writeApproval(
  record: Stage06Memory,
  run: Run,
  { api }: PhaseRow,
  { note, sha }: Pick<Approved, 'note' | 'sha'>,
): Promise<Result<unknown>> {
  const of = { phase: api.number, phaseId: exact(api.id) }
  const written = await appendRunLogs(run.id, [
    line.event({ type: 'approved', ...of, note, sha: sha && exact(sha) }),
  ])
  if (written.ok) await store.readOn(record, run)
  return written
}

async function recordMerge(
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  merged: Merged & Pick<Approved, 'note'>,
): Promise<Result<unknown>> {
  const approved = await approveInService(record.project.id, row.api.id)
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

// ── What was cut off behind the merge ────────────────────────────────────────────────────────────────────────────

/** Nobody has asked for it, so it fails in silence. */
async function takeUpApproval(record: Stage06Memory): Promise<void> {
  const row = currentRow(record)
  const run = newestRun(record)
  const approval = record.events.findLast(
    (event): event is Approved => event.type === 'approved' && event.phaseId === row?.api.id,
  )
  if (!row || !run || !approval || refusedNow(record, '')) return
  const merged = await mergedAs(record, row, approval).catch(() => null)
  if (!merged || refusedNow(record, '') || currentRow(record) !== row) return
  const saveMerge = async () => {
    const recorded = await recordMerge(record, run, row, { ...merged, note: approval.note })
    if (!recorded.ok && mayPass(recorded.error)) tryAgain(record)
    return recorded.ok && !currentRow(record) ? finishStage(record, approval.note) : recorded
  }
  await exclusive(store, record, saveMerge, workOn(row))
}

/** Null: what was approved isn't on the base branch. */
async function mergedAs(record: Stage06Memory, row: PhaseRow, { sha }: Approved): Promise<Merged | null> {
  if (!sha) return null
  if (record.github && row.pr) {
    const pull = await github.getPullRequest(record.github, row.pr.number)
    const isMerged = pull.ok && pull.data.state === 'merged' && pull.data.headSha === sha
    return isMerged ? { how: 'pull_request', sha: pull.data.mergeCommitSha } : null
  }
  if (!record.checkout) return null
  const { head } = await phaseUnpushed(phaseTarget(record, row))
  if (head && head !== sha) return null
  const { isAncestor, localRef } = plumbing
  const isIn = await lockedGit(record.checkout, handle => isAncestor(handle, sha, localRef(record.base)))
  return isIn ? { how: 'local', sha: null } : null
}

/** A merged pull request isn't looked at any more, so its place in the plan is free. */
function tryAgain(record: Stage06Memory): void {
  clearTimeout(record.monitor ?? undefined)
  record.monitor = setTimeout(
    () => void inWorkspace(record.workspaceId, () => takeUpApproval(record)),
    WATCH_BUSY_MS,
  ).unref()
}

onLoaded(record => void takeUpApproval(record))
