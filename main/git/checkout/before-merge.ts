import { type CheckoutHandle, git } from '../commands/git'
import { GitError } from '../commands/git-error'
import { someOf } from '../commands/some-of'
import { existing } from '../exists'
import { mustFit } from './must-fit'

/**
 * What git doesn't look after by itself when it merges: that the disk has room, and that files which it ignores, an
 * ".env" with keys in it, aren't overwritten by committed ones.
 */
export async function beforeMerge(handle: CheckoutHandle, revision: string): Promise<void> {
  await mustFit(handle, revision)
  const args = ['diff', '--name-only', '-z', '--no-renames', '--diff-filter=A', `HEAD...${revision}`]
  const added = (await git(handle, args)).stdout.split('\0').filter(Boolean)
  const there = await existing(handle.dir, added)
  if (!there.length) return
  const ignored = await git(handle, ['check-ignore', '-z', '--stdin'], { input: there.join('\0') })
  const files = ignored.stdout.split('\0').filter(Boolean)
  if (files.length)
    throw new GitError(
      `The merge would overwrite ${someOf(files)}, which git ignores in ${handle.display}. Move it away, then retry.`,
    )
}
