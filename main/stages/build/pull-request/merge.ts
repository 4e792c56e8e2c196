// Merges an approved phase into the base branch: by its pull request, or on this computer when it has none. Only what the user
// has seen is merged, and no commit of the phase is left behind.

import { OS } from '../../../core/platform'
import { fail, messageOf, ok, type Result, type WayOn } from '../../../core/result'
import {
  type Checkout,
  enterPhase,
  findPhaseCommit,
  github,
  lockedGit,
  mergePhaseLocally,
  phaseUnpushed,
  plumbing,
  settleMergedPhase,
} from '../../../git'
import { noteSuccessfulUse } from '../../../integrations'
import type { Run } from '../../../session/records'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow, Stage06Event } from '../phases/records'
import { log, ofPhase, store, updateWorking } from '../phases/store'
import { ensurePullRequest, phaseTarget, pushAll } from './open'
import type { PullRequestReport } from './records'
import { refreshReport } from './refresh'

export type Merged = Pick<Extract<Stage06Event, { type: 'merged' }>, 'how' | 'sha'>

interface Merging {
  note: string | null
  /** Refuses when something is newer than what the user has seen. */
  checkShown(): Result<null>
  /** Logs that this commit is about to be merged. Fails when the user may not approve it. */
  announce(sha: string | null): Promise<Result<unknown>>
}

/** Where the user can decide whether a merge needs green checks. */
const CHECKS_SETTING = 'Settings → Repository providers'

/** Has the screen offer a way to that setting. */
const WITH_SETTINGS = { way: { open: 'repositories' } as WayOn }

const refuse = (message: string, more?: typeof WITH_SETTINGS) => fail('merge_failed', message, more)

/** Never throws: a failure is answered. */
export async function mergePhase(
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  merging: Merging,
): Promise<Result<Merged>> {
  try {
    await store.seeOwnCommits(record, { fetches: false })
    const shown = merging.checkShown()
    if (!shown.ok) return shown

    const unpushedCommit = row.commits.findLast(({ pushed }) => pushed === false)?.sha
    await ensurePullRequest(record, run, row)
    store.emit(record)
    const pushProblem = row.pr?.state === 'merged' ? null : await pushAll(record, run, row)
    if (pushProblem) return refuse(pushProblem)

    if (record.github && row.pr) {
      return await mergeOnGitHub(record, record.github, row, { ...merging, unpushedCommit })
    }
    if (record.github && record.settings.requireGreenChecks) {
      return refuse(
        `${record.gitError ?? 'This phase has no pull request.'} ${CHECKS_SETTING} requires green checks.`,
        WITH_SETTINGS,
      )
    }
    return await mergeHere(record, run, row, merging)
  } catch (error) {
    return refuse(messageOf(error))
  }
}

// ── On GitHub ────────────────────────────────────────────────────────────────────────────────────────────────────

async function mergeOnGitHub(
  record: Stage06Memory,
  repository: string,
  row: PhaseRow,
  { note, checkShown, announce, unpushedCommit }: Merging & { unpushedCommit?: string },
): Promise<Result<Merged>> {
  const report = await refreshReport(record, row)
  if (!report || !row.pr) return refuse('This phase has no pull request.')
  const { number, state, headSha } = report
  updateWorking(record, { activity: `Merging PR #${number}…` })
  const refused = refusalOf(record, row, report)
  if (refused) return refused
  const shown = checkShown()
  if (!shown.ok) return shown

  // A commit of the phase that was on one computer alone has to be in the pull request by now.
  const comparison = unpushedCommit ? await github.hasCommit(repository, headSha, unpushedCommit) : ok(true)
  if (!comparison.ok) return refuse(comparison.error.message)
  const hasAllCommits = comparison.data
  if (!hasAllCommits) {
    return refuse(
      `PR #${number} doesn’t have all commits of this phase yet. If another computer has made them, open the stage there. Then approve again.`,
    )
  }
  const allowed = await announce(headSha)
  if (!allowed.ok) return allowed

  let sha: string | null = null
  if (state === 'open') {
    const ready = report.draft ? await makeReady(repository, row.pr) : ok(null)
    if (!ready.ok) return refuse(ready.error.message)
    const merged = await mergePullRequest(repository, row, report, note)
    if (!merged.ok) return refuse(merged.error.message)
    sha = merged.data
  }

  row.pr.state = 'merged'
  row.pr.draft = false
  await settleCheckout(record, row)
  return ok({ how: 'pull_request', sha })
}

