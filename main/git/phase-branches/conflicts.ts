// Shows, without touching the checkout, what merging the base branch into a phase's branch would bring.

import { redact } from '../../core/process'
import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { aheadBehind } from '../commands/ahead-behind'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git } from '../commands/git'
import { hasRef } from '../commands/has-ref'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { tryMerge } from '../commands/try-merge'
import { phaseBranchOf } from './names'
import type { PhaseConflict, PhaseConflicts, PhaseTarget } from './records'

const LONGEST_REASON = 160

const LOCKFILE =
  /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|yarn\.lock|bun\.lockb?|Cargo\.lock|poetry\.lock|uv\.lock|Pipfile\.lock|Gemfile\.lock|composer\.lock|go\.sum|pubspec\.lock|Podfile\.lock|mix\.lock)$/

/** Null when git can't tell. */
export const phaseConflicts = (target: PhaseTarget): Promise<PhaseConflicts | null> =>
  lockedGit(target.checkout, async handle => {
    await fetch(handle)
    const base = await resolveBase(handle, target.project.facts.branch)
    const branch = await phaseBranchOf(handle, target)
    const [theirs, ours] = await Promise.all([newestRef(handle, base), newestRef(handle, branch)])
    const apart = await aheadBehind(handle, ours, theirs)
    const merged = apart?.behind ? await tryMerge(handle, theirs, ours) : { tree: '', conflicts: [] }
    if (!apart || !merged) return null
    const fork = (await git(handle, ['merge-base', theirs, ours])).stdout.trim()
    const conflicts: PhaseConflict[] = []
    for (const path of merged.conflicts) {
      conflicts.push(
        await describeConflict(handle, { path, tree: merged.tree, base, since: `${fork}..${theirs}` }),
      )
    }
    return { base, behind: apart.behind, conflicts }
  })

/** As others see the branch, when the remote has it. */
export const newestRef = async (handle: CheckoutHandle, branch: string): Promise<string> =>
  (await hasRef(handle, remoteRef(branch))) ? remoteRef(branch) : localRef(branch)

interface Conflict {
  path: string
  /** The merged files, with their conflict markers. */
  tree: string
  base: string
  /** The commits that only the base branch has. */
  since: string
}

async function describeConflict(
  handle: CheckoutHandle,
  { path, tree, base, since }: Conflict,
): Promise<PhaseConflict> {
  if (LOCKFILE.test(path)) {
    return { path, hunks: null, reason: 'lockfile changed on both branches', lockfile: true }
  }
  const [merged, log] = await Promise.all([
    git(handle, ['cat-file', '-p', `${tree}:${path}`]),
    git(handle, ['log', '-1', '--format=%s', since, ...literalPaths([path])]),
  ])
  const hunks = merged.stdout.match(/^<{7}(?: |$)/gm)?.length ?? null
  const subject = redact(log.stdout.trim())
  const reason = subject ? `${base}: ${subject}`.slice(0, LONGEST_REASON) : `changed on ${base} too`
  return { path, hunks, reason, lockfile: false }
}
