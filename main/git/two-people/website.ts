// Merges pull requests as the remote's web site does, in a clone of its own.

import type { World } from './world'

export type Merging = 'merge' | 'squash' | 'rebase'

/** Gives the commit that the base branch ends with then. Null: there is a conflict, and nothing was merged. */
export async function mergePullRequest(world: World, branch: string, how: Merging): Promise<string | null> {
  const git = (...args: string[]) => world.git(world.website, ...args)
  await git('fetch', '--quiet')
  await git('switch', '--quiet', '--force-create', 'main', 'origin/main')
  const message = ['--message', `Merge the pull request of ${branch}`]
  try {
    if (how === 'merge') await git('merge', '--quiet', '--no-ff', ...message, `origin/${branch}`)
    if (how === 'squash') {
      await git('merge', '--quiet', '--squash', `origin/${branch}`)
      await git('commit', '--quiet', '--allow-empty', ...message)
    }
    if (how === 'rebase') {
      await git('switch', '--quiet', '--detach', `origin/${branch}`)
      const linesNow = async () => world.linesAt(world.website, await git('rev-parse', 'HEAD'))
      const before = await linesNow()
      await git('rebase', '--quiet', 'main')
      const after = await linesNow()
      // Git leaves out what somebody has added to a merge. Nobody leaves it at that.
      if ([...before].some(line => !after.has(line))) return mergePullRequest(world, branch, 'merge')
    }
  } catch {
    await git('rebase', '--abort').catch(() => {})
    await git('reset', '--quiet', '--hard')
    // What can't be rebased may still be merged.
    return how === 'merge' ? null : mergePullRequest(world, branch, 'merge')
  }
  await git('push', '--quiet', 'origin', 'HEAD:main')
  return git('rev-parse', 'HEAD')
}