/** Why the pull request can't be merged as it stands. Null: it can, or it was merged already. */
function refusalOf(
  { settings }: Stage06Memory,
  { checks }: PhaseRow,
  { number, state, base, mergeable, problems, ci }: PullRequestReport,
): Result<never> | null {
  const pr = `PR #${number}`
  if (state === 'closed') {
    return fail('pr_closed', `${pr} was closed on GitHub. Reopen it, then approve again.`)
  }
  if (state === 'merged') return null
  if (mergeable === 'conflicts' || mergeable === 'behind') {
    const why = problems.join(' · ') || `it conflicts with ${base}`
    return fail('pr_blocked', `${pr} can’t be merged yet: ${why}.`)
  }

  if (!settings.requireGreenChecks) return null
  if (ci.unread) {
    return refuse(
      `Couldn’t read the checks of ${pr}: ${ci.unread} ${CHECKS_SETTING} requires green checks.`,
      WITH_SETTINGS,
    )
  }
  if (ci.state === 'pending') {
    return fail(
      'checks_pending',
      `Checks are still running on ${pr} (${checks?.summary}). Approve once they pass — ${CHECKS_SETTING} requires green checks.`,
      WITH_SETTINGS,
    )
  }
  if (ci.state === 'failure') {
    return fail(
      'checks_failed',
      `Checks failed on ${pr} (${checks?.summary}). Fix them, or turn off "Require green checks" in ${CHECKS_SETTING}.`,
      WITH_SETTINGS,
    )
  }
  return null
}

/** GitHub doesn't merge drafts. */
async function makeReady(repository: string, pr: NonNullable<PhaseRow['pr']>): Promise<Result<unknown>> {
  if (!pr.nodeId) {
    const read = await github.getPullRequest(repository, pr.number)
    if (!read.ok) return read
    pr.nodeId = read.data.nodeId
  }
  return github.markReadyForReview(pr.nodeId)
}

/** Answers the merge's commit. Null: GitHub didn't tell it. */
async function mergePullRequest(
  repository: string,
  row: PhaseRow,
  { number, headSha }: PullRequestReport,
  note: string | null,
): Promise<Result<string | null>> {
  const merged = await github.mergePullRequest(repository, number, {
    title: `Merge phase ${row.api.number} · ${row.api.name} (#${number})`,
    message: [note, 'Approved in Plovin Arbenza.'].filter(Boolean).join('\n\n'),
    ...(headSha && { sha: headSha }),
  })
  if (merged.ok) {
    noteSuccessfulUse('github')
    return merged
  }
  // GitHub may have merged it, and only its answer was lost.
  const pull = await github.getPullRequest(repository, number)
  const isMerged = pull.ok && pull.data.state === 'merged' && pull.data.headSha === headSha
  return isMerged ? ok(pull.data.mergeCommitSha) : merged
}

/** Brings the checkout to the merged base branch. The phase is merged by now, so an error is only noted. */
async function settleCheckout(record: Stage06Memory, row: PhaseRow): Promise<void> {
  if (!record.checkout) return
  updateWorking(record, { activity: `Updating ${record.base} in ${record.checkout.display}…` })
  const gitError = await settleMergedPhase(phaseTarget(record, row)).catch(messageOf)
  record.gitError = gitError
  record.gitTrouble = null
}

// ── On this computer ─────────────────────────────────────────────────────────────────────────────────────────────

async function mergeHere(
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  { checkShown, announce }: Merging,
): Promise<Result<Merged>> {
  if (!record.checkout || !row.branch) {
    return fail(
      'invalid_state',
      `This phase has no pull request and ${OS.thisDevice} has no checkout of the project to merge it from.`,
    )
  }
  updateWorking(record, { activity: `Merging ${row.branch}…` })
  await noteOthers(record, record.checkout, run, row)
  await store.seeOwnCommits(record, { fetches: false })
  const shown = checkShown()
  if (!shown.ok) return shown
  const { head } = await phaseUnpushed(phaseTarget(record, row))
  const allowed = await announce(head)
  if (!allowed.ok) return allowed
  const sha = await mergePhaseLocally(phaseTarget(record, row), { runId: run.id, head })
  return ok({ how: 'local', sha: sha || null })
}

/**
 * Adds the newest commit that others have pushed to the phase's commits. It will be merged as well, so the user has to see it.
 */
async function noteOthers(record: Stage06Memory, checkout: Checkout, run: Run, row: PhaseRow): Promise<void> {
  await lockedGit(checkout, plumbing.fetch)
  await enterPhase(phaseTarget(record, row))
  const newest = await findPhaseCommit(phaseTarget(record, row), { since: row.commits.at(-1)?.sha })
  if (!newest || row.commits.some(({ sha }) => sha === newest.sha)) return
  const { files, ...commit } = newest
  log(record, run, {
    type: 'commit',
    ...ofPhase(row),
    ...commit,
    files: files.length,
    task: null,
  })
}
