import { join } from 'node:path'
import { exists } from '../exists'
import { type CheckoutHandle, git } from './git'

/**
 * Submodules that aren't ahead of what the branch records. Git leaves their folders as they are when it switches
 * branches, and committing that would take back what somebody else has updated.
 */
export async function staleSubmodules(handle: CheckoutHandle): Promise<string[]> {
  if (!(await exists(join(handle.dir, '.gitmodules')))) return []
  const { stdout } = await git(handle, ['diff-files', '-z', '--no-abbrev', '--ignore-submodules=dirty'])
  const moved = [...stdout.matchAll(/:160000 160000 (\S+) \S+ M\0([^\0]+)/g)]
  const stale = await Promise.all(
    moved.map(async ([, recorded = '', path = '']) => {
      const own = { ...handle, dir: join(handle.dir, path) }
      const ahead = await git(own, ['merge-base', '--is-ancestor', recorded, 'HEAD'])
      return ahead.code === 0 ? [] : [path]
    }),
  )
  return stale.flat()
}
