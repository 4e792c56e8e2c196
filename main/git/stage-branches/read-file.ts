// Reads files of a stage, wherever its newest version is: in the folder, on its branch, or on the base branch.

import { mkdir } from 'node:fs/promises'
import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { readInside } from '../checkout/read-inside'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { branchOf } from './names'
import type { StageTarget } from './records'

/**
 * A file's text as the stage has it. Null: there is no such file. It is read from the folder while the stage's branch
 * is checked out, with uncommitted changes. Else the branch's last commit counts, or the base branch's if the stage has
 * no branch.
 */
export const readStageFile = (target: StageTarget, path: string): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await branchOf(handle, target)
      const { current, local, remote } = await tipsOf(handle, branch)
      if (current) return readInside(handle.dir, path)
      const tip = local ?? remote ?? localRef(await resolveBase(handle, target.project.facts.branch))
      return fileIn(handle, tip, path)
    },
    { by: target },
  )

/** A file's text as it was approved, here or on another computer: that of the base branch. Null: there is no such file. */
export const readBaseFile = (target: StageTarget, path: string): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      // When this fails offline, the last fetch has to do.
      await fetch(handle)
      const base = await resolveBase(handle, target.project.facts.branch)
      const { local, remote } = await tipsOf(handle, base)
      const difference = local && remote && (await aheadBehind(handle, localRef(base), remoteRef(base)))
      const tip = difference && difference.ahead === 0 ? remote : (local ?? remote)
      return tip && fileIn(handle, tip, path)
    },
    { by: target },
  )

/** A file's text in a commit. Null: it isn't there. */
export async function fileIn(handle: CheckoutHandle, tip: string, path: string): Promise<string | null> {
  const entry = await must(handle, ['ls-tree', '-z', tip, ...literalPaths([path])])
  const blob = /^100\d+ blob (\w+)/.exec(entry)?.[1]
  return blob ? must(handle, ['cat-file', 'blob', blob]) : null
}

/**
 * Copies what the stage has committed below a path into another folder, whatever is checked out. Links become text
 * files with their targets. Throws when there is nothing at the path.
 */
export const copyStageFiles = (target: StageTarget, path: string, into: string): Promise<void> =>
  lockedGit(
    target.checkout,
    async handle => {
      // When this fails offline, the last fetch has to do.
      await fetch(handle)
      const branch = await branchOf(handle, target)
      const { local, remote } = await tipsOf(handle, branch)
      // The local branch is newer when it has commits that couldn't be pushed.
      const difference = local && remote && (await aheadBehind(handle, localRef(branch), remoteRef(branch)))
      const newest = difference && difference.behind === 0 ? local : remote
      const tip = newest ?? local ?? localRef(await resolveBase(handle, target.project.facts.branch))
      await mkdir(into, { recursive: true })
      const options = ['-c', 'core.symlinks=false', '-c', 'core.sparseCheckout=false', `--work-tree=${into}`]
      await must(handle, [...options, 'restore', `--source=${tip}`, '--worktree', ...literalPaths([path])])
    },
    { by: target },
  )
