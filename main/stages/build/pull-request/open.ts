// Each phase has a pull request: opened as soon as there is something to show, and once more for what was committed after
// somebody had merged it.

import { messageOf } from '../../../core/result'
import { GITHUB_HOST, github, type PhaseTarget, phaseUnpushed, pushPhase } from '../../../git'
import { used } from '../../../integrations'
import type { Run } from '../../../session/records'
import { targetOf } from '../../common/record'
import type { GitTrouble, Stage06Memory } from '../phases/memory'
import { phaseStatus } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase } from '../phases/store'
import { prBody, prTitle } from './body'

export const phaseTarget = (record: Stage06Memory, { api }: PhaseRow): PhaseTarget => ({
  ...targetOf(record),
  phase: api,
})

export function noteGitError(
  record: Stage06Memory,
  gitError: string,
  gitTrouble: GitTrouble | null = null,
): void {
  record.gitError = gitError
  record.gitTrouble = gitTrouble
}

/** What went wrong before has succeeded now. */
export function forgetGitError(record: Stage06Memory, about: GitTrouble): void {
  if (record.gitTrouble === about) {
    record.gitError = null
    record.gitTrouble = null
  }
}

/**
 * The phase's pull request in the repository that the project has now. Another repository counts its own: there, the number
 * belongs to somebody else's. One that GitHub has renamed still has them all. Throws when it can't be read.
 */
export async function pullRequestOf(
  { github: repository }: Stage06Memory,
  row: PhaseRow,
): Promise<PhaseRow['pr']> {
  const { pr, branch } = row
  if (!pr || !repository || isInRepository(repository, pr)) return pr
  const pull = await github.getPullRequest(repository, pr.number)
  if (!pull.ok && pull.error.code !== 'not_found') throw new Error(pull.error.message)
  if (pull.ok && pull.data.headRef === branch) return pr
  if (row.pr === pr) {
    row.pr = null
    row.report = null
    row.checks = null
  }
  return null
}

const isInRepository = (repository: string, { url }: NonNullable<PhaseRow['pr']>): boolean =>
  url.toLowerCase().startsWith(`https://${GITHUB_HOST}/${repository}/`.toLowerCase())

/** Never fails, and never holds up the build: what went wrong stands in `gitError`, and the next call tries again. */
export async function ensurePullRequest(record: Stage06Memory, run: Run, row: PhaseRow): Promise<void> {
  const { github: repository } = record
  if (!repository || !row.branch) return
  try {
    if ((await pullRequestOf(record, row)) && !(await isLeftBehind(record, repository, row))) return
    if (await pushAll(record, run, row)) return
    const opened = await github.openPullRequest(repository, {
      title: prTitle(record, row),
      head: row.branch,
      base: record.base,
      body: prBody(record, row),
      draft: record.settings.draftPullRequests,
    })
    if (!opened.ok) throw new Error(opened.error.message)
    used('github')
    const { number, url, draft, nodeId } = opened.data
    log(record, run, { type: 'pr', number, url, draft, nodeId, ...ofPhase(row) })
    row.report = null
    row.checks = null
    forgetGitError(record, 'open')
  } catch (error) {
    noteGitError(record, `Couldn’t open the pull request: ${messageOf(error)}`, 'open')
  }
}

/** Why something of the branch stays on this computer alone, which is also in `gitError` then; null when nothing does. */
export async function pushAll(record: Stage06Memory, run: Run, row: PhaseRow): Promise<string | null> {
  if (!record.checkout) return null
  const { branch, head, unpushed } = await phaseUnpushed(phaseTarget(record, row))
  if (head && unpushed !== 0) {
    const reason = await pushPhase(phaseTarget(record, row))
    if (reason) {
      noteGitError(record, `Couldn’t push ${branch}: ${reason}`, 'push')
      return record.gitError
    }
    log(record, run, { type: 'pushed', ...ofPhase(row) })
  }
  forgetGitError(record, 'push')
  return null
}

/** Somebody has merged the pull request before the phase was finished, and the base branch lacks the rest. */
async function isLeftBehind(record: Stage06Memory, repository: string, row: PhaseRow): Promise<boolean> {
  if (!row.pr || phaseStatus(record, row) !== 'review') return false
  const pull = await github.getPullRequest(repository, row.pr.number)
  if (!pull.ok) return false
  const { state, draft, headSha } = pull.data
  row.pr.state = state
  row.pr.draft = draft
  if (state !== 'merged') return false
  const here = record.checkout && (await phaseUnpushed(phaseTarget(record, row)))
  const head = here?.head ?? row.commits.at(-1)?.sha
  const isIn = head ? await github.hasCommit(repository, headSha, head) : null
  return isIn?.ok === true && !isIn.data
}

/** One after the other: an older text must not arrive last. */
const writing = new WeakMap<PhaseRow, Promise<unknown>>()

/** Nobody waits for it. */
export function updatePrBody(record: Stage06Memory, row: PhaseRow): void {
  const { github: repository } = record
  if (!repository || row.pr?.state !== 'open') return
  const { number } = row.pr
  const before = writing.get(row) ?? Promise.resolve()
  const write = async () => {
    if (await pullRequestOf(record, row)) {
      await github.updatePullRequest(repository, number, { body: prBody(record, row) })
    }
  }
  writing.set(
    row,
    before.then(write).catch(() => {}),
  )
}
