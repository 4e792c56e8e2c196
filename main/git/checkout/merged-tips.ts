// Which branches a pull request brings, in its own words: GitHub may make one new commit of all of them, which has no other
// trace of where they ended.

import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { identity } from '../commands/identity'
import { localRef, remoteRef } from '../commands/refs'

/** Stored repositories are read by this word: it never changes. */
const MERGED_TRAILER = 'Plovin-Merged: '

export const RECORD_SUBJECT = 'chore: name what was merged'

export const mergedTips = (text: string): string[] =>
  [...text.matchAll(new RegExp(`${MERGED_TRAILER}([0-9a-f]{40,64})\\b`, 'g'))].map(([, tip = '']) => tip)

/**
 * Adds a commit to the local base branch that names what was merged there and the remote one lacks. It changes no file. Gives the same
 * words for the pull request, since a squash may take its own from there.
 */
export async function recordMerged(handle: CheckoutHandle, base: string): Promise<string> {
  const ours = localRef(base)
  const range = `${remoteRef(base)}..${ours}`
  const log = (...args: string[]) => gitOrThrow(handle, ['log', '--reverse', ...args, range])
  const known = mergedTips(await log('--fixed-strings', `--grep=${MERGED_TRAILER}`, '--format=%B'))
  const merges = await log(
    '-z',
    '--merges',
    '--grep=^Plovin-Project: ',
    '--format=%P%n%(trailers:only,unfold)',
  )
  const named = merges
    .split('\0')
    .filter(Boolean)
    .map(merge => {
      const [parents = '', ...trailers] = merge.split('\n')
      const tip = parents.split(' ')[1] ?? ''
      return { tip, lines: [...trailers.filter(line => line.startsWith('Plovin-')), MERGED_TRAILER + tip] }
    })
  const words = (of: typeof named) => [...new Set(of.flatMap(({ lines }) => lines))].join('\n')
  const isNew = named.filter(({ tip }) => !known.includes(tip))
  if (isNew.length) {
    const text = `${RECORD_SUBJECT}\n\n${words(isNew)}`
    const args = [...(await identity(handle)), 'commit-tree', `${ours}^{tree}`, '-p', ours, '-m', text]
    const commit = (await gitOrThrow(handle, args)).trim()
    await gitOrThrow(handle, ['update-ref', '-m', `commit: ${RECORD_SUBJECT}`, ours, commit, `${ours}^0`])
  }
  return words(named)
}
