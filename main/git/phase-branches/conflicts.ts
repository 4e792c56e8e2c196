// Finds out, without touching the checkout, which conflicts a merge of the base branch into a phase's branch would have.

import { redact } from '../../core/process'
import { approvedTip } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { aheadBehind } from '../commands/ahead-behind'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git } from '../commands/git'
import { hasRef } from '../commands/has-ref'
import { LOCK_FILE } from '../commands/lock-files'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { tryMerge } from '../commands/try-merge'
import { phaseBranchOf } from './names'
import type { PhaseConflict, PhaseConflicts, PhaseTarget } from './records'

/** In characters. */
const LONGEST_REASON = 160

/** Null: a branch is missing, or this git can't try merges. */
export const phaseConflicts = (target: PhaseTarget): Promise<PhaseConflicts | null> =>
  lockedGit(target.checkout, async handle => {
    await fetch(handle)
    const base = await resolveBase(handle, target.project.facts.branch)
    const branch = await phaseBranchOf(handle, target)
    const theirs = (await approvedTip(handle, base)) ?? localRef(base)
    const ours = await newestRef(handle, branch)
    const difference = await aheadBehind(handle, ours, theirs)
    const merged = difference?.behind ? await tryMerge(handle, theirs, ours) : { tree: '', conflicts: [] }
    if (!difference || !merged) return null

    const fork = (await git(handle, ['merge-base', theirs, ours])).stdout.trim()
    const conflicts: PhaseConflict[] = []
    for (const path of merged.conflicts) {
      const conflict = { path, tree: merged.tree, base, onlyInBase: `${fork}..${theirs}` }
      conflicts.push(await describeConflict(handle, conflict))
    }
    return { base, behind: difference.behind, conflicts }
  })

/** The branch on the remote, or the local one when the remote doesn't have it. */
export const newestRef = async (handle: CheckoutHandle, branch: string): Promise<string> =>
  (await hasRef(handle, remoteRef(branch))) ? remoteRef(branch) : localRef(branch)

interface Conflict {
  path: string
  /** Git's name for the merged state of all files. Files with conflicts have markers in it. */
  tree: string
  base: string
  /** The range of commits that only the base branch has. */
  onlyInBase: string
}

async function describeConflict(
  handle: CheckoutHandle,
  { path, tree, base, onlyInBase }: Conflict,
): Promise<PhaseConflict> {
  if (LOCK_FILE.test(path)) {
    return { path, hunks: null, reason: 'lockfile changed on both branches', lockfile: true }
  }
  const [merged, log] = await Promise.all([
    git(handle, ['cat-file', '-p', `${tree}:${path}`]),
    git(handle, ['log', '-1', '--format=%s', onlyInBase, ...literalPaths([path])]),
  ])
  const hunks = merged.stdout.match(/^<{7}(?: |$)/gm)?.length ?? null
  const subject = redact(log.stdout.trim())
  const reason = subject ? `${base}: ${subject}`.slice(0, LONGEST_REASON) : `changed on ${base} too`
  return { path, hunks, reason, lockfile: false }
}
