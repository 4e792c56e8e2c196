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
import { afterWork, drive, takeUpTalk } from '../drives'
import { finishStage } from '../phases/finish'
import type { Stage06Memory } from '../phases/memory'
import { askingTask, currentRow, phaseStatus, phaseTitle } from '../phases/progress'
import type { LoggedEvent, PhaseApproval, PhaseRow, Stage06View, Stage06Working } from '../phases/records'
import { syncTask } from '../phases/service'
import { log, ofPhase, settingsNow, store, whenLoaded } from '../phases/store'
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
  store.use(projectId, async r => {
    const note = noteOf(input?.note)
    const row = currentRow(r)
    const refused =
      refusedNow(r, 'The coding agent is still working on this stage.') ?? refuse(r, row, input?.phase)
    if (refused) return refused
    if (!row && isStageDone(r.stage)) return exclusive(store, r, () => finishStage(r, note))
    // At once: what a cut-off left half done may be about to be finished.
    const shown = mustBeShown(store, r, mark)
    if (!shown.ok) return shown
    const run = newestRun(r)
    if (!run) return fail('invalid_state', 'This stage has no run.')
    const talk = nextTalk(r)
    // Whoever has asked for a change doesn't want the phase merged without it, nor half of it in the next one.
    if (talk && ((await takeUpTalk(r, 'approval')) || isBusy(r))) {
      return no(
        `${taskLabel(talk.task)} has a message that its agent hasn’t answered yet. It does so now: look at that, then approve again.`,
      )
    }

    const seen = () => mustBeShown(store, r, mark)
    const work = async () => {
      const known = await mustKnowComments(projectId, r.stage.number)
      if (!known.ok) return known
      return row ? mergeAndRecord(r, run, row, note, seen) : finishStage(r, note)
    }
    const answer = await exclusive(store, r, work, row && workOn(row))
    if (!answer.ok) afterWork(r)
    const goesOn = answer.ok && row && currentRow(r) && input?.continueNext !== false && !isBusy(r)
    return goesOn ? drive(r) : answer
  })

const noteOf = (value: unknown) => givenText(value, LONGEST.approvalNote) || null

function refuse(r: Stage06Memory, row: PhaseRow | null, phase: unknown): Result<never> | null {
  const asking = askingTask(r)
  if (asking) return no(`Answer ${taskLabel(asking)}’s question first.`)
  const pending = firstPendingBefore(r.project.stages, r.stage.number)
  if (pending) {
    return fail('conflict', `Stage ${pending.number} must be approved before a phase can be merged.`)
  }
  if (!row) return r.phases.length ? null : no('There is nothing to approve.')
  if (phase !== undefined && Number(phase) !== row.api.number) {
    return no(`Phase ${row.api.number} is the one under review.`)
  }
  return phaseStatus(r, row) === 'review' ? null : no(`${phaseTitle(row)} isn’t finished yet.`)
}

const workOn = ({ api, pr, branch }: PhaseRow): Stage06Working => ({
  since: new Date().toISOString(),
  activity: `Merging ${pr ? `PR #${pr.number}` : (branch ?? 'the phase')}…`,
  phase: api.number,
  task: null,
  planning: false,
})

async function mergeAndRecord(
  r: Stage06Memory,
  run: Run,
  row: PhaseRow,
  note: string | null,
  seen: () => Result<null>,
): Promise<Result<unknown>> {
  r.settings = settingsNow()
  if (r.checkout) await giveUpFix(r, { run, env: await getShellEnv() }, row)
  const announce = (sha: string | null) => writeApproval(r, run, row, { note, sha })
  const merged = await mergePhase(r, run, row, { note, seen, announce })
  if (!merged.ok) {
    monitor(r, WATCH_BUSY_MS)
    return merged
  }
  const recorded = await recordMerge(r, run, row, { ...merged.data, note })
  if (!recorded.ok) {
    const { error } = recorded
    r.error = about(
      error,
      `${phaseTitle(row)} merged, but the Pipeline API didn’t record it: ${error.message}`,
    )
    r.recovery = null
    tryAgain(r)
    return recorded
  }
  return currentRow(r) ? recorded : finishStage(r, note)
}

type Approved = Extract<LoggedEvent, { type: 'approved' }>

/** Not by way of the outbox: whom the service refuses must hear of it before anything is merged. */
async function writeApproval(
  r: Stage06Memory,
  run: Run,
  { api }: PhaseRow,
  { note, sha }: Pick<Approved, 'note' | 'sha'>,
): Promise<Result<unknown>> {
  const of = { phase: api.number, phaseId: exact(api.id) }
  const written = await appendRunLogs(run.id, [
    line.event({ type: 'approved', ...of, note, sha: sha && exact(sha) }),
  ])
  if (written.ok) await store.readOn(r, run)
  return written
}

async function recordMerge(
  r: Stage06Memory,
  run: Run,
  row: PhaseRow,
  merged: Merged & Pick<Approved, 'note'>,
): Promise<Result<unknown>> {
  const approved = await approveInService(r.project.id, row.api.id)
  if (!approved.ok) return approved
  row.api = approved.data
  log(r, run, { type: 'merged', ...merged, ...ofPhase(row) })
  r.error = null
  r.recovery = null
  if (row.pr) {
    const { number, url } = row.pr
    for (const task of row.tasks) syncTask(r, task, { pullRequest: { number, url, state: 'merged' } })
  }
  return approved
}

// ── What was cut off behind the merge ────────────────────────────────────────────────────────────────────────────

/** Nobody has asked for it, so it fails in silence. */
async function takeUpApproval(r: Stage06Memory): Promise<void> {
  const row = currentRow(r)
  const run = newestRun(r)
  const approval = r.events.findLast(
    (event): event is Approved => event.type === 'approved' && event.phaseId === row?.api.id,
  )
  if (!row || !run || !approval || refusedNow(r, '')) return
  const merged = await mergedAs(r, row, approval).catch(() => null)
  if (!merged || refusedNow(r, '') || currentRow(r) !== row) return
  const record = async () => {
    const recorded = await recordMerge(r, run, row, { ...merged, note: approval.note })
    if (!recorded.ok && mayPass(recorded.error)) tryAgain(r)
    return recorded.ok && !currentRow(r) ? finishStage(r, approval.note) : recorded
  }
  await exclusive(store, r, record, workOn(row))
}

/** Null: what was approved isn't on the base branch. */
async function mergedAs(r: Stage06Memory, row: PhaseRow, { sha }: Approved): Promise<Merged | null> {
  if (!sha) return null
  if (r.github && row.pr) {
    const pull = await github.getPullRequest(r.github, row.pr.number)
    const isMerged = pull.ok && pull.data.state === 'merged' && pull.data.headSha === sha
    return isMerged ? { how: 'pull_request', sha: pull.data.mergeCommitSha } : null
  }
  if (!r.checkout) return null
  const { head } = await phaseUnpushed(phaseTarget(r, row))
  if (head && head !== sha) return null
  const { isAncestor, localRef } = plumbing
  const isIn = await lockedGit(r.checkout, handle => isAncestor(handle, sha, localRef(r.base)))
  return isIn ? { how: 'local', sha: null } : null
}

/** A merged pull request isn't looked at any more, so its place in the plan is free. */
function tryAgain(r: Stage06Memory): void {
  clearTimeout(r.monitor ?? undefined)
  r.monitor = setTimeout(
    () => void inWorkspace(r.workspaceId, () => takeUpApproval(r)),
    WATCH_BUSY_MS,
  ).unref()
}

whenLoaded(r => void takeUpApproval(r))
