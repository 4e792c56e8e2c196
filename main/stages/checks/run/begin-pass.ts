// The beginning of a pass: the folder has the newest code and everything that it needs, and a new run takes the place of the
// earlier ones.

import type { Run } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import type { Stage07Memory } from '../memory'
import { log, store } from '../store'
import { newCheck } from './attempt'
import type { LeftBehind } from './fix'
import { prepare } from './prepare'
import { carryOver, readEarlier, supersede } from './supersede'

/** `left`: what a fix of the run before has left changed. */
export async function beginPass(r: Stage07Memory, drive: Drive, left: LeftBehind | null): Promise<void> {
  const { run } = drive
  const isFirst = !r.events.some(({ type }) => type === 'superseded')
  if (isFirst) drive.say('Superseding the earlier runs…')
  // A team's server may be far away, and the packages take their time.
  const [ready, earlier] = await Promise.allSettled([
    inCheckout(store, r, drive, async tree => {
      await tree.catchUp()
      await prepare(r, drive, tree)
      const files = (await left?.(tree)) ?? []
      if (files.length) log(r, run, { type: 'left', files })
    }),
    isFirst ? takeOn(r, run) : null,
  ])
  if (ready.status === 'rejected') throw ready.reason
  if (earlier.status === 'rejected') throw earlier.reason
  if (!earlier.value) return
  for (const row of r.checks) if (r.repo) row.tool = row.def.tool(r.repo, r.agent)
  // Until the product can be checked, theirs are the last good results.
  await supersede(r, run, earlier.value)
}

async function takeOn(r: Stage07Memory, run: Run): ReturnType<typeof readEarlier> {
  const earlier = await readEarlier(r, run)
  await carryOver(r, run, earlier)
  for (const row of r.checks) row.id ??= await newCheck(run.id, row, 'queued')
  return earlier
}
