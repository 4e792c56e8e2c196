// Writes into a pull request which branches it brings, by the last commit of each. GitHub may squash them into one new
// commit, and then only these lines tell that they were merged.

import { type CheckoutHandle, must } from '../commands/git'
import { identity } from '../commands/identity'
import { remoteRef, waitingRef } from '../commands/refs'

/** Begins such a line. It never changes, since it is read from existing repositories. */
const MERGED_TRAILER = 'Plovin-Merged: '

export const mergedTrailer = (commit: string): string => MERGED_TRAILER + commit

/** The subject of the commit that has these lines. */
export const RECORD_SUBJECT = 'chore: name what was merged'

/** The commits that such lines in the text name. */
export const mergedTips = (text: string): string[] =>
  [...text.matchAll(new RegExp(`${MERGED_TRAILER}([0-9a-f]{40,64})\\b`, 'g'))].map(([, tip = '']) => tip)

/**
 * Adds an empty commit to what waits for its push that names what was merged there. Gives the lines
 * for the pull request, too: a squash may take its message from there.
 */
export async function recordMerged(handle: CheckoutHandle, base: string): Promise<string> {
  const ours = waitingRef(base)
  const range = `${remoteRef(base)}..${ours}`
  const log = (...args: string[]) => must(handle, ['log', '--reverse', ...args, range])
  const recordedTips = mergedTips(await log('--fixed-strings', `--grep=${MERGED_TRAILER}`, '--format=%B'))
  const merges = await log(
    '-z',
    '--merges',
    '--grep=^Plovin-Project: ',
    '--format=%P%n%(trailers:only,unfold)',
  )
  const records = merges
    .split('\0')
    .filter(Boolean)
    .map(merge => {
      const [parents = '', ...trailers] = merge.split('\n')
      const tip = parents.split(' ')[1] ?? ''
      return { tip, lines: [...trailers.filter(line => line.startsWith('Plovin-')), mergedTrailer(tip)] }
    })
  const textOf = (some: typeof records) => [...new Set(some.flatMap(({ lines }) => lines))].join('\n')

  const newRecords = records.filter(({ tip }) => !recordedTips.includes(tip))
  if (newRecords.length) {
    const text = `${RECORD_SUBJECT}\n\n${textOf(newRecords)}`
    const args = [...(await identity(handle)), 'commit-tree', `${ours}^{tree}`, '-p', ours, '-m', text]
    const commit = (await must(handle, args)).trim()
    await must(handle, ['update-ref', '-m', `commit: ${RECORD_SUBJECT}`, ours, commit, `${ours}^0`])
  }
  return textOf(records)
}
