// Switches branches without losing anything: neither the user's uncommitted changes nor commits that no branch holds.

import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import { ask, type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { keepCommits } from '../commands/keep-commits'
import { only } from '../commands/pathspec'
import { entryName, stash, unstash } from '../commands/stash'
import { unmergedPaths } from '../commands/unmerged-paths'
import { why } from '../commands/why'
import { mustFit } from './must-fit'

const BLOCKED = /overwritten|local changes|untracked working tree files/i

/**
 * `args` are those of `git switch`, the branch or start point last; `label` names the target in messages. Local
 * changes that are in the way come along.
 */
export async function switchTo(handle: CheckoutHandle, args: string[], label: string): Promise<void> {
  await mustFit(handle, args.at(-1) ?? label)
  const change = () =>
    // Files that git ignores may be the only ones of their kind: an ".env" with keys in it.
    git(handle, ['switch', '--quiet', '--no-overwrite-ignore', ...args], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  const refused = (result: Parameters<typeof why>[0]) =>
    new GitError(`Couldn’t switch to ${label}: ${why(result)}`)

  const first = await change()
  if (first.code === 0) return
  if (!BLOCKED.test(first.stderr + first.stdout)) throw refused(first)
  const entry = await stash(handle, `before switching to ${label}`, entry => mark(handle, entry))
  const second = entry ? await change() : first
  const back = !entry || (await unstash(handle, entry))
  await mark(handle, null)
  if (second.code !== 0) throw refused(second)
  if (!back) {
    throw new GitError(
      `Switched to ${label}, but the local changes didn’t apply on it; they’re kept in git stash (${handle.display}).`,
    )
  }
}

/** Names the stash entry that is on its way to another branch, for whoever comes after a process that was killed. */
const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'stashed')

async function mark(handle: CheckoutHandle, entry: string | null): Promise<void> {
  if (!entry) return rm(markFile(handle), { force: true })
  await mkdir(dirname(markFile(handle)), { recursive: true })
  await writeFile(markFile(handle), entry)
}

/** Brings back what such a process had stashed. With newer changes in the folder it stays in the stash. */
export async function recoverChanges(handle: CheckoutHandle): Promise<void> {
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (entry === null) return
  if (entry && (await entryName(handle, entry))) {
    const changed = (await changedFiles(handle)).filter(file => !file.untracked).map(file => file.path)
    // It may have ended before everything was out of the folder, or while it came back.
    const halfway =
      (await unmergedPaths(handle)).length > 0 ||
      (await ask(handle, ['diff', '--quiet', entry, ...only(changed)])) !== null
    if (changed.length && halfway) await must(handle, ['reset', '--hard', '--quiet'])
    if (!changed.length || halfway) await unstash(handle, entry)
  }
  await mark(handle, null)
}

/** Goes to an existing branch, unless it is checked out already. */
export async function goTo(handle: CheckoutHandle, branch: string): Promise<void> {
  const current = await currentBranch(handle)
  if (current === branch) return
  if (!current) await keepCommits(handle, 'HEAD')
  await switchTo(handle, [branch], branch)
}
