// How the base branch gets to the remote: by a push, and where that takes changes by pull requests alone, by one that all
// waits in until somebody merges it.

import { redact } from '../../core/process'
import { aheadBehind } from '../commands/ahead-behind'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { isWorkBranch } from '../commands/is-work-branch'
import { type RefusedPush, remoteMoved, tryPush } from '../commands/push'
import { localRef, PROPOSALS, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { findPullRequest, openPullRequest, updatePullRequest } from '../github/pull-requests'
import type { GitProject } from '../stage-branches/records'
import { syncBase } from './base-branch'
import { mergeHere } from './merge-here'
import { RECORD_SUBJECT, recordMerged } from './merged-tips'
import { lastWithout, unapprovedCommits } from './not-approved'
import { inSpareWorkTree, isSpareWorkTree } from './spare-work-tree'
import { goTo } from './switch-to'

/**
 * Publishes what the local base branch has ahead of the remote one. Gives the branch on the remote that has it now; null when there
 * was nothing to publish.
 */
export async function pushBase(
  handle: CheckoutHandle,
  base: string,
  project: Pick<GitProject, 'id' | 'stages'>,
): Promise<string | null> {
  const apart = await aheadBehind(handle, localRef(base), remoteRef(base))
  if (apart?.ahead === 0) return null
  const own = await unapprovedCommits(handle, base, project)
  if (own[0]) {
    const approved = await lastWithout(handle, own, base)
    if (approved && !(await isAncestor(handle, approved, remoteRef(base)))) {
      await pushUpTo(handle, base, approved)
    }
    // A squash may have brought it there in another form.
    if ((await publicationOf(handle, base)).isThere) return null
    throw new GitError(
      `Couldn’t push ${base}: somebody has ${own[0].isDraft ? 'merged' : 'committed'} “${own[0].subject}” there themselves, and nobody has approved that yet. It goes along with the next approval, or when you push it.`,
    )
  }
  if (!apart && (await isMissing(handle, base))) {
    throw new GitError(
      `Couldn’t push ${base}: the remote has other branches, and none of that name anymore. Push it yourself if it is to be there, then retry.`,
    )
  }
  if (await isProposed(handle, base)) return null
  let refused = await tryPush(handle, base)
  if (refused && remoteMoved(refused.reason) && !(await fetch(handle))) {
    await syncBase(handle, base)
    refused = await tryPush(handle, base)
  }
  if (!refused) return base
  if (refused.isProtected && handle.github) return propose(handle, base, handle.github)
  throw new GitError(`Couldn’t push ${base}: ${refused.reason}`)
}

/** Whoever has deleted the branch there would find it again. A remote with nothing but stages' branches was made anew, and gets it. */
async function isMissing(handle: CheckoutHandle, base: string): Promise<boolean> {
  const look = ['for-each-ref', '--format=%(upstream:track)%(refname)', localRef(base), remoteRef('')]
  const [own, ...others] = (await gitOrThrow(handle, look)).trim().split('\n')
  if (!own?.startsWith('[gone]')) return false
  for (const other of others) {
    if (other !== remoteRef('HEAD') && !(await isWorkBranch(other.slice(remoteRef('').length)))) return true
  }
  return false
}

/** The local base branch stays as it is, with what somebody has committed there since. */
export async function pushUpTo(
  handle: CheckoutHandle,
  base: string,
  approved: string,
): Promise<RefusedPush | null> {
  const refused = await tryPush(handle, base, { tip: approved })
  if (!refused || !remoteMoved(refused.reason) || (await fetch(handle))) return refused
  const join = async (place: CheckoutHandle) => {
    await gitOrThrow(place, ['switch', '--quiet', '--detach', approved])
    const theirs = `origin/${base}`
    const subject = `Merge remote-tracking branch '${theirs}'`
    const { code } = await mergeHere(place, remoteRef(base), theirs, [subject])
    const tip = code === 0 && (await sha(place, 'HEAD'))
    return tip ? tryPush(place, base, { tip }) : refused
  }
  return isSpareWorkTree(handle) ? join(handle) : inSpareWorkTree(handle, join)
}

/** Whether the remote has all that the local base branch holds, under whatever commits. */
interface Publication {
  /** On its own base branch. */
  isThere: boolean
  /** On a branch with a pull request. */
  waitsOn: string | null
}

const proposalBranch = (base: string, number = 1): string =>
  `${PROPOSALS}${base}${number > 1 ? `-${number}` : ''}`

export async function publicationOf(handle: CheckoutHandle, base: string): Promise<Publication> {
  const ours = localRef(base)
  const theirs = remoteRef(base)
  const proposals = remoteRef(proposalBranch(base))
  const args = ['for-each-ref', '--format=%(tree) %(refname)', ours, theirs, proposals, `${proposals}-*`]
  const refs = (await gitOrThrow(handle, args)).split('\n').map(line => line.split(' '))
  const tree = refs.find(([, ref]) => ref === ours)?.[0]
  const same = refs.flatMap(([its, ref = '']) => (tree && its === tree && ref !== ours ? ref : []))
  const isThere = same.includes(theirs)
  const waiting = isThere ? undefined : same[0]
  return { isThere, waitsOn: waiting?.slice(remoteRef('').length) ?? null }
}

/** The branch alone says nothing: without its pull request, nobody would ever merge it. */
async function isProposed(handle: CheckoutHandle, base: string): Promise<boolean> {
  if (!handle.github || !(await sha(handle, remoteRef(proposalBranch(base))))) return false
  const { waitsOn } = await publicationOf(handle, base)
  if (!waitsOn) return false
  const pull = await pullRequestOf(handle.github, waitsOn, base)
  // What was decided already isn't asked for again.
  return pull?.state === 'open' || pull?.headSha === (await sha(handle, remoteRef(waitsOn)))
}

async function pullRequestOf(repository: string, branch: string, base: string) {
  const pull = await findPullRequest(repository, branch, base)
  if (!pull.ok) throw new GitError(`Couldn’t look for the pull request of ${branch}: ${pull.error.message}`)
  return pull.data
}

async function propose(handle: CheckoutHandle, base: string, repository: string): Promise<string | null> {
  // Merged there in another form.
  if ((await publicationOf(handle, base)).isThere) return null
  const branch = await proposalBranchFor(handle, base, repository)
  const text = await wordingOf(handle, base)
  const refused = await tryPush(handle, base, { name: branch })
  if (refused) throw new GitError(`Couldn’t push ${branch}: ${refused.reason}`)
  const opened = await openPullRequest(repository, { ...text, head: branch, base, draft: false })
  if (!opened.ok) {
    throw new GitError(
      `${base} changes by pull requests alone, and none could be opened for ${branch}: ${opened.error.message}`,
    )
  }
  // One that was open already tells of what has come since.
  await updatePullRequest(repository, opened.data.number, text)
  return branch
}

/** A branch whose pull request is open has what colleagues have approved: that comes along. Others are left alone. */
async function proposalBranchFor(handle: CheckoutHandle, base: string, repository: string): Promise<string> {
  for (let number = 1; ; number++) {
    const branch = proposalBranch(base, number)
    const theirs = remoteRef(branch)
    if (!(await sha(handle, theirs)) || (await isAncestor(handle, theirs, localRef(base)))) return branch
    const pull = await pullRequestOf(repository, branch, base)
    if (pull?.state !== 'open') continue
    await goTo(handle, base)
    const subject = `Merge remote-tracking branch 'origin/${branch}'`
    const { code, conflicts } = await mergeHere(handle, theirs, `origin/${branch}`, [subject])
    if (code === 0) return branch
    throw new GitError(
      `What waits in pull request #${pull.number} conflicts with ${base} here${conflicts.length ? ` in ${someOf(conflicts)}` : ''}. Merge the pull request on GitHub, then retry.`,
      conflicts.length > 0,
    )
  }
}

const JOINING = /^Merge (?:remote-tracking )?branch /

/** Names in the branch, too, what was merged there. */
async function wordingOf(handle: CheckoutHandle, base: string): Promise<{ title: string; body: string }> {
  const log = ['log', '--first-parent', '--reverse', '--format=%s', `${remoteRef(base)}..${localRef(base)}`]
  const subjects = (await gitOrThrow(handle, log))
    .split('\n')
    .filter(line => line && line !== RECORD_SUBJECT && !JOINING.test(line))
  const [only, ...others] = subjects
  const merged = await recordMerged(handle, base)
  const title = only && !others.length ? only : 'What was approved in Plovin Arbenza'
  const list = subjects.map(subject => `- ${subject}`).join('\n')
  const body = `${base} changes by pull requests alone, so this waits here until somebody merges it.\n\n${list}\n\n${merged}`
  return { title: redact(title), body: redact(body.trim()) }
}
