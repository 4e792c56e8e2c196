import { type CheckoutHandle, git } from './git'

/** What a commit has changed, as text: its subject, the list of its files, then their lines. Null: there is no such commit here. */
export async function showCommit(handle: CheckoutHandle, revision: string): Promise<string | null> {
  const plain = ['--no-color', '--no-ext-diff', '--no-textconv', '--diff-merges=first-parent']
  const args = ['show', '--stat', '--patch', ...plain, '--format=%s', revision, '--']
  const { code, stdout } = await git(handle, args)
  return code === 0 ? stdout : null
}
