import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { readInside } from '../checkout/read-inside'
import { tipsOf } from '../commands/branch-tips'
import { must } from '../commands/git'
import { only } from '../commands/pathspec'
import { localRef } from '../commands/refs'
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
      const tip = local ?? remote ?? localRef(await resolveBase(handle, target.project.facts.branch))
      const entry = await must(handle, ['ls-tree', '-z', tip, ...only([path])])
      const blob = /^100\d+ blob (\w+)/.exec(entry)?.[1]
      return blob ? must(handle, ['cat-file', 'blob', blob]) : null
    },
    { by: target },
  )
