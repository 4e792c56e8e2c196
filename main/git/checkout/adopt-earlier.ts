// Earlier versions of the application merged approved work into the user's own base branch, and pushed that. What still waits
// there for its push becomes a part of the approved base branch.

import { type CheckoutHandle, must } from '../commands/git'
import { hasRef } from '../commands/has-ref'
import { localRef, remoteRef, waitingRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { approvedTip, beside, setWaiting } from './approved-base'
import { mergeHere } from './merge-here'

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
  for (const merge of merges.split('\0').filter(Boolean)) {
    const [parents = '', ...message] = merge.split('\n')
    const [, approved = ''] = parents.split(' ')
    const tip = (await approvedTip(handle, base)) ?? ''
    const merged = await beside(handle, tip, async place => {
      const { code } = await mergeHere(place, approved, approved, [message.join('\n')])
      return code === 0 ? sha(place, 'HEAD') : null
    })
    // One that conflicts now waits for its stage to be merged again, where the user hears of it.
    if (merged && merged !== tip) await setWaiting(handle, base, merged)
  }
}
