// Puts a new run in the place of the earlier ones, as soon as the product is ready to be checked.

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
export async function replaceEarlier(r: Stage07Memory, drive: Drive, left: LeftBehind | null): Promise<void> {
  const { run } = drive
  drive.say('Superseding the earlier runs…')
  // A team's server may be far away, and the packages take their time.
  const [ready, earlier] = await Promise.allSettled([
    inCheckout(store, r, drive, async tree => {
      await prepare(r, drive, tree)
      const files = (await left?.(tree)) ?? []
      if (files.length) log(r, run, { type: 'left', files })
    }),
    readEarlier(r, run).then(async earlier => {
      await carryOver(r, run, earlier)
      await createChecks(r, run)
      return earlier
    }),
  ])
  if (ready.status === 'rejected') throw ready.reason
  if (earlier.status === 'rejected') throw earlier.reason
  for (const row of r.checks) if (r.repo) row.tool = row.def.tool(r.repo, r.agent)
  await supersede(r, run, earlier.value)
}

async function createChecks(r: Stage07Memory, run: Run): Promise<void> {
  for (const row of r.checks) row.id ??= await newCheck(run.id, row, 'queued')
}
