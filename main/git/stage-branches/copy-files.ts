import { mkdir } from 'node:fs/promises'
import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { must } from '../commands/git'
import { only } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { branchOf } from './names'
import type { StageTarget } from './records'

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
      await must(handle, [...plain, 'restore', `--source=${tip}`, '--worktree', ...only([path])])
    },
    { by: target },
  )
