// Publishes the base branch. Usually that is a push. Where the remote takes changes to the branch only through pull
// requests, one is opened, and holds all that is new until somebody merges it.

import { redact } from '../../core/process'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRemote } from '../commands/has-remote'
import { isAncestor } from '../commands/is-ancestor'
import { isWorkBranch } from '../commands/is-work-branch'
import { remoteMoved, tryPush } from '../commands/push'
import { localRef, PROPOSALS, remoteRef, waitingRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { findPullRequest, openPullRequest, updatePullRequest } from '../github/pull-requests'
import { levelBase, setWaiting } from './approved-base'
import { mergeOnto } from './merge-here'
import { RECORD_SUBJECT, recordMerged } from './merged-tips'

/**
 * Publishes what was approved here and waits for that. Gives the branch on the remote that has it now: the base branch, or
 * that of the pull request. Null: there was nothing to publish, or there is no remote. What waits goes to one that is added
 * later.
 */
export async function pushBase(handle: CheckoutHandle, base: string): Promise<string | null> {
  if (!(await sha(handle, waitingRef(base))) || !(await hasRemote(handle))) return null
  if (!(await sha(handle, remoteRef(base))) && (await isMissing(handle, base))) {
    throw new GitError(
      `Couldn’t push ${base}: the remote has other branches, and none of that name anymore. Push it yourself if it is to be there, then retry.`,
    )
  }
  if (await isProposed(handle, base)) return null

  let refused = await tryPush(handle, base, { tip: waitingRef(base) })
  // Somebody has pushed meanwhile: that is merged, then it is tried again.
  if (refused && remoteMoved(refused.reason) && !(await fetch(handle))) {
    await levelBase(handle, base)
    if (!(await sha(handle, waitingRef(base)))) return base
    refused = await tryPush(handle, base, { tip: waitingRef(base) })
  }
  if (!refused) {
    await levelBase(handle, base)
    return base
  }
  if (refused.isProtected && handle.github) return propose(handle, base, handle.github)
  throw new GitError(`Couldn’t push ${base}: ${refused.reason}`)
}

/**
 * Whether somebody has deleted the base branch on the remote: a push would bring it back. When the remote has nothing
 * but branches of stages, it was made anew, and gets the branch.
 */
async function isMissing(handle: CheckoutHandle, base: string): Promise<boolean> {
  const args = ['for-each-ref', '--format=%(upstream:track)%(refname)', localRef(base), remoteRef('')]
  const [localBranch, ...remoteRefs] = (await must(handle, args)).trim().split('\n')
  if (!localBranch?.startsWith('[gone]')) return false
  for (const ref of remoteRefs) {
    if (ref !== remoteRef('HEAD') && !(await isWorkBranch(ref.slice(remoteRef('').length)))) return true
  }
  return false
}

/** Where the remote has the same content as what waits here, though maybe by other commits. */
interface Publication {
  /** On the remote's base branch. */
  isThere: boolean
  /** The branch of a pull request that has it. Null: none does, or the base branch has it. */
  waitsOn: string | null
}

/** The branch of a pull request for the base branch: "plovin/for-main", then "plovin/for-main-2" and so on. */
function proposalBranch(base: string, number = 1): string {
  const branch = PROPOSALS + base
  return number > 1 ? `${branch}-${number}` : branch
}

export async function publicationOf(handle: CheckoutHandle, base: string): Promise<Publication> {
  const ours = waitingRef(base)
  const theirs = remoteRef(base)
  const proposals = remoteRef(proposalBranch(base))
  const args = ['for-each-ref', '--format=%(tree) %(refname)', ours, theirs, proposals, `${proposals}-*`]
  const refs = (await must(handle, args)).split('\n').map(line => line.split(' '))
  const tree = refs.find(([, ref]) => ref === ours)?.[0]
  const same = refs.flatMap(([otherTree, ref = '']) =>
    tree && otherTree === tree && ref !== ours ? ref : [],
  )
  const isThere = same.includes(theirs)
  const waiting = isThere ? undefined : same[0]
  return { isThere, waitsOn: waiting?.slice(remoteRef('').length) ?? null }
}

/** Whether a pull request has everything already. Its branch alone isn't enough: nobody would ever merge that. */
async function isProposed(handle: CheckoutHandle, base: string): Promise<boolean> {
  if (!handle.github || !(await sha(handle, remoteRef(proposalBranch(base))))) return false
  const { waitsOn } = await publicationOf(handle, base)
  if (!waitsOn) return false
  const pull = await pullRequestOf(handle.github, waitsOn, base)
  // A closed pull request with the same commits was decided on, and isn't opened again.
  return pull?.state === 'open' || pull?.headSha === (await sha(handle, remoteRef(waitsOn)))
}

async function pullRequestOf(repository: string, branch: string, base: string) {
  const pull = await findPullRequest(repository, branch, base)
  if (!pull.ok) throw new GitError(`Couldn’t look for the pull request of ${branch}: ${pull.error.message}`)
  return pull.data
}

/** Pushes to the branch of a pull request, and opens that unless it is open. Gives the branch. */
async function propose(handle: CheckoutHandle, base: string, repository: string): Promise<string | null> {
  // The remote has the same content already, as after a squash.
  if ((await publicationOf(handle, base)).isThere) return null
  const branch = await proposalBranchFor(handle, base, repository)
  const text = await wordingOf(handle, base)
  const refused = await tryPush(handle, base, { name: branch, tip: waitingRef(base) })
  if (refused) throw new GitError(`Couldn’t push ${branch}: ${refused.reason}`)
  const opened = await openPullRequest(repository, { ...text, head: branch, base, draft: false })
  if (!opened.ok) {
    throw new GitError(
      `${base} changes by pull requests alone, and none could be opened for ${branch}: ${opened.error.message}`,
    )
  }
  // When it was open already, its text has to name what is new.
  await updatePullRequest(repository, opened.data.number, text)
  return branch
}

/**
 * The branch for the pull request. When one is open, its branch is merged here first, since it has what colleagues have
 * approved. Branches of closed ones stay as they are.
 */
async function proposalBranchFor(handle: CheckoutHandle, base: string, repository: string): Promise<string> {
  for (let number = 1; ; number++) {
    const branch = proposalBranch(base, number)
    const theirs = remoteRef(branch)
    if (!(await sha(handle, theirs)) || (await isAncestor(handle, theirs, waitingRef(base)))) return branch
    const pull = await pullRequestOf(repository, branch, base)
    if (pull?.state !== 'open') continue

    const subject = `Merge remote-tracking branch 'origin/${branch}'`
    const name = `origin/${branch}`
    const { merge, conflicts } = await mergeOnto(handle, waitingRef(base), theirs, name, [subject])
    if (merge) {
      await setWaiting(handle, base, merge)
      return branch
    }
    const isConflict = conflicts.length > 0
    const files = isConflict ? ` in ${someOf(conflicts)}` : ''
    throw new GitError(
      `What waits in pull request #${pull.number} conflicts with ${base} here${files}. Merge the pull request on GitHub, then retry.`,
      isConflict,
    )
  }
}

/** Subjects of merges that only bring the two sides of a branch together. */
const JOINING = /^Merge (?:remote-tracking )?branch /

/** Title and text of the pull request. Also adds the commit to the branch that names what was merged (`recordMerged`). */
async function wordingOf(handle: CheckoutHandle, base: string): Promise<{ title: string; body: string }> {
  const log = ['log', '--first-parent', '--reverse', '--format=%s', `${remoteRef(base)}..${waitingRef(base)}`]
  const subjects = (await must(handle, log))
    .split('\n')
    .filter(line => line && line !== RECORD_SUBJECT && !JOINING.test(line))
  const [first, ...others] = subjects
  const merged = await recordMerged(handle, base)
  const title = first && !others.length ? first : 'What was approved in Plovin Arbenza'
  const list = subjects.map(subject => `- ${subject}`).join('\n')
  const body = `${base} changes by pull requests alone, so this waits here until somebody merges it.\n\n${list}\n\n${merged}`
  return { title: redact(title), body: redact(body.trim()) }
}
