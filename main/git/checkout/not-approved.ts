// Finds commits that people have made themselves on the base branch and that no approval has named yet. A new clone has
// that branch checked out, so somebody may try things on it, and they must not be published with the next approval of
// something else.

import type { OwnCommit } from '../../../common/repositories'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { APPROVED, localRef, PROPOSALS, remoteRef } from '../commands/refs'
import { type Commit, ownCommits } from '../commands/whose-commits'
import { approved } from '../stage-branches/approved'
import type { GitProject, GitStage, StageTarget } from '../stage-branches/records'
import { RECORD_SUBJECT } from './merged-tips'

/**
 * Arguments for git that name all commits which approvals have shown. The services know those of colleagues, and some
 * of these may be missing here.
 */
const approvedCommits = (stages: readonly GitStage[]): string[] => [
  '--ignore-missing',
  `--glob=${APPROVED}*`,
  `--glob=${remoteRef(PROPOSALS)}*`,
  ...stages.flatMap(stage => (approved(stage) && stage.gate.commits) || []),
]

/**
 * Tells whether a commit belongs to a stage that isn't approved. Stages of other projects count as not approved. A commit with
 * `RECORD_SUBJECT` only notes what was merged, and is no stage's work. A `stage` of 0 stands for a commit that an
 * agent has made itself.
 */
export function isDraftOf({ id, stages }: Pick<GitProject, 'id' | 'stages'>): (commit: Commit) => boolean {
  const unapproved = stages.filter(stage => !approved(stage)).map(({ number }) => number)
  return ({ project, stage, subject }) =>
    stage > 0 && (project !== id || unapproved.includes(stage)) && subject !== RECORD_SUBJECT
}

/** The newest first. They include work of unapproved stages that somebody has merged into the base branch to try it out. */
export async function unapprovedCommits(
  handle: CheckoutHandle,
  base: string,
  { id, stages }: Pick<GitProject, 'id' | 'stages'>,
): Promise<OwnCommit[]> {
  if (!(await hasRef(handle, localRef(base)))) return []
  const range = await unpublishedRange(handle, base)
  const isOfUnapproved = isDraftOf({ id, stages })
  const own = await ownCommits(handle, [...range, ...approvedCommits(stages)], {
    onBase: true,
    // An agent's own commits name no project. They can only come from the branch of a stage.
    isDraft: commit => !commit.project || isOfUnapproved(commit),
  })
  if (!own.length) return []

  // What an approved stage's branch has brought was shown with the approval. It is what a merge has from its other parents, and not
  // from the first, which is the base branch as it was before.
  const merges = ['--first-parent', '--merges', '--grep=^Plovin-Project: ']
  const parentLines = (await must(handle, ['log', ...merges, '--format=%P', ...range, '--'])).split('\n')
  const broughtLists = parentLines
    .filter(Boolean)
    .map(parents => parents.split(' '))
    .map(([before = '', ...branches]) => must(handle, ['rev-list', ...branches, '--not', before, '--']))
  const shownCommits = new Set((await Promise.all(broughtLists)).join('\n').split('\n'))
  return own.filter(({ sha }) => !shownCommits.has(sha))
}

/**
 * People's own commits on a stage's branch since `seenCommits`, and the branch's last commit without them
 * (`before`; null: there is none). What the base branch has as well doesn't count.
 */
export async function ownWorkSince(
  handle: CheckoutHandle,
  tip: string,
  seenCommits: readonly string[],
  base: string,
): Promise<{ own: OwnCommit[]; before: string | null }> {
  const { local, remote } = await tipsOf(handle, base)
  const range = [tip, '--not', ...[...seenCommits, local, remote].filter(commit => commit !== null)]
  const own = await ownCommits(handle, [...range, ...approvedCommits([])])
  return { own, before: own.length ? await lastCommitWithout(handle, own, range) : tip }
}

/**
 * Whether people have made all commits themselves that these tips have ahead of the base branch, and no approval has
 * named any.
 */
export async function isOnlyOwnWork(
  handle: CheckoutHandle,
  { stage }: Pick<StageTarget, 'stage'>,
  tips: readonly string[],
  base: string,
): Promise<boolean> {
  const range = [...tips, '--not', localRef(base)]
  const own = await ownCommits(handle, [...range, ...approvedCommits([stage])])
  return own.length > 0 && (await coversAll(handle, own, range))
}

/** Whether these are all commits of the range. Merges don't count: they bring no work of their own. */
async function coversAll(
  handle: CheckoutHandle,
  commits: readonly OwnCommit[],
  range: readonly string[],
): Promise<boolean> {
  const shas = new Set(commits.map(({ sha }) => sha))
  const all = (await must(handle, ['rev-list', '--no-merges', ...range, '--'])).split('\n')
  return all.every(commit => !commit || shas.has(commit))
}

/** Arguments for git that name the local base branch's commits which the remote lacks. */
async function unpublishedRange(handle: CheckoutHandle, base: string): Promise<string[]> {
  const { remote } = await tipsOf(handle, base)
  // Without that branch on the remote, all others count: somebody may have renamed it.
  return [localRef(base), '--not', remote ?? '--remotes=origin']
}

/** The base branch's last commit that has none of these commits. Null: the branch has begun with one. */
export const lastWithout = async (
  handle: CheckoutHandle,
  commits: readonly OwnCommit[],
  base: string,
): Promise<string | null> => lastCommitWithout(handle, commits, await unpublishedRange(handle, base))

async function lastCommitWithout(
  handle: CheckoutHandle,
  commits: readonly OwnCommit[],
  range: readonly string[],
): Promise<string | null> {
  const list = await must(handle, ['rev-list', '--topo-order', '--parents', ...range, '--'])
  const parentsOf = new Map(
    list.split('\n').map(line => {
      const [commit = '', ...parents] = line.split(' ')
      return [commit, parents]
    }),
  )

  // From the oldest on: a commit has them when one of its parents does.
  const withThem = new Set(commits.map(({ sha }) => sha))
  for (const [commit, parents] of [...parentsOf].reverse()) {
    if (parents.some(parent => withThem.has(parent))) withThem.add(commit)
  }

  // The list begins with the tip. From there on, first parents lead back along the branch.
  let [last = ''] = parentsOf.keys()
  while (withThem.has(last)) last = parentsOf.get(last)?.[0] ?? ''
  return last || null
}

/** Like `lastWithout`, but throws when approved work is built on these commits, and would be missing. */
export async function approvedTipWithout(
  handle: CheckoutHandle,
  commits: readonly OwnCommit[],
  base: string,
): Promise<string | null> {
  const last = await lastWithout(handle, commits, base)
  const range = [...(await unpublishedRange(handle, base)), ...(last ? [last] : [])]
  if (await coversAll(handle, commits, range)) return last
  throw new GitError(
    `Somebody has committed “${commits[0]?.subject}” on ${base} themselves, nobody has approved that, and newer work stands on it. Push ${base} if everybody may have it, then retry.`,
  )
}
