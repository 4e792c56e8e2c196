// What somebody has committed themselves on a branch that approvals publish, and none of them has brought along yet. A new clone has the
// base branch checked out, so whoever tries something there does it on the branch that everybody gets.

import type { OwnCommit } from '../../../common/repositories'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { APPROVED, localRef, PROPOSALS, remoteRef } from '../commands/refs'
import { type Commit, ownCommits } from '../commands/whose-commits'
import { approved } from '../stage-branches/approved'
import type { GitProject, GitStage, StageTarget } from '../stage-branches/records'
import { RECORD_SUBJECT } from './merged-tips'

/** What approvals have seen, here and elsewhere. The services name what colleagues have approved, and some of it may never have come here. */
const approvedCommits = (stages: readonly GitStage[]): string[] => [
  '--ignore-missing',
  `--glob=${APPROVED}*`,
  `--glob=${remoteRef(PROPOSALS)}*`,
  ...stages.flatMap(stage => (approved(stage) && stage.gate.commits) || []),
]

/** Tells the application's commits for stages that nobody has approved. Nobody knows that of other projects on the same repository. */
export function isDraftOf({ id, stages }: Pick<GitProject, 'id' | 'stages'>): (commit: Commit) => boolean {
  const open = stages.filter(stage => !approved(stage)).map(({ number }) => number)
  return ({ project, stage, subject }) =>
    stage > 0 && (project !== id || open.includes(stage)) && subject !== RECORD_SUBJECT
}

/** The newest first, with the work of stages that somebody has merged there to try it out. */
export async function unapprovedCommits(
  handle: CheckoutHandle,
  base: string,
  { id, stages }: Pick<GitProject, 'id' | 'stages'>,
): Promise<OwnCommit[]> {
  if (!(await hasRef(handle, localRef(base)))) return []
  const range = await unpublishedRange(handle, base)
  const isOfOpen = isDraftOf({ id, stages })
  const own = await ownCommits(handle, [...range, ...approvedCommits(stages)], {
    onBase: true,
    // What an agent has committed itself names no project: it comes here from a stage's branch alone.
    isDraft: commit => !commit.project || isOfOpen(commit),
  })
  if (!own.length) return []
  // Whoever approves a stage is shown what its branch brings, and not what stood on the base branch before.
  const merges = ['--first-parent', '--merges', '--grep=^Plovin-Project: ']
  const merged = (await gitOrThrow(handle, ['log', ...merges, '--format=%P', ...range, '--'])).split('\n')
  const lists = merged
    .filter(Boolean)
    .map(parents => parents.split(' '))
    .map(([before = '', ...branches]) => gitOrThrow(handle, ['rev-list', ...branches, '--not', before, '--']))
  const shown = new Set((await Promise.all(lists)).join('\n').split('\n'))
  return own.filter(({ sha }) => !shown.has(sha))
}

/** The same of a stage's branch since it was `seen`, and the last commit without that. What the base branch has is that one's matter. */
export async function ownWorkSince(
  handle: CheckoutHandle,
  tip: string,
  seen: readonly string[],
  base: string,
): Promise<{ own: OwnCommit[]; before: string | null }> {
  const { local, remote } = await tipsOf(handle, base)
  const range = [tip, '--not', ...[...seen, local, remote].filter(known => known !== null)]
  const own = await ownCommits(handle, [...range, ...approvedCommits([])])
  return { own, before: own.length ? await lastCommitWithout(handle, own, range) : tip }
}

/** Whether somebody has made all themselves that these tips have and the base branch lacks, and no approval has named any of it. */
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

/** A merge brings no work of its own. */
async function coversAll(
  handle: CheckoutHandle,
  commits: readonly OwnCommit[],
  range: readonly string[],
): Promise<boolean> {
  const known = new Set(commits.map(({ sha }) => sha))
  const all = (await gitOrThrow(handle, ['rev-list', '--no-merges', ...range, '--'])).split('\n')
  return all.every(commit => !commit || known.has(commit))
}

/** What the remote lacks of the base branch, also when it has no such branch. */
async function unpublishedRange(handle: CheckoutHandle, base: string): Promise<string[]> {
  const { remote } = await tipsOf(handle, base)
  // Somebody may have renamed it there.
  return [localRef(base), '--not', remote ?? '--remotes=origin']
}

/** The base branch's last commit that is without these; null when it has begun with them. */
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
  const list = await gitOrThrow(handle, ['rev-list', '--topo-order', '--parents', ...range, '--'])
  const parentsOf = new Map(
    list.split('\n').map(line => {
      const [commit = '', ...parents] = line.split(' ')
      return [commit, parents]
    }),
  )
  const having = new Set(commits.map(({ sha }) => sha))
  for (const [commit, parents] of [...parentsOf].reverse()) {
    if (parents.some(parent => having.has(parent))) having.add(commit)
  }
  let [last = ''] = parentsOf.keys()
  while (having.has(last)) last = parentsOf.get(last)?.[0] ?? ''
  return last || null
}

/** The same where nothing that was approved may be missing: throws when such work stands on them. */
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
