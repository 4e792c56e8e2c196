// Knows which commits somebody has amended. With `--reset-author`, such a commit itself doesn't tell: it looks as the
// application has made it, with whatever was added.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type CheckoutHandle, must } from './git'
import { isAncestor } from './is-ancestor'
import { remoteRef } from './refs'
import { sha } from './sha'

/** Names an amended commit in the message of a later one, for other computers. */
export const AMENDED_KEY = 'Plovin-Amended'

/** What `git commit --amend` has made on this computer, in that order, from git's own record: each commit with the one before. */
async function amendments({ gitDir }: Pick<CheckoutHandle, 'gitDir'>) {
  const log = await readFile(join(gitDir, 'logs', 'HEAD'), 'utf8').catch(() => '')
  return [...log.matchAll(/^(\w+) (\w+) .*\tcommit \(amend\)/gm)].map(([, before = '', sha = '']) => ({
    before,
    sha,
  }))
}

/** The commits that `git commit --amend` has made on this computer. */
export const amendedHere = async (handle: Pick<CheckoutHandle, 'gitDir'>): Promise<string[]> =>
  (await amendments(handle)).map(({ sha }) => sha)

/** The commits that were amended here and so became a part of the work that ends with `commit`. */
export async function beforeAmending(handle: CheckoutHandle, commit: string): Promise<string[]> {
  const found: string[] = []
  for (const { before, sha } of (await amendments(handle)).reverse()) {
    // The outcome may have been amended again.
    if (found.includes(sha) || (await isAncestor(handle, sha, commit))) found.push(before)
  }
  return found
}

/** Adds to the message of a new commit which of those before it were amended here, but for those on the remote's main branch. */
export async function namingAmended(handle: CheckoutHandle, text: string): Promise<string> {
  const amended = await amendedHere(handle)
  if (!amended.length) return text
  const published = await sha(handle, remoteRef('HEAD'))
  const range = ['HEAD', ...(published ? ['--not', published] : [])]
  const unpublished = (await must(handle, ['rev-list', ...range, '--'])).split('\n')
  const lines = amended
    .filter(commit => unpublished.includes(commit))
    .map(commit => `${AMENDED_KEY}: ${commit}`)
  return [text, ...lines].join('\n')
}
