import { type CheckoutHandle, git } from './git'

/** When a commit was made and how much it changed. A merge is measured against the branch that it was made on. */
export async function commitStats(handle: CheckoutHandle, revision: string) {
  const args = ['show', '--numstat', '-z', '--diff-merges=first-parent', '--format=%cI', revision]
  const { stdout } = await git(handle, args)
  const [date = '', ...fields] = stdout.split('\0')
  const stats = {
    at: date.trim() || new Date().toISOString(),
    additions: 0,
    deletions: 0,
    files: [] as string[],
  }
  // A loop by index: taking fields out of the list one by one would be slow with many thousand files.
  for (let index = 0; index < fields.length; index++) {
    const [added, deleted, ...path] = (fields[index] ?? '').trimStart().split('\t')
    if (!path.length) continue
    // Files without lines have "-" for a number.
    stats.additions += Number(added) || 0
    stats.deletions += Number(deleted) || 0
    // A renamed file has an empty path here, and its old and new name in the next two fields.
    const unrenamedPath = path.join('\t')
    if (!unrenamedPath) index += 2
    const name = unrenamedPath || fields[index]
    if (name) stats.files.push(name)
  }
  return stats
}
