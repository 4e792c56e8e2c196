import { mkdir } from 'node:fs/promises'
import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { readInside } from '../checkout/read-inside'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { branchOf } from './names'
import type { StageTarget } from './records'

/**
 * A file as the stage has it: the folder's while that is on the stage's branch, with all that isn't committed, else the
 * branch's, and the base branch's once there is no such branch. Null when there is no such file.
 */
export const readStageFile = (target: StageTarget, path: string): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await branchOf(handle, target)
      const { current, local, remote } = await tipsOf(handle, branch)
      if (current) return readInside(handle.dir, path)
      return fileIn(
        handle,
        local ?? remote ?? localRef(await resolveBase(handle, target.project.facts.branch)),
        path,
      )
    },
    { by: target },
  )

/** As it was approved, here or on another computer: what is committed on the base branch. Null when there is no such file. */
export const readBaseFile = (target: StageTarget, path: string): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      // Offline, what is known here has to do.
      await fetch(handle)
      const base = await resolveBase(handle, target.project.facts.branch)
      const { local, remote } = await tipsOf(handle, base)
      const apart = local && remote && (await aheadBehind(handle, localRef(base), remoteRef(base)))
      const tip = apart && apart.ahead === 0 ? remote : (local ?? remote)
      return tip && fileIn(handle, tip, path)
    },
    { by: target },
  )

export async function fileIn(handle: CheckoutHandle, tip: string, path: string): Promise<string | null> {
  const entry = await gitOrThrow(handle, ['ls-tree', '-z', tip, ...literalPaths([path])])
  const blob = /^100\d+ blob (\w+)/.exec(entry)?.[1]
  return blob ? gitOrThrow(handle, ['cat-file', 'blob', blob]) : null
}

/**
 * Writes what the stage has committed below a path into another folder, byte for byte, wherever the checkout stands. Links
 * come as the texts that git keeps of them. Rejects when there is nothing.
 */
export const copyStageFiles = (target: StageTarget, path: string, into: string): Promise<void> =>
  lockedGit(
    target.checkout,
    async handle => {
      // Offline, what is known here has to do.
      await fetch(handle)
      const branch = await branchOf(handle, target)
      const { local, remote } = await tipsOf(handle, branch)
      // What couldn't be pushed is newer than what was.
      const apart = local && remote && (await aheadBehind(handle, localRef(branch), remoteRef(branch)))
      const newest = apart && apart.behind === 0 ? local : remote
      const tip = newest ?? local ?? localRef(await resolveBase(handle, target.project.facts.branch))
      await mkdir(into, { recursive: true })
      const plain = ['-c', 'core.symlinks=false', '-c', 'core.sparseCheckout=false', `--work-tree=${into}`]
      await gitOrThrow(handle, [
        ...plain,
        'restore',
        `--source=${tip}`,
        '--worktree',
        ...literalPaths([path]),
      ])
    },
    { by: target },
  )
