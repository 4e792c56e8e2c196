// Opens the pull request of a phase as soon as there is something to show, and another one when somebody merges it before the
// phase is finished.

import { messageOf } from '../../../core/result'
import { GITHUB_HOST, github, type PhaseTarget, phaseUnpushed, pushPhase } from '../../../git'
import { noteSuccessfulUse } from '../../../integrations'
import type { Run } from '../../../session/records'
import { targetOf } from '../../common/record'
import type { GitTrouble, Stage06Memory } from '../phases/memory'
import { phaseStatus } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase } from '../phases/store'
import { prBody, prTitle } from './body'

/** Where git finds the phase: the checkout, the stage and the phase's branch. */
export const phaseTarget = (record: Stage06Memory, { api }: PhaseRow): PhaseTarget => ({
  ...targetOf(record),
  phase: api,
})

/** Shows an error that doesn't stop the work. With `gitTrouble`, it disappears once that works again. */
export function noteGitError(
  record: Stage06Memory,
  gitError: string,
  gitTrouble: GitTrouble | null = null,
): void {
  record.gitError = gitError
  record.gitTrouble = gitTrouble
}

/** Takes back an error of this kind, because the same has worked now. */
export function forgetGitError(record: Stage06Memory, about: GitTrouble): void {
  if (record.gitTrouble === about) {
    record.gitError = null
    record.gitTrouble = null
  }
}

/**
 * The phase's pull request in the repository that the project has now. When the project has got another repository, the number
 * stands for something else there, and the phase has none: then the row forgets it. A repository that was only renamed still
 * has it. Throws when GitHub can't be asked.
 */
export async function pullRequestOf(
  { github: repository }: Stage06Memory,
  row: PhaseRow,
): Promise<PhaseRow['pr']> {
  const { pr, branch } = row
  if (!pr || !repository || isInRepository(repository, pr)) return pr
  const pull = await github.getPullRequest(repository, pr.number)
  if (!pull.ok && pull.error.code !== 'not_found') throw new Error(pull.error.message)
  const isStillThere = pull.ok && pull.data.headRef === branch
  if (isStillThere) return pr
  if (row.pr === pr) {
    row.pr = null
    row.report = null
    row.checks = null
  }
  return null
}

const isInRepository = (repository: string, { url }: NonNullable<PhaseRow['pr']>): boolean =>
  url.toLowerCase().startsWith(`https://${GITHUB_HOST}/${repository}/`.toLowerCase())

/** Opens a pull request when the phase needs one. It never throws: an error is noted, and the next call tries again. */
export async function ensurePullRequest(record: Stage06Memory, run: Run, row: PhaseRow): Promise<void> {
  const { github: repository } = record
  if (!repository || !row.branch) return
  try {
    const existing = await pullRequestOf(record, row)
    if (existing && !(await wasMergedEarly(record, repository, row))) return
    const pushProblem = await pushAll(record, run, row)
    if (pushProblem) return

    const opened = await github.openPullRequest(repository, {
      title: prTitle(record, row),
      head: row.branch,
      base: record.base,
      body: prBody(record, row),
      draft: record.settings.draftPullRequests,
    })
    if (!opened.ok) throw new Error(opened.error.message)
    noteSuccessfulUse('github')

    const { number, url, draft, nodeId } = opened.data
    log(record, run, { type: 'pr', number, url, draft, nodeId, ...ofPhase(row) })
    row.report = null
    row.checks = null
    forgetGitError(record, 'open')
  } catch (error) {
    noteGitError(record, `Couldn’t open the pull request: ${messageOf(error)}`, 'open')
  }
}

/**
 * Pushes all commits of the phase's branch. Answers why that didn't work, which is noted as well. Null: everything is pushed,
 * or there is no checkout here.
 */
export async function pushAll(record: Stage06Memory, run: Run, row: PhaseRow): Promise<string | null> {
  if (!record.checkout) return null
  const { branch, head, unpushed } = await phaseUnpushed(phaseTarget(record, row))
  // While the branch isn't on the remote, `unpushed` is null.
  if (head && unpushed !== 0) {
    const reason = await pushPhase(phaseTarget(record, row))
    if (reason) {
      noteGitError(record, `Couldn’t push ${branch}: ${reason}`, 'push')
      return record.gitError
    }
    log(record, run, { type: 'pushed', ...ofPhase(row) })
    row.pushedHead = head
  }
  forgetGitError(record, 'push')
  return null
}

/**
 * Whether somebody has merged the pull request before the phase was finished, so that the base branch lacks its later commits.
 */
async function wasMergedEarly(record: Stage06Memory, repository: string, row: PhaseRow): Promise<boolean> {
  if (!row.pr || phaseStatus(record, row) !== 'review') return false
  const pull = await github.getPullRequest(repository, row.pr.number)
  if (!pull.ok) return false
  const { state, draft, headSha } = pull.data
  row.pr.state = state
  row.pr.draft = draft
  if (state !== 'merged') return false

  const branch = record.checkout && (await phaseUnpushed(phaseTarget(record, row)))
  const newestCommit = branch?.head ?? row.commits.at(-1)?.sha
  const comparison = newestCommit ? await github.hasCommit(repository, headSha, newestCommit) : null
  return comparison?.ok === true && !comparison.data
}

/** The last update of each pull request's text. The next one waits for it, so that an older text never arrives last. */
const lastUpdates = new WeakMap<PhaseRow, Promise<unknown>>()

/** Writes the pull request's text anew, in the background. */
export function updatePrBody(record: Stage06Memory, row: PhaseRow): void {
  const { github: repository } = record
  if (!repository || row.pr?.state !== 'open') return
  const { number } = row.pr
  const update = async () => {
    if (await pullRequestOf(record, row)) {
      await github.updatePullRequest(repository, number, { body: prBody(record, row) })
    }
  }
  const lastUpdate = lastUpdates.get(row) ?? Promise.resolve()
  const newUpdate = lastUpdate.then(update).catch(() => {})
  lastUpdates.set(row, newUpdate)
}
