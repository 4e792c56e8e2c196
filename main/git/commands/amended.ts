// Knows which commits somebody has amended. With `--reset-author`, such a commit itself doesn't tell: it looks as the
// application has made it, with whatever was added.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type CheckoutHandle, must } from './git'
import { remoteRef } from './refs'
import { sha } from './sha'

/** Names an amended commit in the message of a later one, for other computers. */
export const AMENDED_KEY = 'Plovin-Amended'

/** The commits that `git commit --amend` has made on this computer, from git's own record of them. */
export async function amendedHere({ gitDir }: Pick<CheckoutHandle, 'gitDir'>): Promise<string[]> {
  const log = await readFile(join(gitDir, 'logs', 'HEAD'), 'utf8').catch(() => '')
  return [...log.matchAll(/^\w+ (\w+) .*\tcommit \(amend\)/gm)].map(([, sha = '']) => sha)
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
