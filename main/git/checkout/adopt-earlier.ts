// Earlier versions of the application merged approved work into the user's own base branch, and pushed that. What still waits
// there for its push becomes a part of the approved base branch.

import { type CheckoutHandle, must } from '../commands/git'
import { hasRef } from '../commands/has-ref'
import { localRef, remoteRef, waitingRef } from '../commands/refs'
import { approvedTip, setWaiting } from './approved-base'
import { mergeOnto } from './merge-here'

/** Earlier versions have noted below this name what was approved. No other version does. */
const NOTES = 'refs/plovin/approved/'

/** Does nothing but for the first time. */
export async function adoptEarlier(handle: CheckoutHandle, base: string): Promise<void> {
  const notes = (await must(handle, ['for-each-ref', '--format=delete %(refname)', NOTES])).trim()
  if (!notes) return
  const isUndecided = !(await hasRef(handle, waitingRef(base))) && (await hasRef(handle, remoteRef(base)))
  if (isUndecided && (await hasRef(handle, localRef(base)))) await adoptMerges(handle, base)
  await must(handle, ['update-ref', '--stdin'], { input: `${notes}\n` })
}

async function adoptMerges(handle: CheckoutHandle, base: string): Promise<void> {
  const range = [localRef(base), '--not', remoteRef(base)]
  const search = ['log', '--first-parent', '--merges', '--reverse', '--grep=^Plovin-Project: ']
  const merges = await must(handle, [...search, '-z', '--format=%P%n%B', ...range, '--'])
  // They are made again, since there may be commits of the user's own between them.
  for (const earlier of merges.split('\0').filter(Boolean)) {
    const [parents = '', ...message] = earlier.split('\n')
    const [, approved = ''] = parents.split(' ')
    const tip = (await approvedTip(handle, base)) ?? ''
    const { merge } = await mergeOnto(handle, tip, approved, approved, [message.join('\n')])
    // One that conflicts now waits for its stage to be merged again, where the user hears of it.
    if (merge && merge !== tip) await setWaiting(handle, base, merge)
  }
}
