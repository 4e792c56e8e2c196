import { resolveBase } from '../checkout/base-branch'
import { filesOfTree, indexLine, inOwnIndex } from '../checkout/own-index'
import { withUsersIndex } from '../checkout/users-index'
import { commit } from '../commands/commit'
import { type CheckoutHandle, git, must } from '../commands/git'
import { newestRef } from '../phase-branches/conflicts'

/**
 * Commits these files as they were before the branch began, and gives the new commit. In the folder they stay as they are, as the
 * user's own. Null: the branch hasn't changed them.
 */
export async function takeBack(
  handle: CheckoutHandle,
  message: string,
  files: readonly string[],
  baseBranch: string,
): Promise<string | null> {
  const base = await newestRef(handle, await resolveBase(handle, baseBranch))
  const start = (await must(handle, ['merge-base', 'HEAD', base])).trim()
  const before = await filesOfTree(handle, start)
  return withUsersIndex(handle, () =>
    inOwnIndex(handle, async own => {
      await must(own, ['read-tree', '--reset', '--no-sparse-checkout', 'HEAD'])
      const lines = files.map(path => `${indexLine(before, path, start.length)}\0`)
      await must(own, ['update-index', '-z', '--index-info'], { input: lines.join('') })
      const isSame = (await git(own, ['diff', '--cached', '--quiet'])).code === 0
      return isSame ? null : commit(own, message)
    }),
  )
}
